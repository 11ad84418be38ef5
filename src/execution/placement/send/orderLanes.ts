import { pause } from '../../../model';

/** An answer that stays away for longer holds no later order back. */
const ANSWER_PATIENCE_MS = 1000;

const atLeastOne = (rate: number) => Math.max(rate || 1, 1);

interface Lane {
  /** When it takes its next order, on the page's clock. */
  freeAt: number;
}

/**
 * Keeps the orders of one account within its orders per second: each takes the next lane that is free, and a lane rests
 * after each order that was sent. Orders that were refused before let all others go first.
 */
export class OrderLanes {
  readonly #lanes: Lane[];
  activeLanes = 1;
  /** In milliseconds. */
  laneDelay = 0;
  /** The orders that wait for a lane. */
  readonly #waiting: ((lane: Lane) => void)[] = [];
  readonly #waitingAgain: ((lane: Lane) => void)[] = [];
  #nextLook: ReturnType<typeof setTimeout> | undefined;

  constructor(
    ratePerSecond: number,
    private readonly maxLanes: number,
  ) {
    this.#lanes = Array.from({ length: maxLanes }, () => ({ freeAt: 0 }));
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
  async add<Result>(task: () => Promise<Result>, isRepeat = false): Promise<Result> {
    const isNext = this.#waiting.length === 0 && !(isRepeat && this.#waitingAgain.length > 0);
    const lane = (isNext && this.#take()) || (await this.#awaitLane(isRepeat));
    const { freeAt } = lane;
    const release = (rest: number) => {
      // After a late answer another order has the lane.
      if (lane.freeAt === freeAt) lane.freeAt = performance.now() + rest;
      this.#deal();
    };
    try {
      const result = await task();
      release(this.laneDelay);
      await pause(this.laneDelay);
      return result;
    } catch (failure) {
      // A symbol is thrown where nothing has been sent.
      release(typeof failure === 'symbol' ? 0 : this.laneDelay);
      throw failure;
    }
  }

  #awaitLane(isRepeat: boolean): Promise<Lane> {
    return new Promise((begin) => {
      (isRepeat ? this.#waitingAgain : this.#waiting).push(begin);
      this.#deal();
    });
  }

  /** Takes a free lane until its order is answered, or for as long as that may take. */
  #take(): Lane | undefined {
    const now = performance.now();
    const lane = this.#lanes.find(({ freeAt }, place) => place < this.activeLanes && freeAt <= now);
    if (lane) lane.freeAt = now + ANSWER_PATIENCE_MS + this.laneDelay;
    return lane;
  }

  #deal(): void {
    clearTimeout(this.#nextLook);
    while (this.#waiting.length + this.#waitingAgain.length > 0) {
      const lane = this.#take();
      if (!lane) {
        this.#lookAgain();
        return;
      }
      (this.#waiting.shift() ?? this.#waitingAgain.shift())!(lane);
    }
  }

  #lookAgain(): void {
    const next = Math.min(...this.#lanes.slice(0, this.activeLanes).map(({ freeAt }) => freeAt));
    this.#nextLook = setTimeout(() => this.#deal(), Math.max(1, Math.ceil(next - performance.now())));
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
