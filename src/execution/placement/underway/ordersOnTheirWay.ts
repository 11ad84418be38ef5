import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  PAPER_ACCOUNT_ID,
  type PositionsStoryRow,
  perPage,
  setting,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
  within,
} from '../../../model';
import { stories } from '../../accounts/stories';
import type { OrderTicket } from '../../records';
import { beingClosedText, openingSide } from '../../ticket';
import { noteChange, openLedger } from './ledger';
import { tellOfStory } from './orderNews';
import { type ExitOutcome, SideOrders } from './sideOrders';
import type { KeptOrder, KeptSide, OpenOrder } from './trackedOrder';

export type Side = 'BUY' | 'SELL';
export type Position = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** Reads an account's books and builds its story from them; answers whether that has worked. */
type BookReader = () => Promise<boolean>;

/** Whether the story is known to lack a trade of an option, because the broker is behind with the positions. */
type Lacks = (tradingSymbol: TradingSymbol) => boolean;

export interface ListedOrder extends OpenOrder {
  tradingSymbol: TradingSymbol;
  side: Side;
  /** Placed by the program. */
  isOwn?: boolean;
}

/** What has been traded on one side of an option and the story does not show yet, in units. */
export interface UnshownTrade extends Pick<ListedOrder, 'tradingSymbol' | 'side'> {
  unshown: number;
}

/** An account's orders at its broker. A stop order counts as open only once it has been triggered. */
export interface OrderBook {
  /** Those that may still fill, by a new reading; nothing when the broker does not answer. */
  readOpen(): Promise<ListedOrder[] | undefined>;
  /** The same as the page knows them. */
  open(): ListedOrder[];
  /** With them also the stop orders that have not been triggered. */
  waiting(): ListedOrder[];
  /** All of the day, also those that are over. */
  ofToday(): ListedOrder[];
  /** What an order has left to be filled, also one that is over; nothing for one that the page does not know. */
  unfilledOf(id: string): number | undefined;
  /** Whether a price rule's sale follows its exit there. */
  sellsAgain(): boolean;
  /** Asks the broker to cancel an order; the book tells whether he has. */
  withdraw(id: string): Promise<void>;
}

interface AccountOrders {
  /** By the option that the account trades. */
  sides: Record<Side, Map<string, SideOrders>>;
  /** Whose orders these are: the story's totals begin anew each day. */
  day: string;
  reader?: BookReader;
  lacks?: Lacks;
  book?: OrderBook;
  /** Finds the orders of an earlier page that are still open. The first story tells which of them are exits. */
  ordersLeft?: () => readonly ListedOrder[];
  /** That page has told of its own: whatever else is open is the trader's. */
  isTakenUp?: boolean;
  /** What that page has traded last. The first story may be older. */
  tradesLeft?: () => readonly UnshownTrade[];
  openOrders: () => ListedOrder[];
  readPositions: () => Promise<boolean>;
  readBoth: () => BothBooks;
}

/** The positions are asked for when the open orders are known: what fills between the two is in the positions. */
interface BothBooks {
  openOrders: Promise<ListedOrder[] | undefined>;
  arePositionsRead: Promise<boolean>;
}

/** An exit of all positions asks for each of them: those that ask within this time share one reading. */
const SHARED_READING_MS = 1000;

const shared = <Reading>(read: () => Reading): (() => Reading) => {
  let last: { begunAt: number; reading: Reading } | undefined;
  return () => {
    const begunAt = performance.now();
    if (!last || begunAt - last.begunAt > SHARED_READING_MS) last = { begunAt, reading: read() };
    return last.reading;
  };
};

const pages = new WeakMap<QueryClient, Map<number, AccountOrders>>();

const newAccount = (): AccountOrders => {
  const orders: AccountOrders = {
    sides: { BUY: new Map(), SELL: new Map() },
    day: utcDay(),
    openOrders: shared(() => orders.book?.open() ?? []),
    readPositions: shared(async () => orders.reader?.() ?? false),
    readBoth: shared(() => {
      const openOrders = (async () => orders.book?.readOpen())();
      return { openOrders, arePositionsRead: openOrders.then(async () => orders.reader?.() ?? false) };
    }),
  };
  return orders;
};

const ordersOf = (cache: QueryClient, accountId: number): AccountOrders => {
  const accounts = pages.get(cache) ?? new Map<number, AccountOrders>();
  const orders = accounts.get(accountId) ?? newAccount();
  pages.set(cache, accounts.set(accountId, orders));
  return orders;
};

export const allSidesOf = (cache: QueryClient, accountId: number): SideOrders[] =>
  Object.values(ordersOf(cache, accountId).sides).flatMap((options) => [...options.values()]);

const knownSide = (cache: QueryClient, accountId: number, tradingSymbol: string, side: Side) =>
  pages.get(cache)?.get(accountId)?.sides[side].get(tradingSymbol);

/**
 * What an exit has closed on an account, what of it rests at the broker and what is on its way, in units. It is known by
 * the `exitId` of its log context, which goes with every order that takes the place of a rejected one.
 */
export const outcomeOfExit = (cache: QueryClient, accountId: number, exitId: string): ExitOutcome => {
  const outcomes = allSidesOf(cache, accountId).map((exits) => exits.outcomeOf(exitId));
  const total = (part: keyof ExitOutcome) => outcomes.reduce((units, outcome) => units + outcome[part], 0);
  return { closed: total('closed'), resting: total('resting'), leaving: total('leaving') };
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
  const total = side === 'BUY' ? 'closedBuyQuantity' : 'closedSellQuantity';
  let both: BothBooks | undefined;
  const placed = new SideOrders({
    shown: () => {
      const rows = stories.read(cache, accountId)?.data;
      return rows && (rows.find((row) => row.tradingSymbol === tradingSymbol)?.[total] ?? 0);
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

/** As the page knows them: those that may still fill. */
export const openOrdersOf = (cache: QueryClient, accountId: number): ListedOrder[] =>
  ordersOf(cache, accountId).openOrders();

/** The same by a reading; nothing when the broker does not answer. */
export const readOpenOrders = (cache: QueryClient, accountId: number): Promise<ListedOrder[] | undefined> =>
  ordersOf(cache, accountId).readBoth().openOrders;

/**
 * Answers whether the account's story is that of a new reading now and, where an option is named, has all that was traded
 * of it.
 */
export const readAccountBooks = async (
  cache: QueryClient,
  accountId: number,
  tradingSymbol?: TradingSymbol,
): Promise<boolean> => {
  const orders = ordersOf(cache, accountId);
  return (await orders.readPositions()) && !(tradingSymbol && orders.lacks?.(tradingSymbol));
};

/** The same, by a reading that begins now. */
export const readPositionsAnew = async (
  cache: QueryClient,
  accountId: number,
  tradingSymbol?: TradingSymbol,
): Promise<boolean> => {
  const orders = ordersOf(cache, accountId);
  const isRead = (await orders.reader?.()) ?? false;
  return isRead && !(tradingSymbol && orders.lacks?.(tradingSymbol));
};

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

const countExitsLeft = (cache: QueryClient, accountId: number): void => {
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

/** On a page that stays open overnight. Yesterday's orders are over, though nobody may have told of their end. */
const beginDay = (cache: QueryClient, accountId: number): void => {
  const orders = ordersOf(cache, accountId);
  if (orders.day === utcDay()) return;
  orders.day = utcDay();
  for (const exits of allSidesOf(cache, accountId)) exits.forgetResting(exits.restingIds);
  for (const side of Object.values(orders.sides)) side.clear();
};

/** Tells the account's orders that its story is a new one. */
export const settleOrders = (cache: QueryClient, accountId: number): void => {
  beginDay(cache, accountId);
  countExitsLeft(cache, accountId);
  for (const orders of allSidesOf(cache, accountId)) orders.settle();
  tellOfStory(cache);
};

/**
 * Somebody else has traded on an account, or an earlier page: until its story shows that, it is on its way as well.
 */
export const countOutsideTrade = (
  cache: QueryClient,
  accountId: number,
  { tradingSymbol, side, unshown }: UnshownTrade,
): void => {
  if (unshown <= 0) return;
  const book = orderBookOf(cache, accountId);
  sideOrdersOf(cache, accountId, tradingSymbol, side).addOutside(unshown, (id) => book?.unfilledOf(id));
};

/**
 * To be called for an exit of everything: of what has been decided by now no entry leaves any more, and no sale follows the
 * exit of a price rule. What is ordered afterwards is none of its business. Answers the options whose entries are called
 * off.
 */
export const callOffEntries = (
  cache: QueryClient,
  accountId: number,
  isMeant: (tradingSymbol: TradingSymbol) => boolean,
  /** Whether what is ordered there only closes a position, and no exit does. */
  isAlone: (tradingSymbol: TradingSymbol, side: Side) => boolean,
): TradingSymbol[] =>
  Object.entries(ordersOf(cache, accountId).sides).flatMap(([side, options]) =>
    [...options].flatMap(([tradingSymbol, orders]) => {
      if (!isMeant(tradingSymbol)) return [];
      if (!isAlone(tradingSymbol, side as Side)) return orders.callOffEntries() ? tradingSymbol : [];
      orders.day.noteExitOfAll();
      return [];
    }),
  );

interface UnsentEntry extends Pick<ListedOrder, 'tradingSymbol' | 'side'> {
  accountId: number;
  units: number;
}

/** To be called for the exit of a rule: what the rule was to open and has not left never does, at any account. */
export const callOffEntriesOf = (cache: QueryClient, rule: string): UnsentEntry[] =>
  [...(pages.get(cache) ?? [])].flatMap(([accountId, { sides }]) =>
    Object.entries(sides).flatMap(([side, options]) =>
      [...options].flatMap(([tradingSymbol, orders]) => {
        const units = orders.callOffEntriesOf(rule);
        return units > 0 ? { accountId, tradingSymbol, side: side as Side, units } : [];
      }),
    ),
  );

export interface QueuedEntry {
  tradingSymbol: TradingSymbol;
  side: Side;
  /** When it was decided, on the page's clock. */
  since: number;
}

/** What an account is to open and has not sent yet. An exit of everything calls it off. */
export const queuedEntries = (cache: QueryClient, accountId: number): QueuedEntry[] =>
  Object.entries(ordersOf(cache, accountId).sides).flatMap(([side, options]) =>
    [...options].flatMap(([tradingSymbol, { queuedSince }]) =>
      queuedSince === undefined ? [] : { tradingSymbol, side: side as Side, since: queuedSince },
    ),
  );

/** Whether an exit of everything came after an order that a stream tells of. */
export const isBeforeExitOfAll = (
  cache: QueryClient,
  accountId: number,
  order: { id: string; tradingSymbol: TradingSymbol; side: Side; quantity: number; unfilled: number },
): boolean =>
  knownSide(cache, accountId, order.tradingSymbol, order.side)?.day.isBeforeExitOfAll(order) === true;

/** The units that an account has ordered and its story does not show yet. */
export const quantityOnItsWay = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  side: Side,
): number => knownSide(cache, accountId, tradingSymbol, side)?.inFlight() ?? 0;

export const optionsOnTheirWay = (cache: QueryClient, accountId: number): TradingSymbol[] =>
  Object.values(ordersOf(cache, accountId).sides).flatMap((options) =>
    [...options].flatMap(([tradingSymbol, orders]) => (orders.inFlight() > 0 ? tradingSymbol : [])),
  );

/** The units of the program's exits that wait at the broker for their price. */
export const quantityResting = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  side: Side,
): number => {
  const exits = knownSide(cache, accountId, tradingSymbol, side);
  if (!exits || exits.resting() === 0) return 0;
  takeOffCancelled(cache, accountId, exits);
  return exits.resting();
};

/** Nobody may have told of their end while the account's line was lost. An order that is not listed may still be open. */
const takeOffCancelled = (cache: QueryClient, accountId: number, exits: SideOrders): void => {
  const notIn = (open: readonly ListedOrder[]) => (id: string) => !open.some((order) => order.id === id);
  // A stop order is not open before its price has been passed.
  const isStop = (id: string) => exits.restingStops.ids.includes(id);
  const ended = exits.restingIds.filter(notIn(openOrdersOf(cache, accountId))).filter((id) => !isStop(id));
  const book = orderBookOf(cache, accountId);
  if (!book || ended.length === 0) return;
  // The list that several share may be older than the order.
  for (const id of ended.filter(notIn(book.open()))) {
    const unfilled = book.unfilledOf(id);
    if (unfilled) exits.takeOffResting(id, unfilled);
  }
};

/** The units that have been on their way at any time since a moment of `performance.now()`, shown since or not. */
export const quantityOrderedSince = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  side: Side,
  moment: number,
): number => {
  const orders = knownSide(cache, accountId, tradingSymbol, side)?.since(moment) ?? [];
  return orders.reduce((sum, { open }) => sum + open, 0);
};

/**
 * What a copied exit must leave alone on its own side, in units: entries that have been ordered since it was decided. A
 * copy follows the primary, which has closed and opened anew.
 */
export const openedBeside = (
  { queryClient, orderSide, isThirdPartyOrder }: OrderTicket,
  accountId: number,
  tradingSymbol: string,
  since: number,
): number =>
  isThirdPartyOrder
    ? sideOrdersOf(queryClient, accountId, tradingSymbol, orderSide).day.enteredSince(since)
    : 0;

/** What has been ordered since an exit was decided, in units: that stays. */
export interface Newer {
  /** Below 0 where it opens the other side. */
  newer: number;
  /** Of what it opens: orders that have not left yet, so that none of it is held. */
  unsent: number;
}

/**
 * What an exit that has waited must leave alone: positions that have been ordered since it was decided. Copies follow the
 * primary step by step, so that of those positions newer copies close their share.
 */
export const openedSince = (
  ticket: OrderTicket,
  accountId: number,
  tradingSymbol: string,
  since: number,
): Newer => {
  const { queryClient: cache, orderSide, isThirdPartyOrder } = ticket;
  const entries = sideOrdersOf(cache, accountId, tradingSymbol, openingSide(ticket)).day;
  const [opened, unsent] = [entries.enteredSince(since), entries.unsentSince(since)];
  if (!isThirdPartyOrder) return { newer: opened, unsent };
  const closed = sideOrdersOf(cache, accountId, tradingSymbol, orderSide).day.exitedSince(since);
  const left = Math.max(0, opened - closed);
  const beside = openedBeside(ticket, accountId, tradingSymbol, since);
  return { newer: left - beside, unsent: Math.min(left, unsent) };
};

/** Whether an account has had any order on its way since a moment of `performance.now()`. */
export const hasOrderedSince = (cache: QueryClient, accountId: number, moment: number): boolean =>
  allSidesOf(cache, accountId).some((orders) => orders.since(moment).length > 0);

const closingSide = ({ netQuantity }: Position): Side => (netQuantity < 0 ? 'BUY' : 'SELL');

/** Whether exits on their way are closing all of a position: until then its stop loss has something to close. */
export const isAllLeaving = (cache: QueryClient, accountId: number, position: Position): boolean =>
  quantityOnItsWay(cache, accountId, position.tradingSymbol, closingSide(position)) >=
  Math.abs(position.netQuantity);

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

/**
 * Every option that an account will hold when its orders have filled: all of them, or only those that are no exits, as
 * an exit sees it that is meant for the whole.
 */
export const positionsToCome = (cache: QueryClient, accountId: number, orders: 'all' | 'entries') => {
  const { BUY, SELL } = ordersOf(cache, accountId).sides;
  const held = stories.read(cache, accountId)?.data ?? [];
  const symbols = [...held.map((row) => row.tradingSymbol), ...BUY.keys(), ...SELL.keys()];
  const unitsOf = (placed?: SideOrders) =>
    (orders === 'all' ? placed?.inFlight() : placed?.entriesInFlight) ?? 0;
  return [...new Set(symbols)].flatMap((tradingSymbol): Position[] => {
    const net = held.find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;
    const netQuantity = net + unitsOf(BUY.get(tradingSymbol)) - unitsOf(SELL.get(tradingSymbol));
    return netQuantity === 0 ? [] : [{ tradingSymbol, netQuantity }];
  });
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
    accounts: [...(pages.get(cache) ?? [])]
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
};

/** Of these accounts, once. */
export const ordersOfLastPage = (cache: QueryClient, accountIds: readonly number[]): OrderLeft[] => {
  const left = ordersLeftOn(cache);
  const isMeant = ({ accountId }: OrderLeft) => accountIds.includes(accountId);
  const meant = left.orders.filter(isMeant);
  left.orders = left.orders.filter((order) => !isMeant(order));
  return meant;
};
