import type { QueryClient } from '@tanstack/react-query';
import { closingSide, countTriggeredStops } from '../../execution/underway';
import type { BrokerAccount, PositionsStoryRow } from '../../model';
import type { SlTargetRecord } from '../../orderupdates';
import { readQtyCode } from '../quantityCode';
import { isOpenStopOrder, ordersOf, restingBeside } from './openStopOrders';
import { isLeftToProgram, leaveToProgram } from './stopsLeftToProgram';

/** How long a passed stop order may fill by itself. Limited to its stop price, it rests if the price leaps over it. */
const PATIENCE_MS = 3000;
/** The broker's orders are not counted more often: the order book is long, and a price moves many times a second. */
const COUNT_AGAIN_MS = 500;
/** For so long the fill of a stop order may be taken for that of an exit that rests. */
const TELL_APART_MS = 10_000;

/** On the page's clock. */
interface PassedStop {
  since: number;
  /** When the broker's orders were last counted. */
  countedAt: number;
}

/** Keyed by record, since a stop loss that is set anew has a record of its own. */
const passedStops = new WeakMap<SlTargetRecord, PassedStop>();

const passedStopOf = (record: SlTargetRecord): PassedStop => {
  const stop = passedStops.get(record) ?? {
    since: performance.now(),
    countedAt: Number.NEGATIVE_INFINITY,
  };
  passedStops.set(record, stop);
  return stop;
};

/** Counts the triggered orders again: those of a trailing stop loss follow it slowly, and may be triggered later. */
const countTriggered = (
  cache: QueryClient,
  { id: accountId }: BrokerAccount,
  row: PositionsStoryRow,
  stop: PassedStop,
): void => {
  const time = performance.now();
  if (time - stop.countedAt < COUNT_AGAIN_MS) return;
  stop.countedAt = time;
  const { tradingSymbol } = row;
  countTriggeredStops({ cache, accountId, tradingSymbol, side: closingSide(row) });
};

/** Whether other exits rest for all of the position. Then no stop order stands beside them. */
const isHeldBack = (cache: QueryClient, primary: BrokerAccount, row: PositionsStoryRow): boolean =>
  restingBeside(cache, primary, row) >= Math.abs(row.netQuantity);

/** When the broker has filled the stop orders of a stop loss for a whole position, on the page's clock. */
const filledAt = new WeakMap<SlTargetRecord, number>();

export const noteFilledByBroker = (record: SlTargetRecord): void =>
  void filledAt.set(record, performance.now());

/** Whether resting exits kept a part from a filled stop loss. The program closes that, wherever the price has gone. */
export const isHalfDone = (
  cache: QueryClient,
  primary: BrokerAccount,
  row: PositionsStoryRow,
  record: SlTargetRecord | undefined,
): boolean => {
  const time = record && filledAt.get(record);
  return time !== undefined && performance.now() - time < TELL_APART_MS && isHeldBack(cache, primary, row);
};

/** The stop loss without what has filled of it, if it closes only a part of its position. */
const withoutFilled = (
  cache: QueryClient,
  primary: BrokerAccount,
  { instrumentId }: PositionsStoryRow,
  record: SlTargetRecord,
): SlTargetRecord => {
  const { fraction, action } = readQtyCode(record.qty);
  const orders = ordersOf(cache, primary).filter(
    (order) => order.instrumentId === instrumentId && isOpenStopOrder(order),
  );
  if (fraction === '1' || !orders.some(({ unfilled, quantity }) => unfilled < quantity)) return record;
  const unfilled = orders.reduce((sum, order) => sum + order.unfilled, 0);
  return { ...record, qty: `${unfilled} ${action}` };
};

/**
 * A passed stop loss that the program has to carry out in the broker's place; nothing while the broker's order may
 * still fill by itself.
 */
export const missedByBroker = (
  cache: QueryClient,
  primary: BrokerAccount,
  row: PositionsStoryRow,
  record: SlTargetRecord,
): SlTargetRecord | undefined => {
  const stop = passedStopOf(record);
  countTriggered(cache, primary, row, stop);
  if (isLeftToProgram(cache, row, record)) return record;
  const mayFill = performance.now() - stop.since < PATIENCE_MS && !isHeldBack(cache, primary, row);
  if (mayFill) return undefined;
  leaveToProgram(cache, { row, record });
  return withoutFilled(cache, primary, row, record);
};

/** Has to be called while the stop loss is not passed, so that a later passing counts as a new one. */
export const noteStopNotPassed = (record: SlTargetRecord | undefined): void => {
  if (record) passedStops.delete(record);
};
