import type { QueryClient } from '@tanstack/react-query';
import { isDayWise, PAPER_ACCOUNT_ID, perPage, type Side, utcDay } from '../../../model';
import { keptMissedExits, keptOrders, keptUnsentOrders } from '../../storedKeys';
import type { KeptOrder } from '../side/trackedOrder';
import {
  type AccountOrders,
  accountsOn,
  type KeptSides,
  type OrderLeft,
  ordersOf,
  sideOrdersOf,
} from './accountOrders';
import { openLedger } from './ledger';
import { missedExits } from './missedExits';

/** All that the next page has to know of an account. */
const keptSides = ({ sides }: AccountOrders): KeptSides =>
  Object.entries(sides).flatMap(([side, options]) =>
    [...options].flatMap(([tradingSymbol, { handover, day }]): KeptSides => {
      const { kept } = handover;
      const { atOwnPrice } = day;
      const isAny = kept.shown || kept.orders || atOwnPrice;
      return isAny ? [[side as Side, tradingSymbol, { ...kept, atOwnPrice }]] : [];
    }),
  );

const ordersLeftOn = perPage((): { orders: OrderLeft[] } => ({ orders: [] }));

export const isSent = ({ hasLeft, isWorking }: KeptOrder): boolean => hasLeft === true || isWorking === true;

/**
 * Goes on with the orders of the last page, whether it has been reloaded, has crashed or its user had signed out. To be
 * called before anything trades.
 */
export const takeUpOrders = (cache: QueryClient): void => {
  // A page left open overnight has yesterday's orders until it reads the positions of the new day.
  const accountsNow = () => ({
    isNetWise: !isDayWise(cache),
    accounts: [...accountsOn(cache)]
      .filter(([id, { day }]) => id !== PAPER_ACCOUNT_ID && day === utcDay())
      .map(([id, orders]) => [id, keptSides(orders)] as const),
  });
  const left = ordersLeftOn(cache);
  const unsent = openLedger(cache, keptUnsentOrders, () => left.orders.filter((order) => !isSent(order)));
  left.orders.push(...(unsent ?? []));
  const last = openLedger(cache, keptOrders, accountsNow);
  // The positions may count from another start now.
  const isComparable = last?.isNetWise === !isDayWise(cache);
  for (const [accountId, sides] of last?.accounts ?? []) {
    ordersOf(cache, accountId).isTakenUp = true;
    for (const [side, tradingSymbol, kept] of sides) {
      const { orders = [] } = kept;
      const shown = isComparable ? kept.shown : undefined;
      const taken = { shown, orders: orders.filter(isSent) };
      const placed = sideOrdersOf(cache, accountId, tradingSymbol, side);
      placed.day.takeUpAtOwnPrice(kept.atOwnPrice);
      placed.handover.takeUp(taken);
      left.orders.push(...orders.map((order) => ({ ...order, accountId, side, tradingSymbol })));
    }
  }
  const missedNow = () => [...accountsOn(cache)].map(([id, orders]) => [id, missedExits(orders)] as const);
  for (const [accountId, exits] of openLedger(cache, keptMissedExits, missedNow) ?? [])
    for (const { shownAtGoal, ...missed } of exits)
      if (isComparable && shownAtGoal !== undefined)
        sideOrdersOf(cache, accountId, missed.tradingSymbol, missed.side).goal.takeUp(shownAtGoal);
      else ordersOf(cache, accountId).missed.push(missed);
};

/** Hands over the last page's orders of these accounts, once. */
export const ordersOfLastPage = (cache: QueryClient, accountIds: readonly number[]): OrderLeft[] => {
  const left = ordersLeftOn(cache);
  const isMeant = ({ accountId }: OrderLeft) => accountIds.includes(accountId);
  const meant = left.orders.filter(isMeant);
  left.orders = left.orders.filter((order) => !isMeant(order));
  return meant;
};
