import type { QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { sideOrdersOf } from '../../execution/page';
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

/**
 * A position as it will be when the exits on their way and those that rest have filled, and when the story shows the stop
 * orders that the order book tells to be filled.
 */
export const leftOf = (
  cache: QueryClient,
  primary: BrokerAccount,
  row: PositionsStoryRow,
): PositionsStoryRow => {
  const { instrumentId, tradingSymbol, netQuantity } = row;
  const side = netQuantity > 0 ? 'SELL' : 'BUY';
  const exits = sideOrdersOf(cache, primary.id, tradingSymbol, side);
  const triggered = exits.restingStops.units;
  const open = triggered > 0 ? ordersOf(cache, primary).filter(isOpenStopOrder) : [];
  const unfilled = open
    .filter((order) => order.instrumentId === instrumentId && order.side === side)
    .reduce((sum, order) => sum + order.unfilled, 0);
  const leaving = exits.inFlight() + exits.restingExits + Math.max(0, triggered - unfilled);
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
