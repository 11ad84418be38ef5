import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS } from '../../execution';
import {
  hasOrderedSince,
  optionsOnTheirWay,
  orderBookOf,
  quantityOrderedSince,
  sideOrdersOf,
} from '../../execution/underway';
import { type BrokerAccount, type TradingSymbol, within } from '../../model';
import type { Holding, OwnPendingOrder } from '../../orderupdates';
import {
  cancellableIds,
  ownPendingOrders,
  type PositionsReading,
  readOrderBook,
  readPositions,
} from '../../orderupdates/page';
import { cancelAllOrdersForBroker } from './cancelAll';
import { openRows } from './corrections';
import type { ExitReading } from './exitSteps';

/** How long the first exit waits for the order book and the cancel together. */
const HURRY_MS = 5000;
/** How long an exit waits for the page's own order book. */
const OWN_BOOK_MS = 2000;

/** What an order book has shown, and when it was asked for, by `performance.now()`. */
export interface OpenOrders {
  since: number;
  own?: OwnPendingOrder[];
  cancellable?: string[];
}

/** The ids of the orders whose cancel the broker has answered, by account. */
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
  const result = await cancelAllOrdersForBroker(account, cancellable, 'program');
  if (result !== 'success') console.error(`Failed to cancel the orders of broker ${account.id}:`, result);
  if (result === 'success' || result.statusCode) for (const id of cancellable) cancelledAt(account).add(id);
};

/**
 * Cancels the open orders if any of them is the program's own, and answers what is open then. `goesOn` is shown what is
 * open before, and decides whether anything is cancelled at all.
 */
export const clearOpenOrders = async (account: BrokerAccount, goesOn = (_: OpenOrders) => true) => {
  const orders = await readOpenOrders(account);
  if (!goesOn(orders) || !orders.own?.length) return orders;
  await cancelOpenOrders(account, orders);
  return readOpenOrders(account);
};

/** Does the same, or as much of it as a few seconds allow: the exit of a stop loss does not wait for an order book. */
export const clearOpenOrdersInHaste = async (account: BrokerAccount): Promise<OpenOrders> => {
  let known: OpenOrders = { since: performance.now() };
  let isOver = false;
  const clearing = clearOpenOrders(account, (orders) => {
    known = orders;
    // A cancel that comes too late would also cancel the exit.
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

/** Whether the page knows how many units the positions lack. */
const isCounted = ({ unitsLacking }: PositionsReading, tradingSymbol: TradingSymbol): boolean =>
  unitsLacking(tradingSymbol, 'BUY') + unitsLacking(tradingSymbol, 'SELL') > 0;

/**
 * What the account holds, by its positions and by the trades that these lack. Brokers may no longer list a flat
 * position, and the trade that has closed it then looks like an opening. So units beyond the listed ones count only if
 * the program itself has lately opened them. An entry that the positions do not show within a minute was annulled.
 */
const heldByTrades = (
  cache: QueryClient,
  { id }: BrokerAccount,
  { held, lacks, unitsLacking }: PositionsReading,
): Holding[] => {
  const unlisted = new Set(optionsOnTheirWay(cache, id));
  for (const { tradingSymbol } of held) unlisted.delete(tradingSymbol);
  const rows = [...held, ...[...unlisted].map((tradingSymbol) => ({ tradingSymbol, netQuantity: 0 }))];
  return rows.map((row) => {
    const { tradingSymbol, netQuantity } = row;
    if (!lacks(tradingSymbol)) return row;
    const net = netQuantity + unitsLacking(tradingSymbol, 'BUY') - unitsLacking(tradingSymbol, 'SELL');
    const side = Math.sign(net);
    const { day } = sideOrdersOf(cache, id, tradingSymbol, side > 0 ? 'BUY' : 'SELL');
    const most =
      Math.max(0, side * netQuantity) + day.openedSince(performance.now() - LATE_POSITIONS_MS.busy);
    return { ...row, netQuantity: side * Math.min(side * net, most) };
  });
};

/**
 * Reads the positions after the order book: in the other order a fill between the two would be closed twice. The
 * positions may lack a fill of which nobody has told yet. The page's own order book knows of it, and is read beside
 * them.
 */
export const readForExit = async (
  cache: QueryClient,
  account: BrokerAccount,
  { since, own }: OpenOrders,
): Promise<ExitReading> => {
  // If the broker has just failed to show the order book, asking again would only delay the exit.
  const ownBook =
    own && within(OWN_BOOK_MS, orderBookOf(cache, account.id)?.readOpen() ?? Promise.resolve([]));
  const [positions] = await Promise.all([readPositions(cache, account), ownBook?.catch(() => {})]);
  const { lacks, isYoung } = positions;
  // An option is left out at first if the positions lack trades of it and the page does not know how many units. A
  // broker that is behind for long does not hold the exit back: the exit then closes what is listed as open.
  const isClear = ({ tradingSymbol }: Holding) =>
    !isYoung || !lacks(tradingSymbol) || isCounted(positions, tradingSymbol);
  return {
    open: openRows(heldByTrades(cache, account, positions)).filter(isClear),
    pending: own,
    hasOrdered: hasOrderedSince(cache, account.id, since) || lacks(),
    isBehind: lacks(),
    orderedOf: (tradingSymbol, side) => {
      const orderedFrom = (from: number) =>
        quantityOrderedSince(cache, account.id, tradingSymbol, side, from);
      if (!lacks(tradingSymbol)) return orderedFrom(since);
      // `open` no longer contains what has filled, so only orders in doubt count here.
      return isCounted(positions, tradingSymbol)
        ? sideOrdersOf(cache, account.id, tradingSymbol, side).doubtfulInFlight
        : orderedFrom(since - LATE_POSITIONS_MS.busy);
    },
  };
};
