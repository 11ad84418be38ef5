import type { QueryClient } from '@tanstack/react-query';
import { primaryBrokerKey, type TradingSymbol } from '../../model';
import { stories } from '../accounts/stories';
import { type ListedOrder, orderBookOf, readOpenOrders, type Side } from './ordersOnTheirWay';

interface Entry {
  accountId: number;
  /** The option that the account trades, and the primary's. */
  tradingSymbol: TradingSymbol;
  ofPrimary: TradingSymbol;
  /** The side that opens it. */
  side: Side;
}

/** The account's orders of the day in an option, by a new reading; nothing when the broker does not answer. */
const ordersToday = async (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: TradingSymbol,
): Promise<ListedOrder[] | undefined> => {
  if (!(await readOpenOrders(cache, accountId))) return undefined;
  return orderBookOf(cache, accountId)
    ?.ofToday()
    .filter((order) => order.tradingSymbol === tradingSymbol);
};

const filledOn = (side: Side, orders: readonly ListedOrder[]): number =>
  orders.reduce((sum, order) => sum + (order.side === side ? order.quantity - order.unfilled : 0), 0);

/** Whether all that the primary has had of the option was opened today. */
const isOfToday = async (cache: QueryClient, { ofPrimary, side }: Entry): Promise<boolean> => {
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const filled = filledOn(side, (await ordersToday(cache, primaryId, ofPrimary)) ?? []);
  const row = stories.read(cache, primaryId)?.data.find((each) => each.tradingSymbol === ofPrimary);
  const opened = row?.[side === 'BUY' ? 'closedBuyQuantity' : 'closedSellQuantity'] ?? 0;
  return filled > 0 && opened <= filled;
};

/**
 * Whether an account whose positions lack an option should hold it, or may hold it all the same: an order has failed there,
 * or the option was carried overnight, which positions do not show with "Day Wise". Otherwise its copy was below a lot, or
 * the trade was never copied.
 */
export const mayHoldUnseen = async (cache: QueryClient, entry: Entry): Promise<boolean> => {
  const { accountId, tradingSymbol, side } = entry;
  const orders = await ordersToday(cache, accountId, tradingSymbol);
  if (!orders) return true;
  const hasFailed = orders.some((order) => order.side === side && order.unfilled > 0);
  const isClosed = filledOn('BUY', orders) === filledOn('SELL', orders);
  return hasFailed || !isClosed || !(await isOfToday(cache, entry));
};
