import type { QueryClient } from '@tanstack/react-query';
import {
  type PositionsStoryRow,
  perPage,
  type Side,
  type TradingSymbol,
  utcDay,
  within,
} from '../../../model';
import { stories } from '../../accounts/stories';
import { SideOrders } from '../side/sideOrders';
import type { KeptOrder, KeptSide, OpenOrder } from '../side/trackedOrder';
import { noteChange } from './ledger';

export type Position = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** Reads an account's books and builds its story from them; answers whether that has worked. */
type BookReader = () => Promise<boolean>;

/** Whether the story is known to lack a trade of an option, because the broker is behind with the positions. */
type Lacks = (tradingSymbol: TradingSymbol) => boolean;

export interface ListedOrder extends OpenOrder {
  tradingSymbol: TradingSymbol;
  side: Side;
  /** The price of a stop order, whether the market has passed it or not. */
  stopPrice?: number;
  /** 0 for a market order. */
  limitPrice?: number;
  /** Placed by the program. */
  isOwn?: boolean;
}

/** What has been traded on one side of an option and the story does not show yet, in units. */
export interface UnshownTrade extends Pick<ListedOrder, 'tradingSymbol' | 'side'> {
  unshown: number;
}

/** An account's orders at its broker. A stop order counts as open only once it has been triggered. */
export interface OrderBook {
  /** The orders that may still fill, by a new reading; nothing when the broker does not answer. */
  readOpen(): Promise<ListedOrder[] | undefined>;
  /** The orders that may still fill, as far as the page knows. */
  open(): ListedOrder[];
  /** Orders that may still fill, and stop orders not triggered yet; nothing until the day's orders have been read. */
  waiting(): ListedOrder[] | undefined;
  /** All orders of the day, also those that are over. */
  ofToday(): ListedOrder[];
  /** What an order has left to be filled, also one that is over; nothing for one that the page does not know. */
  unfilledOf(id: string): number | undefined;
  /** Whether the account sells again when the exit of a price rule has filled. */
  sellsAgain(): boolean;
  /** Asks the broker to cancel an order; the book tells whether he has. */
  withdraw(id: string): Promise<void>;
}

/** What exits should have closed at an account, and have not. */
export interface MissedExit {
  side: Side;
  tradingSymbol: TradingSymbol;
  units: number;
  /** What the account held when its exit was missed. */
  netQuantity: number;
  /** Units that the positions show as traded once that is closed. Absent on another day, when they count anew. */
  shownAtGoal?: number;
}

/** The orders of an account, as the next page takes them up. */
export type KeptSides = [side: Side, tradingSymbol: TradingSymbol, kept: KeptSide][];

/** An order that the last page has not seen to its end. */
export interface OrderLeft extends KeptOrder {
  accountId: number;
  side: Side;
  tradingSymbol: TradingSymbol;
}

export interface AccountOrders {
  /** By the option that the account trades. */
  sides: Record<Side, Map<string, SideOrders>>;
  /** The day of these orders: the story's totals begin anew each day. */
  day: string;
  /** The positions by which these orders were last settled. */
  settledBy?: readonly PositionsStoryRow[];
  /** What exits have failed to close on another day, until the positions tell whether it is still open. */
  missed: MissedExit[];
  reader?: BookReader;
  lacks?: Lacks;
  /** The options that its broker's last answer lacks, though nobody is known to have closed them. */
  unlisted: ReadonlySet<TradingSymbol>;
  /** Why the account's last failed order has failed, by side and option; empty where nobody has said why. */
  refusals: Map<string, string>;
  book?: OrderBook;
  /** Finds the orders of an earlier page that are still open. The first story tells which of them are exits. */
  ordersLeft?: () => readonly ListedOrder[];
  /** The earlier page has told of its own orders, so whatever else is open is the trader's. */
  isTakenUp?: boolean;
  /** What the earlier page has traded last. The first story may be too old to show it. */
  tradesLeft?: () => readonly UnshownTrade[];
  openOrders: () => ListedOrder[];
  readPositions: () => Promise<boolean>;
  readBoth: () => BothBooks;
}

/** The positions are read after the open orders, so they contain what fills between the two readings. */
interface BothBooks {
  openOrders: Promise<ListedOrder[] | undefined>;
  arePositionsRead: Promise<boolean>;
}

/** An exit of everything asks once for each position. Those who ask within this time share one reading. */
const SHARED_READING_MS = 1000;

const shared = <Reading>(read: () => Reading): (() => Reading) => {
  let last: { begunAt: number; reading: Reading } | undefined;
  return () => {
    // The page's own clock may stand still while the machine sleeps.
    const begunAt = Date.now();
    if (!last || Math.abs(begunAt - last.begunAt) > SHARED_READING_MS) last = { begunAt, reading: read() };
    return last.reading;
  };
};

const newAccount = (): AccountOrders => {
  const orders: AccountOrders = {
    sides: { BUY: new Map(), SELL: new Map() },
    day: utcDay(),
    missed: [],
    unlisted: new Set(),
    refusals: new Map(),
    openOrders: shared(() => orders.book?.open() ?? []),
    readPositions: shared(async () => orders.reader?.() ?? false),
    readBoth: shared(() => {
      const answer = (async () => orders.book?.readOpen())();
      const arePositionsRead = answer.then(async () => orders.reader?.() ?? false);
      // Reading the positions also reads the order book again, where that has failed for once.
      const nextAnswer = async () => ((await arePositionsRead) ? orders.book?.open() : undefined);
      return { openOrders: answer.then((open) => open ?? nextAnswer()), arePositionsRead };
    }),
  };
  return orders;
};

export const accountsOn = perPage(() => new Map<number, AccountOrders>());

export const ordersOf = (cache: QueryClient, accountId: number): AccountOrders => {
  const accounts = accountsOn(cache);
  const orders = accounts.get(accountId) ?? newAccount();
  accounts.set(accountId, orders);
  return orders;
};

export const allSidesOf = (cache: QueryClient, accountId: number): SideOrders[] =>
  Object.values(ordersOf(cache, accountId).sides).flatMap((options) => [...options.values()]);

export const knownSide = (cache: QueryClient, accountId: number, tradingSymbol: string, side: Side) =>
  accountsOn(cache).get(accountId)?.sides[side].get(tradingSymbol);

/** What positions show to be traded today on one side of an option, in units. */
export const tradedOn = (
  held: readonly PositionsStoryRow[],
  tradingSymbol: TradingSymbol,
  side: Side,
): number => {
  const row = held.find((position) => position.tradingSymbol === tradingSymbol);
  return row?.[side === 'BUY' ? 'closedBuyQuantity' : 'closedSellQuantity'] ?? 0;
};

export const sideOrdersOf = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  side: Side,
): SideOrders => {
  const known = knownSide(cache, accountId, tradingSymbol, side);
  if (known) return known;
  const orders = ordersOf(cache, accountId);
  let both: BothBooks | undefined;
  const placed = new SideOrders({
    shown: () => {
      const rows = stories.read(cache, accountId)?.data;
      return rows && tradedOn(rows, tradingSymbol, side);
    },
    read: async () => (await (both ?? orders.readBoth()).arePositionsRead) && !orders.lacks?.(tradingSymbol),
    readOpenOrders: async () => {
      both = orders.readBoth();
      const open = await both.openOrders;
      return open?.filter((order) => order.tradingSymbol === tradingSymbol && order.side === side);
    },
    stateOf: (id) => {
      const unfilled = orders.book?.unfilledOf(id);
      const isOpen = () => orders.book?.open().some((order) => order.id === id) === true;
      return unfilled === undefined ? undefined : { unfilled, isOpen: isOpen() };
    },
    lacks: (id) => orders.book !== undefined && orders.book.unfilledOf(id) === undefined,
    changed: () => noteChange(cache),
  });
  orders.sides[side].set(tradingSymbol, placed);
  return placed;
};

/** A dead connection is noticed after a minute, and no exit may wait for a reading so long. */
const READING_PATIENCE_MS = 10_000;

/** Says how an account's books are read again. Answers what takes that back. */
export const registerBookReader = (
  cache: QueryClient,
  accountId: number,
  reader: BookReader,
  lacks?: Lacks,
): (() => void) => {
  const orders = ordersOf(cache, accountId);
  const read = () => within(READING_PATIENCE_MS, reader()).catch(() => false);
  Object.assign(orders, { reader: read, lacks });
  return () => {
    if (orders.reader === read) orders.reader = undefined;
  };
};

/** To be called with every answer that tells of an account's positions. */
export const noteUnlisted = (
  cache: QueryClient,
  accountId: number,
  unlisted: AccountOrders['unlisted'],
): void => {
  ordersOf(cache, accountId).unlisted = unlisted;
};

/** Treats an option as listed until the broker's next answer. */
export const believeListed = (cache: QueryClient, accountId: number, tradingSymbol: TradingSymbol): void => {
  const { unlisted } = ordersOf(cache, accountId);
  noteUnlisted(cache, accountId, new Set([...unlisted].filter((option) => option !== tradingSymbol)));
};

export const isUnlisted = (cache: QueryClient, accountId: number, tradingSymbol: TradingSymbol): boolean =>
  accountsOn(cache).get(accountId)?.unlisted.has(tradingSymbol) === true;

type SideOfOption = Pick<ListedOrder, 'side' | 'tradingSymbol'>;

export const noteRefusal = (
  cache: QueryClient,
  accountId: number,
  { side, tradingSymbol }: SideOfOption,
  reason: string,
): void => void ordersOf(cache, accountId).refusals.set(`${side} ${tradingSymbol}`, reason);

/** Forgets why the broker has refused the last order. To be called before an order by which he is judged anew. */
export const forgetRefusal = (
  cache: QueryClient,
  accountId: number,
  { side, tradingSymbol }: SideOfOption,
): void => void ordersOf(cache, accountId).refusals.delete(`${side} ${tradingSymbol}`);

/** Why an account's last failed order has failed, in the broker's words, if any; nothing where none has failed. */
export const refusalOf = (
  cache: QueryClient,
  accountId: number,
  { side, tradingSymbol }: SideOfOption,
): string | undefined => ordersOf(cache, accountId).refusals.get(`${side} ${tradingSymbol}`);

/** Lends an account's order book for as long as its orders are streamed. Answers what takes it back. */
export const registerOrderBook = (cache: QueryClient, accountId: number, book: OrderBook): (() => void) => {
  const orders = ordersOf(cache, accountId);
  const readOpen = () => within(READING_PATIENCE_MS, book.readOpen()).catch(() => undefined);
  const lent = { ...book, readOpen };
  orders.book = lent;
  return () => {
    if (orders.book === lent) orders.book = undefined;
  };
};

export const orderBookOf = (cache: QueryClient, accountId: number): OrderBook | undefined =>
  ordersOf(cache, accountId).book;

/** The orders that may still fill, as far as the page knows. */
export const openOrdersOf = (cache: QueryClient, accountId: number): ListedOrder[] =>
  ordersOf(cache, accountId).openOrders();

/** The orders that may still fill, by a reading; nothing when the broker does not answer. */
export const readOpenOrders = (cache: QueryClient, accountId: number): Promise<ListedOrder[] | undefined> =>
  ordersOf(cache, accountId).readBoth().openOrders;

/**
 * Reads an account's books. Answers whether its story comes from that reading and, where an option is named, shows all
 * trades of it.
 */
export const readAccountBooks = async (
  cache: QueryClient,
  accountId: number,
  tradingSymbol?: TradingSymbol,
): Promise<boolean> => {
  const orders = ordersOf(cache, accountId);
  return (await orders.readPositions()) && !(tradingSymbol && orders.lacks?.(tradingSymbol));
};

/** Does the same as `readAccountBooks`, but never shares a reading that has begun earlier. */
export const readPositionsAnew = async (
  cache: QueryClient,
  accountId: number,
  tradingSymbol?: TradingSymbol,
): Promise<boolean> => {
  const orders = ordersOf(cache, accountId);
  const isRead = (await orders.reader?.()) ?? false;
  return isRead && !(tradingSymbol && orders.lacks?.(tradingSymbol));
};

/** Counts a trade of somebody else or of an earlier page as on its way, until the account's story shows it. */
export const countOutsideTrade = (
  cache: QueryClient,
  accountId: number,
  { tradingSymbol, side, unshown }: UnshownTrade,
): void => {
  if (unshown > 0) sideOrdersOf(cache, accountId, tradingSymbol, side).addOutside(unshown);
};

/** On which side an order closes the position, or a part of it. */
export const closingSide = ({ netQuantity }: Pick<Position, 'netQuantity'>): Side =>
  netQuantity < 0 ? 'BUY' : 'SELL';
