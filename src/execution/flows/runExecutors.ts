import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { getOrderId } from '../../gateway';
import { BrokersAlias, setting, userSettingsKey, within } from '../../model';
import { verifyOrder } from '../orderBook';
import type { FlowResult, OrderExecutor } from '../records';

export type SetTimestamp = (orderId: string, time: number) => void;

export interface FlowPage {
  cache: QueryClient;
  setTimestamp: SetTimestamp;
}

export const isOnPaper = (cache: QueryClient): boolean =>
  setting(cache.getQueryData(userSettingsKey), 'isPaperMode');

/** The part of an order that is not sent. */
export type Unsent = Pick<OrderExecutor, 'label' | 'quantity' | 'tradingSymbol'>;

/** Answers how many units of these orders an account gets. */
export const unitsByAccount =
  (orders: readonly OrderExecutor[]) =>
  (accountId: number): number =>
    orders.reduce((sum, { brokerId, quantity }) => sum + (brokerId === accountId ? quantity : 0), 0);

/** Sends the orders of one action, and knows what they have come to. */
export class OrderRun {
  #isAnyMissing = false;
  /** Whether a broker has taken any of the orders, or may have. */
  #isAnyTaken = false;

  constructor(private readonly page: FlowPage) {}

  /** The orders of these legs in one list. A leg without any leaves the action incomplete. */
  expectOrders(legs: OrderExecutor[][]): OrderExecutor[] {
    if (legs.some((orders) => orders.length === 0)) this.#isAnyMissing = true;
    return legs.flat();
  }

  /** Answers whether the order went through. */
  async one(executor: OrderExecutor): Promise<boolean> {
    const outcome = await executor.execute();
    if (outcome || executor.isUnclear) this.#isAnyTaken = true;
    if (!outcome) {
      this.#isAnyMissing = true;
      return false;
    }
    const isPaper = outcome.brokerAlias === BrokersAlias.PAPERTRADE;
    const orderId = !isPaper && getOrderId(outcome.result, outcome.brokerAlias);
    if (orderId) this.page.setTimestamp(orderId, outcome.arrivedAt);
    return true;
  }

  async all(executors: OrderExecutor[]): Promise<boolean> {
    return (await Promise.all(executors.map((executor) => this.one(executor)))).every(Boolean);
  }

  drop(executors: OrderExecutor[]): void {
    this.#isAnyMissing = true;
    for (const executor of executors) executor.drop();
  }

  /** Cuts these orders to so many units in all. */
  cutTo(executors: readonly OrderExecutor[], units: number): { left: OrderExecutor[]; unsent: Unsent[] } {
    const left: OrderExecutor[] = [];
    const unsent: Unsent[] = [];
    let room = units;
    for (const executor of executors) {
      const { label, tradingSymbol, quantity } = executor;
      const sent = Math.min(quantity, room);
      room -= sent;
      if (sent > 0) left.push(executor);
      if (sent === quantity) continue;
      unsent.push({ label, tradingSymbol, quantity: quantity - sent });
      if (sent > 0) executor.cutTo(sent);
      else executor.drop();
    }
    if (unsent.length > 0) this.#isAnyMissing = true;
    return { left, unsent };
  }

  end(): FlowResult {
    if (isOnPaper(this.page.cache)) void verifyOrder(this.page.cache);
    if (!this.#isAnyTaken) return 'refused';
    return this.#isAnyMissing ? 'incomplete' : 'successful';
  }
}

/** An exit waits no longer for the order before it, whose answer may stay away until the connection is given up. */
const EXIT_PATIENCE_MS = 1000;

/** Tells the trader when nothing comes of the key that he has pressed. */
const nameNeedless = (orders: readonly OrderExecutor[]): void => {
  if (orders.length === 0 || !orders.every(({ isNeedless }) => isNeedless)) return;
  const options = new Set(orders.map(({ tradingSymbol }) => tradingSymbol));
  enqueueSnackbar(`Nothing is ordered: no ${[...options].join(', ')} is left to close`, { variant: 'info' });
};

interface Run<Orders> extends FlowPage {
  buys?: Orders[];
  sells?: Orders[];
  /** Within a pair the sell goes before the buy. */
  sellFirst?: boolean;
}

/**
 * Carries out the orders of one action, given leg by leg. On each account the first buy and the first sell form a
 * pair, then the second ones, and so on: in a pair the buy comes first, so that a hedge stands before what it covers.
 * Pairs and accounts do not wait for each other. Resolves when every order has been answered.
 */
export const runLegs = async ({
  buys = [],
  sells = [],
  sellFirst,
  ...page
}: Run<OrderExecutor[]>): Promise<FlowResult> => {
  const run = new OrderRun(page);
  const sides = (sellFirst ? [sells, buys] : [buys, sells]).map((legs) => run.expectOrders(legs));
  const runPair = async ([first, second]: (OrderExecutor | undefined)[]) => {
    const answer = first && run.one(first);
    if (second?.isExit && answer) await within(EXIT_PATIENCE_MS, answer).catch(() => {});
    else await answer;
    await Promise.all([answer, second && run.one(second)]);
  };
  const runAccount = async (id: number) => {
    const [first = [], second = []] = sides.map((side) => side.filter(({ brokerId }) => brokerId === id));
    const pairs = Array.from({ length: Math.max(first.length, second.length) }, (_, k) => [
      first[k],
      second[k],
    ]);
    await Promise.all(pairs.map(runPair));
  };

  const accounts = new Set(sides.flat().map(({ brokerId }) => brokerId));
  await Promise.all([...accounts].map(runAccount));
  nameNeedless(sides.flat());
  return run.end();
};

/** Does the same as `runLegs`, for a caller that does not ask whether each of its legs gave an order. */
export const runExecutors = ({ buys = [], sells = [], ...run }: Run<OrderExecutor>): Promise<FlowResult> =>
  runLegs({ ...run, buys: buys.map((order) => [order]), sells: sells.map((order) => [order]) });
