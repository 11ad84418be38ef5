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

/** The primary's orders, as the page's order book shows them. */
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
 * How many units of a position the exits that rest at the broker still have to close. No stop order stands beside them
 * for these units. The trader may have made such an exit smaller in the order book.
 */
export const restingBeside = (cache: QueryClient, primary: BrokerAccount, row: PositionsStoryRow): number => {
  const { restingExits } = exitsOf(cache, primary, row);
  if (restingExits === 0) return 0;
  const listed = ordersOf(cache, primary).filter((order) => order.stopPrice === 0 && isOpen(order));
  return Math.min(restingExits, unfilledOf(listed, row));
};

/**
 * A position as it will be once the exits on their way and those that rest have filled, and once the story shows all
 * stop orders that have filled by the order book.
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

/** Cancels the stop orders of positions that are closed in full: beside the exit they would turn the position round. */
export const cancelStopOrdersOf = (cache: QueryClient, instrumentIds: readonly InstrumentId[]): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || !areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return;
  for (const order of ordersOf(cache, primary).filter(isOpenStopOrder)) {
    if (instrumentIds.includes(order.instrumentId))
      withdrawOrder({ cache, account: primary, format: xtsFormat }, order);
  }
};
