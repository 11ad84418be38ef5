import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { type BrokerAccount, type PositionsStoryRow, positionsStoryKey } from '../../model';
import { copiesItsFills } from './copiesItsFills';
import { OrderSum } from './orderSum';
import { beingClosedText } from './ticket';

type Side = 'BUY' | 'SELL';
type Position = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** Reads an account's books and builds its story from them; answers whether that has worked. */
type BookReader = () => Promise<boolean>;

interface AccountOrders {
  /** By the option that the account trades. */
  sums: Record<Side, Map<string, OrderSum>>;
  reader?: BookReader;
  lastReading?: { begunAt: number; isRead: Promise<boolean> };
}

/** An exit of all positions has a sum for each of them: those that ask within this time share one reading. */
const SHARED_READING_MS = 1000;

const pages = new WeakMap<QueryClient, Map<number, AccountOrders>>();

const ordersOf = (cache: QueryClient, accountId: number): AccountOrders => {
  const accounts = pages.get(cache) ?? new Map<number, AccountOrders>();
  const orders = accounts.get(accountId) ?? { sums: { BUY: new Map(), SELL: new Map() } };
  pages.set(cache, accounts.set(accountId, orders));
  return orders;
};

const allSumsOf = (cache: QueryClient, accountId: number): OrderSum[] =>
  Object.values(ordersOf(cache, accountId).sums).flatMap((sums) => [...sums.values()]);

const knownSum = (cache: QueryClient, accountId: number, tradingSymbol: string, side: Side) =>
  pages.get(cache)?.get(accountId)?.sums[side].get(tradingSymbol);

const readBooks = (orders: AccountOrders): Promise<boolean> => {
  const begunAt = performance.now();
  if (!orders.lastReading || begunAt - orders.lastReading.begunAt > SHARED_READING_MS) {
    orders.lastReading = { begunAt, isRead: orders.reader?.() ?? Promise.resolve(false) };
  }
  return orders.lastReading.isRead;
};

export const sumOf = (cache: QueryClient, accountId: number, tradingSymbol: string, side: Side): OrderSum => {
  const known = knownSum(cache, accountId, tradingSymbol, side);
  if (known) return known;
  const orders = ordersOf(cache, accountId);
  const key = positionsStoryKey(accountId);
  const story = () => cache.getQueryData(key)?.data;
  const isOption = (row: Position) => row.tradingSymbol === tradingSymbol;
  const total = side === 'BUY' ? 'closedBuyQuantity' : 'closedSellQuantity';
  const sum = new OrderSum({
    shown: () => {
      const rows = story();
      return rows && (rows.find(isOption)?.[total] ?? 0);
    },
    isClosed: () => !story()?.find(isOption)?.netQuantity,
    read: () => readBooks(orders),
  });
  orders.sums[side].set(tradingSymbol, sum);
  return sum;
};

/** Says how an account's books are read again. Answers what takes that back. */
export const registerBookReader = (
  cache: QueryClient,
  accountId: number,
  reader: BookReader,
): (() => void) => {
  const orders = ordersOf(cache, accountId);
  orders.reader = reader;
  return () => {
    if (orders.reader === reader) orders.reader = undefined;
  };
};

/** Answers whether the account's story is that of a new reading now. */
export const readAccountBooks = (cache: QueryClient, accountId: number): Promise<boolean> =>
  readBooks(ordersOf(cache, accountId));

/** Ends the sums that an account's new story shows in full. */
export const settleSums = (cache: QueryClient, accountId: number): void => {
  for (const sum of allSumsOf(cache, accountId)) sum.left();
};

/** The units that an account has ordered and its story does not show yet. */
export const quantityOnItsWay = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  side: Side,
): number => knownSum(cache, accountId, tradingSymbol, side)?.left() ?? 0;

/** The units that have been on their way at any time since a moment of `performance.now()`, shown since or not. */
export const quantityOrderedSince = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  side: Side,
  moment: number,
): number => {
  const orders = knownSum(cache, accountId, tradingSymbol, side)?.since(moment) ?? [];
  return orders.reduce((sum, { open }) => sum + open, 0);
};

/** Whether an account has had any order on its way since a moment of `performance.now()`. */
export const hasOrderedSince = (cache: QueryClient, accountId: number, moment: number): boolean =>
  allSumsOf(cache, accountId).some((sum) => sum.since(moment).length > 0);

const closingSide = ({ netQuantity }: Position): Side => (netQuantity < 0 ? 'BUY' : 'SELL');

/** Whether a position is larger on the page than it will be in a moment. */
export const isLeaving = (cache: QueryClient, accountId: number, position: Position): boolean =>
  position.netQuantity !== 0 &&
  quantityOnItsWay(cache, accountId, position.tradingSymbol, closingSide(position)) > 0;

/** The same, for an action of the user that has to wait then: a notice says so. */
export const refuseIfLeaving = (cache: QueryClient, accountId: number, position: Position): boolean => {
  if (!isLeaving(cache, accountId, position)) return false;
  enqueueSnackbar(beingClosedText(position.tradingSymbol), { variant: 'info' });
  return true;
};

/** Waits until a position is no longer leaving. Answers whether the story tells what has become of it. */
export const awaitLeaving = async (
  cache: QueryClient,
  accountId: number,
  position: Position,
): Promise<boolean> => {
  const sum = sumOf(cache, accountId, position.tradingSymbol, closingSide(position));
  let isKnown = true;
  // A rejection ends one sum, and its retry begins the next.
  while (sum.left() > 0) isKnown = await sum.ended();
  return isKnown;
};

/** The options that orders on their way are about to open. Each is answered when its orders have ended. */
export const openingsOnTheirWay = (cache: QueryClient, accountId: number): Promise<string[]>[] =>
  Object.values(ordersOf(cache, accountId).sums)
    .flatMap((sums) => [...sums])
    .filter(([, sum]) => sum.opens())
    .map(async ([symbol, sum]) => {
      while (sum.left() > 0) await sum.ended();
      return [symbol];
    });

/**
 * What would be lost of an account's exits with the page: "BUY 130 NIFTY 11AUG2026 CE 24500" for each that its broker
 * has not confirmed. Where its fills are copied, the family's exits are lost until it has filled.
 */
export const exitsUnderWay = (cache: QueryClient, account: BrokerAccount): string[] => {
  const isCopied = account.role === 'primary' && copiesItsFills(account);
  return Object.entries(ordersOf(cache, account.id).sums).flatMap(([side, sums]) =>
    [...sums].flatMap(([symbol, sum]) => {
      const units = isCopied ? sum.unfilledExits : sum.unansweredExits;
      return units > 0 ? `${side} ${units} ${symbol}` : [];
    }),
  );
};
