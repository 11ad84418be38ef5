import type { QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { closingSide, sideOrdersOf } from '../../execution/underway';
import {
  type BrokerAccount,
  type InstrumentId,
  type PositionsStoryRow,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { isOpen, type ReportedOrder, readOrders, withdrawOrder, xtsFormat } from '../../orderupdates/page';
import { areStopsAtBroker } from './areStopsAtBroker';

/** The primary's orders, as the page has its book. */
export const ordersOf = (cache: QueryClient, primary: BrokerAccount): ReportedOrder[] =>
  readOrders(xtsFormat, cache.getQueryData(orderBookKey(primary.id))?.data);

export const isOpenStopOrder = (order: ReportedOrder): boolean => order.stopPrice > 0 && isOpen(order);

const exitsOf = (cache: QueryClient, { id }: BrokerAccount, row: PositionsStoryRow) =>
  sideOrdersOf(cache, id, row.tradingSymbol, closingSide(row));

const unfilledOf = (orders: readonly ReportedOrder[], row: PositionsStoryRow) =>
  orders
    .filter(({ instrumentId, side }) => instrumentId === row.instrumentId && side === closingSide(row))
    .reduce((sum, order) => sum + order.unfilled, 0);

/**
 * What exits that rest at the broker are to close of a position: no stop order stands beside them. He may have made them
 * smaller in the order book.
 */
export const restingBeside = (cache: QueryClient, primary: BrokerAccount, row: PositionsStoryRow): number => {
  const { restingExits } = exitsOf(cache, primary, row);
  if (restingExits === 0) return 0;
  const listed = ordersOf(cache, primary).filter((order) => order.stopPrice === 0 && isOpen(order));
  return Math.min(restingExits, unfilledOf(listed, row));
};

/**
 * A position as it will be when the exits on their way and those that rest have filled, and when the story shows the stop
 * orders that the order book tells to be filled.
 */
export const leftOf = (
  cache: QueryClient,
  primary: BrokerAccount,
  row: PositionsStoryRow,
): PositionsStoryRow => {
  const { netQuantity } = row;
  const exits = exitsOf(cache, primary, row);
  const triggered = exits.restingStops.units;
  const open = triggered > 0 ? ordersOf(cache, primary).filter(isOpenStopOrder) : [];
  const filled = Math.max(0, triggered - unfilledOf(open, row));
  const leaving = exits.inFlight() + restingBeside(cache, primary, row) + filled;
  return { ...row, netQuantity: Math.sign(netQuantity) * Math.max(0, Math.abs(netQuantity) - leaving) };
};

/** For positions that are being closed in full: a stop order that fills beside their exit would turn them round. */
export const cancelStopOrdersOf = (cache: QueryClient, instrumentIds: readonly InstrumentId[]): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || !areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return;
  for (const order of ordersOf(cache, primary).filter(isOpenStopOrder)) {
    if (instrumentIds.includes(order.instrumentId))
      withdrawOrder({ cache, account: primary, format: xtsFormat }, order);
  }
};
