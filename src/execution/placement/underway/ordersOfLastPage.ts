import type { QueryClient } from '@tanstack/react-query';
import { PAPER_ACCOUNT_ID, perPage, setting, type TradingSymbol, userSettingsKey } from '../../../model';
import { stories } from '../../accounts/stories';
import {
  type AccountOrders,
  accountsOn,
  allSidesOf,
  closingSide,
  countOutsideTrade,
  type ListedOrder,
  ordersOf,
  type Side,
  sideOrdersOf,
  type UnshownTrade,
} from './accountOrders';
import { openLedger } from './ledger';
import { missedExits } from './missedExits';
import type { KeptOrder, KeptSide } from './trackedOrder';

/**
 * Has the exits count that an earlier page has left at the broker, and those that have filled but are not shown yet, so
 * that no other leaves beside them.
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
    // After an account has been switched off and on, some of them are this page's own.
    if (exits.day.hasPlaced(id)) continue;
    if (orders.isTakenUp) exits.identifyLeft(order);
    else if (row?.netQuantity && closingSide(row) === side) exits.addResting(order);
  }
  for (const trade of orders.tradesLeft?.() ?? []) countOutsideTrade(cache, accountId, trade);
  if (orders.ordersLeft) for (const side of allSidesOf(cache, accountId)) side.settleLeft();
  Object.assign(orders, { ordersLeft: undefined, tradesLeft: undefined });
};

type KeptSides = [side: Side, tradingSymbol: TradingSymbol, kept: KeptSide][];

/** All that the next page has to know of an account. */
const keptSides = ({ sides }: AccountOrders): KeptSides =>
  Object.entries(sides).flatMap(([side, options]) =>
    [...options].flatMap(([tradingSymbol, { kept, day }]): KeptSides => {
      const { atOwnPrice } = day;
      const isAny = kept.shown || kept.orders || atOwnPrice;
      return isAny ? [[side as Side, tradingSymbol, { ...kept, atOwnPrice }]] : [];
    }),
  );

/** An order that the last page has not seen to its end. */
export interface OrderLeft extends KeptOrder {
  accountId: number;
  side: Side;
  tradingSymbol: TradingSymbol;
}

const ordersLeftOn = perPage((): { orders: OrderLeft[] } => ({ orders: [] }));

export const isSent = ({ hasLeft, isWorking }: KeptOrder): boolean => hasLeft === true || isWorking === true;

/**
 * Goes on with the orders of the last page, whether it has been reloaded, has crashed or its user had signed out. To be
 * called before anything trades.
 */
export const takeUpOrders = (cache: QueryClient): void => {
  const isNetWise = () => setting(cache.getQueryData(userSettingsKey), 'isNetWise');
  const accountsNow = () => ({
    isNetWise: isNetWise(),
    accounts: [...accountsOn(cache)]
      .filter(([id]) => id !== PAPER_ACCOUNT_ID)
      .map(([id, orders]) => [id, keptSides(orders)] as const),
  });
  const left = ordersLeftOn(cache);
  const unsent = openLedger(cache, 'unsent', () => left.orders.filter((order) => !isSent(order)));
  left.orders.push(...(unsent ?? []));
  const last = openLedger(cache, 'orders', accountsNow);
  // The positions may count from another start now.
  const isComparable = last?.isNetWise === isNetWise();
  for (const [accountId, sides] of last?.accounts ?? []) {
    ordersOf(cache, accountId).isTakenUp = true;
    for (const [side, tradingSymbol, kept] of sides) {
      const { orders = [] } = kept;
      const shown = isComparable ? kept.shown : undefined;
      const taken = { shown, orders: orders.filter(isSent) };
      const placed = sideOrdersOf(cache, accountId, tradingSymbol, side);
      placed.day.takeUpAtOwnPrice(kept.atOwnPrice);
      placed.takeUp(taken);
      left.orders.push(...orders.map((order) => ({ ...order, accountId, side, tradingSymbol })));
    }
  }
  const missedNow = () => [...accountsOn(cache)].map(([id, orders]) => [id, missedExits(orders)] as const);
  for (const [accountId, exits] of openLedger(cache, 'missed', missedNow, { outlivesNight: true }) ?? [])
    for (const { shownAtGoal, ...missed } of exits)
      if (isComparable && shownAtGoal !== undefined)
        sideOrdersOf(cache, accountId, missed.tradingSymbol, missed.side).goal.takeUp(shownAtGoal);
      else ordersOf(cache, accountId).missed.push(missed);
};

/** Of these accounts, once. */
export const ordersOfLastPage = (cache: QueryClient, accountIds: readonly number[]): OrderLeft[] => {
  const left = ordersLeftOn(cache);
  const isMeant = ({ accountId }: OrderLeft) => accountIds.includes(accountId);
  const meant = left.orders.filter(isMeant);
  left.orders = left.orders.filter((order) => !isMeant(order));
  return meant;
};
