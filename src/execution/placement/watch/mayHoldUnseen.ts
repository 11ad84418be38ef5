import type { QueryClient } from '@tanstack/react-query';
import { isDayWise, pause, primaryBrokerKey, type Side, type TradingSymbol } from '../../../model';
import { openingSide } from '../../ticket';
import { type ListedOrder, orderBookOf, readOpenOrders } from '../underway/accountOrders';
import { figuresOf } from '../underway/exitedOption';

/** A fill may stand in the positions before the order book tells of it. */
const BOOK_DUE_MS = 2000;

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

const primaryIdOf = (cache: QueryClient): number => cache.getQueryData(primaryBrokerKey)?.id ?? 0;

/** All that the primary's positions show as opened. */
const openedAtPrimary = (cache: QueryClient, { ofPrimary, side }: Entry): number =>
  figuresOf(cache, {
    accountId: primaryIdOf(cache),
    tradingSymbol: ofPrimary,
    side: openingSide({ orderSide: side }),
  }).opened;

/** Whether the order books do not account for the missing position. `opened` is what the primary has opened. */
const isUnexplained = async (cache: QueryClient, entry: Entry, opened: number): Promise<boolean> => {
  const { accountId, tradingSymbol, ofPrimary, side } = entry;
  const orders = await ordersToday(cache, accountId, tradingSymbol);
  if (!orders) return true;
  const hasFailed = orders.some((order) => order.side === side && order.unfilled > 0);
  const isClosed = filledOn('BUY', orders) === filledOn('SELL', orders);
  const ofToday = filledOn(side, (await ordersToday(cache, primaryIdOf(cache), ofPrimary)) ?? []);
  const mayBeCarried = ofToday === 0 && isDayWise(cache);
  return hasFailed || !isClosed || mayBeCarried || opened > ofToday;
};

/**
 * Whether an account whose positions lack an option should hold it, or may hold it all the same: an order has failed there,
 * or the option was carried overnight, which positions do not show with "Day Wise". Otherwise its copy was below a lot, or
 * the trade was never copied.
 */
export const mayHoldUnseen = async (cache: QueryClient, entry: Entry): Promise<boolean> => {
  const opened = openedAtPrimary(cache, entry);
  if (!(await isUnexplained(cache, entry, opened))) return false;
  await pause(BOOK_DUE_MS);
  return isUnexplained(cache, entry, opened);
};
