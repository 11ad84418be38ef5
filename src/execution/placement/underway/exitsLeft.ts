import type { QueryClient } from '@tanstack/react-query';
import { stories } from '../../accounts/stories';
import {
  allSidesOf,
  closingSide,
  countOutsideTrade,
  type ListedOrder,
  ordersOf,
  sideOrdersOf,
  type UnshownTrade,
} from './accountOrders';

/**
 * Counts the exits that an earlier page has left at the broker, and those that have filled but are not shown yet. So no
 * other exit leaves beside them.
 */
export const registerOrdersLeft = (
  cache: QueryClient,
  accountId: number,
  ordersLeft: () => readonly ListedOrder[],
  tradesLeft?: () => readonly UnshownTrade[],
): void => {
  Object.assign(ordersOf(cache, accountId), { ordersLeft, tradesLeft });
  if (stories.read(cache, accountId)) countExitsLeft(cache, accountId);
};

export const countExitsLeft = (cache: QueryClient, accountId: number): void => {
  const orders = ordersOf(cache, accountId);
  const held = stories.read(cache, accountId)?.data ?? [];
  for (const order of orders.ordersLeft?.() ?? []) {
    const { id, tradingSymbol, side } = order;
    const row = held.find((position) => position.tradingSymbol === tradingSymbol);
    const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
    // After an account has been switched off and on, some of these orders are this page's own.
    if (exits.day.hasPlaced(id)) continue;
    if (orders.isTakenUp) exits.handover.identify(order);
    else if (row?.netQuantity && closingSide(row) === side) exits.addResting(order);
  }
  const ownOrders = orders.isTakenUp ? (orders.book?.ofToday().filter(({ isOwn }) => isOwn) ?? []) : [];
  for (const trade of orders.tradesLeft?.() ?? []) {
    const { tradingSymbol, side, unshown } = trade;
    const listed = ownOrders.filter((order) => order.tradingSymbol === tradingSymbol && order.side === side);
    sideOrdersOf(cache, accountId, tradingSymbol, side).handover.identifyFilled(listed, unshown);
    countOutsideTrade(cache, accountId, trade);
  }
  if (orders.ordersLeft) for (const side of allSidesOf(cache, accountId)) side.handover.settle();
  Object.assign(orders, { ordersLeft: undefined, tradesLeft: undefined });
};
