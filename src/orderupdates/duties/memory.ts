import type { QueryClient } from '@tanstack/react-query';
import { perPage, type Side, type TradingSymbol, utcDay } from '../../model';
import { type Fill, isOpen, type ReportedOrder, wasTakenBack } from './format';

/** Whether positions lack what orders are known to have filled, of one option or of any. */
export type LacksFill = (positions: unknown, tradingSymbol?: TradingSymbol) => boolean;

/**
 * What an account's stream has dealt with. Brokers send events again, some of them the whole day's after a new
 * connection, so nothing is forgotten while the page lives, also when the account is switched off and on again.
 */
export interface StreamMemory {
  /** Orders whose fill has been answered: the family accounts have got them, or are not to get them. */
  filledOrders: Set<string>;
  /** Orders whose rejection or cancellation has been answered. */
  endedOrders: Set<string>;
  /** By order: since when it is known to stand open at its broker, on the page's clock. */
  openSince: Map<string, number>;
  /** Orders that have waited for their stop price: not every broker tells that of one that has filled. */
  stopOrders: Set<string>;
  /** Trades that the positions hold and whose follow-up orders are out. */
  seenTrades: Set<string>;
  /** Trades that the user has been told were not copied. */
  namedFills: Set<string>;
  /** By order: the same for the quantity that it has filled before its end. */
  namedParts: Map<string, number>;
  /** By order: the quantity of fills whose copy waits for the order's last fill. */
  waitingCopies: Map<string, number>;
  /** Orders whose fills wait no more. */
  releasedOrders: Set<string>;
  /** By order: the quantity of the fills that the stream has heard of. */
  heardQuantities: Map<string, number>;
  /** Filled orders that are dealt with as a whole, for the trade book does not tell their trades apart. */
  settledOrders: Set<string>;
  /** By stop order: the units that an exit has left of it. */
  leftOfStops: Map<string, number>;
  /** When the page has begun to hear of the account, on its clock. */
  beganAt: number;
  /** On which day that was. */
  beganOn: string;
  /** When the account has traded last, or may have unheard of, on the page's clock. */
  tradedAt: number;
  /** The options that the broker has listed as open since they were opened. */
  listedOpen: Set<TradingSymbol>;
  /** By open option: since when his lists lack it, though nobody is known to have closed it. */
  missingSince: Map<TradingSymbol, number>;
  /** The positions from which the account's story was built: a fill that has come since is not in it yet. */
  positionsOfStory?: unknown;
  /** By the orders that the stream knows. Without one, more can only come from a later answer. */
  lacksFill: LacksFill;
  /** The same in units, of one side of an option, whoever has ordered them. */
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
 * Whether the event is the first to tell that the order has been filled, or has ended without. It is noted for every
 * order: the account may become the primary, or its own orders be copied from then on.
 */
export const isFirstEnd = ({ filledOrders, endedOrders }: StreamMemory, order: ReportedOrder): boolean => {
  const known = order.state === 'filled' ? filledOrders : wasTakenBack(order) ? endedOrders : undefined;
  if (!known || !order.id || known.has(order.id)) return false;
  known.add(order.id);
  return true;
};

/** A stop order begins to stand in the market only with its trigger. */
export const noteOpen = ({ openSince, stopOrders }: StreamMemory, order: ReportedOrder): void => {
  if (!isOpen(order)) return;
  if (order.stopPrice > 0) stopOrders.add(order.id);
  else if (!openSince.has(order.id)) openSince.set(order.id, performance.now());
};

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

/** As the order book has it, but that may be older than the events: what has ended is not open again. */
export const asItIsNow = (
  { filledOrders, endedOrders }: StreamMemory,
  order: ReportedOrder,
): ReportedOrder => {
  if (order.unfilled > 0 && filledOrders.has(order.id)) return { ...order, state: 'filled', unfilled: 0 };
  return isOpen(order) && endedOrders.has(order.id) ? { ...order, state: 'cancelled' } : order;
};

/** An exit has made a stop order smaller, or another order larger again: from now on it has so many units left. */
export const leaveOfStop = (cache: QueryClient, accountId: number, orderId: string, units: number): void =>
  void memoryOf(cache, accountId).leftOfStops.set(orderId, units);

/**
 * How much of a fill may begin anew at another strike. What an exit has taken back of a stop order may have filled
 * unheard, and stays closed.
 */
export const takeMove = ({ leftOfStops }: StreamMemory, orderId: string, quantity: number): number => {
  const left = leftOfStops.get(orderId) ?? quantity;
  if (leftOfStops.has(orderId)) leftOfStops.set(orderId, Math.max(0, left - quantity));
  return Math.min(left, quantity);
};
