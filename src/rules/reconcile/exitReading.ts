import type { QueryClient } from '@tanstack/react-query';
import { hasOrderedSince, orderBookOf, quantityOrderedSince } from '../../execution/page';
import { type BrokerAccount, within } from '../../model';
import type { OwnPendingOrder } from '../../orderupdates';
import { cancellableIds, ownPendingOrders, readOrderBook, readPositions } from '../../orderupdates/page';
import { cancelAllOrdersForBroker } from './cancelAll';
import { openRows } from './corrections';
import type { ExitReading } from './exitSteps';

/** How long the first exit waits for order book and cancel together. */
const HURRY_MS = 5000;
/** The same for the page's own order book. */
const OWN_BOOK_MS = 2000;
/** Of positions that are behind for long: what was ordered in that time may be missing there. */
const BEHIND_MS = 60_000;

/** What an order book has shown, and when it was asked for, by `performance.now()`. */
export interface OpenOrders {
  since: number;
  own?: OwnPendingOrder[];
  cancellable?: string[];
}

/** By account: the orders whose cancel the broker has answered. */
const cancelledIds = new Map<number, Set<string>>();

const cancelledAt = ({ id }: BrokerAccount): Set<string> => {
  const ids = cancelledIds.get(id) ?? new Set();
  cancelledIds.set(id, ids);
  return ids;
};

export const readOpenOrders = async (account: BrokerAccount): Promise<OpenOrders> => {
  const since = performance.now();
  const rows = await readOrderBook(account);
  const own = await ownPendingOrders(rows, account.brokerName, cancelledAt(account));
  return { since, own, cancellable: cancellableIds(rows, account.brokerName) };
};

/** Cancels all that is open. The next reading shows whether it has worked. */
export const cancelOpenOrders = async (account: BrokerAccount, { cancellable = [] }: OpenOrders) => {
  const result = await cancelAllOrdersForBroker(account, cancellable);
  if (result !== 'success') console.error(`Failed to cancel the orders of broker ${account.id}:`, result);
  if (result === 'success' || result.statusCode) for (const id of cancellable) cancelledAt(account).add(id);
};

/**
 * What is open once own pending orders have been cancelled. `goesOn` is shown what is open before, and answers whether
 * anything is cancelled at all.
 */
export const clearOpenOrders = async (account: BrokerAccount, goesOn = (_: OpenOrders) => true) => {
  const orders = await readOpenOrders(account);
  if (!goesOn(orders) || !orders.own?.length) return orders;
  await cancelOpenOrders(account, orders);
  return readOpenOrders(account);
};

/** The same, or as much of it as a few seconds bring: a stop loss does not wait for an order book. */
export const clearOpenOrdersInHaste = async (account: BrokerAccount): Promise<OpenOrders> => {
  let known: OpenOrders = { since: performance.now() };
  let isOver = false;
  const clearing = clearOpenOrders(account, (orders) => {
    known = orders;
    // A cancel that comes too late would take the exit with it.
    return !isOver;
  });
  try {
    return await within(HURRY_MS, clearing);
  } catch (failure) {
    console.error(`Failed to clear the pending orders of broker ${account.id} before initial exit`, failure);
    return known;
  } finally {
    isOver = true;
  }
};

/**
 * The positions come after the order book: in the other order a fill between the two would be closed twice. They may be
 * behind with a fill of which nobody has told yet: the page's own order book, read beside them, knows of it.
 */
export const readForExit = async (
  cache: QueryClient,
  account: BrokerAccount,
  { since, own }: OpenOrders,
): Promise<ExitReading> => {
  // What the broker has just failed to show it would be asked for in vain, and the exit would leave later.
  const ownBook =
    own && within(OWN_BOOK_MS, orderBookOf(cache, account.id)?.readOpen() ?? Promise.resolve([]));
  const [{ held, lacks, unitsLacking, isYoung }] = await Promise.all([
    readPositions(cache, account),
    ownBook?.catch(() => {}),
  ]);
  // A broker that is behind for long does not hold the exit back: it closes what is open in any case.
  const open = openRows(held).filter(({ tradingSymbol }) => !isYoung || !lacks(tradingSymbol));
  return {
    open,
    pending: own,
    hasOrdered: hasOrderedSince(cache, account.id, since) || lacks(),
    orderedOf: (tradingSymbol, side) => {
      const orderedFrom = (from: number) =>
        quantityOrderedSince(cache, account.id, tradingSymbol, side, from);
      if (!lacks(tradingSymbol)) return orderedFrom(since);
      // He may have traded outside the program as well.
      return Math.max(orderedFrom(since - BEHIND_MS), unitsLacking(tradingSymbol, side));
    },
  };
};
