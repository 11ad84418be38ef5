import { pause } from '../../model';

/** An answer that stays away for longer holds no later order back. */
const ANSWER_PATIENCE_MS = 1000;

const atLeastOne = (rate: number) => Math.max(rate || 1, 1);

/**
 * Keeps the orders of one account within its orders per second: they are dealt to parallel lanes in turn, and a
 * lane rests after each order that went through.
 */
export class OrderLanes {
  /** Of each lane, the task that was added last. */
  private readonly lanes: Promise<unknown>[];
  private currentLaneIndex = 0;
  activeLanes = 1;
  /** In milliseconds. */
  laneDelay = 0;

  constructor(
    ratePerSecond: number,
    private readonly maxLanes: number,
  ) {
    this.lanes = Array.from({ length: maxLanes }, () => Promise.resolve());
    this.updateRateLimit(ratePerSecond);
  }

  updateRateLimit(ratePerSecond: number): void {
    this.activeLanes = this.calculateActiveLanes(ratePerSecond);
    this.calculateDelay(ratePerSecond);
  }

  calculateActiveLanes(ratePerSecond: number): number {
    return Math.min(this.maxLanes, Math.floor(atLeastOne(ratePerSecond)));
  }

  /** All active lanes together then stay at the rate. */
  calculateDelay(ratePerSecond: number): void {
    this.laneDelay = (1000 * this.activeLanes) / atLeastOne(ratePerSecond);
  }

  /** Settles with the task's result after the lane's rest, or with its failure at once. */
  add<Result>(task: () => Promise<Result>): Promise<Result> {
    const lane = this.currentLaneIndex++ % this.activeLanes;
    const turn = Promise.resolve(this.lanes[lane]);
    const link = turn.then(async () => {
      const result = await task();
      await pause(this.laneDelay);
      return result;
    });
    const longestTurn = turn.then(() => pause(ANSWER_PATIENCE_MS + this.laneDelay));
    this.lanes[lane] = Promise.race([link.catch(() => {}), longestTurn]);
    return link;
  }
}

const MOST_LANES = 20;

class OrderQueueManager {
  private readonly queues = new Map<number, OrderLanes>();

  /** The account's lanes, at its present rate. */
  getQueue(accountId: number, ratePerSecond: number, maxLanes = MOST_LANES): OrderLanes {
    const lanes = this.queues.get(accountId) ?? new OrderLanes(ratePerSecond, maxLanes);
    this.queues.set(accountId, lanes);
    lanes.updateRateLimit(ratePerSecond);
    return lanes;
  }
}

/** One for the page: all its flows together stay within an account's rate. */
export const orderQueueManager = new OrderQueueManager();
