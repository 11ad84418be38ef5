import type { QueryClient } from '@tanstack/react-query';
import { perPage, type Side, type TradingSymbol, utcDay } from '../../model';
import { type Fill, isOpen, type ReportedOrder, wasTakenBack } from './format';

/** Whether positions lack fills that are known from the orders, in one option or in any. */
export type LacksFill = (positions: unknown, tradingSymbol?: TradingSymbol) => boolean;

/**
 * What an account's stream has dealt with. Brokers send events again, some of them the whole day's after a new
 * connection, so nothing is forgotten while the page lives, also when the account is switched off and on again.
 */
export interface StreamMemory {
  /** Orders whose fill has been answered: it was copied to the family accounts, or does not have to be. */
  filledOrders: Set<string>;
  /** Orders whose rejection or cancellation has been answered. */
  endedOrders: Set<string>;
  /** Ended orders that the program has placed again by itself, or is about to. */
  repeatedOrders: Set<string>;
  /** By order: since when it is known to stand open at its broker, on the page's clock. */
  openSince: Map<string, number>;
  /** Orders that have waited for their stop price. Not every broker still tells this once the order has filled. */
  stopOrders: Set<string>;
  /** Trades that the positions include and whose follow-up orders have gone out. */
  seenTrades: Set<string>;
  /** Trades that the user has been told were not copied. */
  namedFills: Set<string>;
  /** By order: the units filled before its end that the user has been told were not copied. */
  namedParts: Map<string, number>;
  /** By order: the quantity of fills whose copy waits for the order's last fill. */
  waitingCopies: Map<string, number>;
  /** Orders whose fills are copied without waiting for the last one. */
  releasedOrders: Set<string>;
  /** By order: the quantity of the fills that the stream has heard of. */
  heardQuantities: Map<string, number>;
  /** Filled orders that are answered as a whole, because the trade book does not tell their trades apart. */
  settledOrders: Set<string>;
  /** By stop order: how many of its units an exit has left standing. */
  leftOfStops: Map<string, number>;
  /** When the page has begun to hear of the account, on the page's clock. */
  beganAt: number;
  /** The day on which the page has begun to hear of the account. */
  beganOn: string;
  /** When the account has last traded, or may have traded without an event, on the page's clock. */
  tradedAt: number;
  /** The options that the broker has listed as open since they were opened. */
  listedOpen: Set<TradingSymbol>;
  /** By open option: since when the broker's lists lack it, though nobody is known to have closed it. */
  missingSince: Map<TradingSymbol, number>;
  /** The positions from which the account's story was built. Fills that have come since are not in the story yet. */
  positionsOfStory?: unknown;
  /**
   * Judged by the orders that the stream knows. Always true without a stream: if the page then knows of more trades
   * than `positions` show, it can only have them from a later answer.
   */
  lacksFill: LacksFill;
  /** How many units `positions` lack on one side of an option, whoever has ordered them. */
  unitsLacking: (positions: unknown, tradingSymbol: TradingSymbol, side: Side) => number;
  /** The average price of the last units that orders have filled on one side of an option; 0 where it is not known. */
  priceOfLast: (units: number, tradingSymbol: TradingSymbol, side: Side) => number;
}

const memoriesOn = perPage(() => new Map<number, StreamMemory>());

/** A page has one cache, and with it one memory of each account. */
export const memoryOf = (cache: QueryClient, accountId: number): StreamMemory => {
  const memories = memoriesOn(cache);
  const memory = memories.get(accountId) ?? {
    filledOrders: new Set(),
    endedOrders: new Set(),
    repeatedOrders: new Set(),
    openSince: new Map(),
    stopOrders: new Set(),
    seenTrades: new Set(),
    namedFills: new Set(),
    namedParts: new Map(),
    waitingCopies: new Map(),
    releasedOrders: new Set(),
    heardQuantities: new Map(),
    settledOrders: new Set(),
    leftOfStops: new Map(),
    listedOpen: new Set(),
    missingSince: new Map(),
    beganAt: performance.now(),
    beganOn: utcDay(),
    tradedAt: performance.now(),
    lacksFill: () => true,
    unitsLacking: () => 0,
    priceOfLast: () => 0,
  };
  memories.set(accountId, memory);
  return memory;
};

/**
 * Whether the event is the first to tell that the order has been filled, or has ended before that. The end is noted for
 * every order, because the account may become the primary, or its own orders may be copied from then on.
 */
export const isFirstEnd = ({ filledOrders, endedOrders }: StreamMemory, order: ReportedOrder): boolean => {
  const known = order.state === 'filled' ? filledOrders : wasTakenBack(order) ? endedOrders : undefined;
  if (!known || !order.id || known.has(order.id)) return false;
  known.add(order.id);
  return true;
};

/** Notes since when an order stands open. A stop order stands in the market only from its trigger on. */
export const noteOpen = ({ openSince, stopOrders }: StreamMemory, order: ReportedOrder): void => {
  if (!isOpen(order)) return;
  if (order.stopPrice > 0) stopOrders.add(order.id);
  else if (!openSince.has(order.id)) openSince.set(order.id, performance.now());
};

/** Whether the program has placed an ended order again by itself, or is about to. */
export const isPlacedAgain = (cache: QueryClient, accountId: number, { id }: ReportedOrder): boolean =>
  memoryOf(cache, accountId).repeatedOrders.has(id);

/** Whether the event is the first to tell of the fill. */
export const isFirstFill = ({ seenTrades, heardQuantities }: StreamMemory, { id, copy }: Fill): boolean => {
  if (!id || seenTrades.has(id)) return false;
  seenTrades.add(id);
  if (copy) heardQuantities.set(copy.orderId, (heardQuantities.get(copy.orderId) ?? 0) + copy.quantity);
  return true;
};

/** Whether the event, repeated or late, would show an order that is over as open again. */
export const isOutdated = ({ filledOrders, endedOrders }: StreamMemory, order: ReportedOrder): boolean =>
  order.state !== 'filled' &&
  !wasTakenBack(order) &&
  (filledOrders.has(order.id) || endedOrders.has(order.id));

/** Corrects an order of the order book, which may be older than the events: what has ended is not open again. */
export const asItIsNow = (
  { filledOrders, endedOrders }: StreamMemory,
  order: ReportedOrder,
): ReportedOrder => {
  if (order.unfilled > 0 && filledOrders.has(order.id)) return { ...order, state: 'filled', unfilled: 0 };
  return isOpen(order) && endedOrders.has(order.id) ? { ...order, state: 'cancelled' } : order;
};

/** Notes how many units a stop order has left, when an exit has made it smaller or a later change larger again. */
export const leaveOfStop = (cache: QueryClient, accountId: number, orderId: string, units: number): void =>
  void memoryOf(cache, accountId).leftOfStops.set(orderId, units);

/**
 * How much of a stop order's fill may be opened again at another strike. Units that an exit has taken off the stop
 * order may have filled there all the same, and stay closed.
 */
export const takeMove = ({ leftOfStops }: StreamMemory, orderId: string, quantity: number): number => {
  const left = leftOfStops.get(orderId) ?? quantity;
  if (leftOfStops.has(orderId)) leftOfStops.set(orderId, Math.max(0, left - quantity));
  return Math.min(left, quantity);
};
