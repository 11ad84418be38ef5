import type { QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { type BrokerAccount, BrokersAlias, type TradingSymbol } from '../../model';
import { rowsOf } from './normalizeRows';
import { pendingOrders } from './openOrders';
import { resolveOrderTradingSymbol } from './resolveOrderTradingSymbol';

/** How the brokers' words for a stop order begin. */
const STOP_TYPE = /^(sl|stop)/i;

/** Whether the account's order book shows an open order of the option that is no stop order. */
export const hasOpenOrder = async (
  cache: QueryClient,
  account: BrokerAccount,
  tradingSymbol: TradingSymbol,
): Promise<boolean> => {
  const broker = account.isPaperTrade ? BrokersAlias.PAPERTRADE : account.brokerName;
  const rows = rowsOf(cache.getQueryData(orderBookKey(account.id))?.data, broker);
  const orders = pendingOrders(rows, broker).filter(({ OrderType }) => !STOP_TYPE.test(String(OrderType)));
  // An option that the broker's list lacks is none of the story's.
  const symbols = await Promise.all(orders.map((order) => resolveOrderTradingSymbol(order).catch(() => '')));
  return symbols.includes(tradingSymbol);
};
