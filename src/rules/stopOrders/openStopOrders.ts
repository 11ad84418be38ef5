import type { QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { type BrokerAccount, type InstrumentId, primaryBrokerKey, userSettingsKey } from '../../model';
import { type ReportedOrder, readOrders, withdrawOrder, xtsFormat } from '../../orderupdates/page';
import { areStopsAtBroker } from './areStopsAtBroker';

/** The primary's orders, as the page has its book. */
export const ordersOf = (cache: QueryClient, primary: BrokerAccount): ReportedOrder[] =>
  readOrders(xtsFormat, cache.getQueryData(orderBookKey(primary.id))?.data);

export const isOpenStopOrder = ({ stopPrice, state }: ReportedOrder): boolean =>
  stopPrice > 0 && (state === 'open' || state === 'partlyFilled');

/** For positions that are being closed in full: a stop order that fills beside their exit would turn them round. */
export const cancelStopOrdersOf = (cache: QueryClient, instrumentIds: readonly InstrumentId[]): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || !areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return;
  for (const order of ordersOf(cache, primary).filter(isOpenStopOrder)) {
    if (instrumentIds.includes(order.instrumentId))
      withdrawOrder({ cache, account: primary, format: xtsFormat }, order);
  }
};
