import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { netQuantityIn, type Side, type TradingSymbol, utcDay } from '../../../model';
import { stories } from '../../accounts/stories';
import type { OrderTicket } from '../../records';
import { beingClosedText, openingSide } from '../../ticket';
import type { ExitOutcome, SideOrders } from '../side/sideOrders';
import {
  accountsOn,
  allSidesOf,
  closingSide,
  knownSide,
  type ListedOrder,
  openOrdersOf,
  orderBookOf,
  ordersOf,
  type Position,
  sideOrdersOf,
} from './accountOrders';
import { countExitsLeft } from './exitsLeft';
import { goOnMissing, missedExits } from './missedExits';
import { tellOfStory } from './orderNews';

/**
 * What an exit has closed on an account, what of it rests at the broker and what is on its way, in units. Its orders
 * are known by their `exitId`, which an order that replaces a rejected one has as well.
 */
export const outcomeOfExit = (cache: QueryClient, accountId: number, exitId: string): ExitOutcome => {
  const outcomes = allSidesOf(cache, accountId).map((exits) => exits.outcomeOf(exitId));
  const total = (part: keyof ExitOutcome) => outcomes.reduce((units, outcome) => units + outcome[part], 0);
  return { closed: total('closed'), resting: total('resting'), leaving: total('leaving') };
};

/** Begins a new day on a page left open overnight. Yesterday's orders are over, though nobody may have told. */
const beginDay = (cache: QueryClient, accountId: number): void => {
  const orders = ordersOf(cache, accountId);
  if (orders.day === utcDay()) return;
  orders.day = utcDay();
  orders.missed = missedExits(orders).map((exit) => ({ ...exit, shownAtGoal: undefined }));
  for (const exits of allSidesOf(cache, accountId)) exits.forgetResting(exits.restingIds);
  for (const side of Object.values(orders.sides)) side.clear();
};

/** Tells an account's orders that its story is a new one. */
export const settleOrders = (cache: QueryClient, accountId: number): void => {
  beginDay(cache, accountId);
  goOnMissing(cache, accountId);
  ordersOf(cache, accountId).settledBy = stories.read(cache, accountId)?.data;
  countExitsLeft(cache, accountId);
  for (const orders of allSidesOf(cache, accountId)) orders.settle();
  tellOfStory(cache);
};

/**
 * To be called for an exit of everything. Entries that have not left yet never leave, and no sale follows the exit of a
 * price rule. What is ordered afterwards is left alone. Answers the options whose entries are called off.
 */
export const callOffEntries = (
  cache: QueryClient,
  accountId: number,
  isMeant: (tradingSymbol: TradingSymbol) => boolean,
  /** Whether the orders there only close a position, which no exit will close. */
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

/** To be called for the exit of a rule. Entries of the rule that have not left yet never leave, at any account. */
export const callOffEntriesOf = (cache: QueryClient, rule: string): UnsentEntry[] =>
  [...accountsOn(cache)].flatMap(([accountId, { sides }]) =>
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

/** The entries that an account has not sent yet. An exit of everything calls them off. */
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

/** Nobody may have told of an exit's end while the line was lost. An exit that the book does not list may be open. */
const takeOffCancelled = (cache: QueryClient, accountId: number, exits: SideOrders): void => {
  const notIn = (open: readonly ListedOrder[]) => (id: string) => !open.some((order) => order.id === id);
  // A stop order is not open before its price has been passed.
  const isStop = (id: string) => exits.restingStops.ids.includes(id);
  const ended = exits.restingIds.filter(notIn(openOrdersOf(cache, accountId))).filter((id) => !isStop(id));
  const book = orderBookOf(cache, accountId);
  if (!book || ended.length === 0) return;
  // `openOrdersOf` shares its list among several callers, so it may be older than the order.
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
 * Units that an exit must leave alone on its own side. A copy follows the primary, which has closed and then opened
 * anew: it leaves the entries that were ordered since it was decided. A roll may open one leg of a spread where it
 * closes the other.
 */
export const openedBeside = (
  { queryClient, orderSide, isThirdPartyOrder, isPartOfRoll }: OrderTicket,
  accountId: number,
  tradingSymbol: string,
  since: number,
): number => {
  const orders = sideOrdersOf(queryClient, accountId, tradingSymbol, orderSide);
  if (isThirdPartyOrder) return orders.day.enteredSince(since);
  return isPartOfRoll ? orders.entriesInFlight : 0;
};

/** Units that have been ordered since an exit was decided. The exit leaves them alone. */
export interface Newer {
  /** Below 0 where the orders open the other side. */
  newer: number;
  /** Units of entries that have not left yet, so that none of them is held. */
  unsent: number;
}

/**
 * What an exit that has waited must leave alone: positions that have been ordered since it was decided. Copies follow
 * the primary step by step, so newer copies may have closed a part of those positions.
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

/** Whether exits on their way are closing all of a position: until then its stop loss has something to close. */
export const isAllLeaving = (cache: QueryClient, accountId: number, position: Position): boolean =>
  quantityOnItsWay(cache, accountId, position.tradingSymbol, closingSide(position)) >=
  Math.abs(position.netQuantity);

/** Whether a position is larger on the page than it will be in a moment. */
export const isLeaving = (cache: QueryClient, accountId: number, position: Position): boolean =>
  position.netQuantity !== 0 &&
  quantityOnItsWay(cache, accountId, position.tradingSymbol, closingSide(position)) > 0;

/** Whether an action of the user has to wait, because exits are closing the position. Then a notice says so. */
export const refuseIfLeaving = (cache: QueryClient, accountId: number, position: Position): boolean => {
  if (!isLeaving(cache, accountId, position)) return false;
  enqueueSnackbar(beingClosedText(position.tradingSymbol), { variant: 'info' });
  return true;
};

/** Whether orders are opening anything at the account: its positions may lack what they have filled. */
export const isOpeningAny = (cache: QueryClient, accountId: number): boolean =>
  allSidesOf(cache, accountId).some(({ entriesInFlight }) => entriesInFlight > 0);

/**
 * Every option that an account will hold when its orders have filled. Either all orders count, or only the entries, as
 * for an exit of everything.
 */
export const positionsToCome = (cache: QueryClient, accountId: number, orders: 'all' | 'entries') => {
  const { BUY, SELL } = ordersOf(cache, accountId).sides;
  const held = stories.read(cache, accountId)?.data ?? [];
  const symbols = [...held.map((row) => row.tradingSymbol), ...BUY.keys(), ...SELL.keys()];
  const unitsOf = (placed?: SideOrders) =>
    (orders === 'all' ? placed?.inFlight() : placed?.entriesInFlight) ?? 0;
  return [...new Set(symbols)].flatMap((tradingSymbol): Position[] => {
    const toCome = unitsOf(BUY.get(tradingSymbol)) - unitsOf(SELL.get(tradingSymbol));
    const netQuantity = netQuantityIn(held, tradingSymbol) + toCome;
    return netQuantity === 0 ? [] : [{ tradingSymbol, netQuantity }];
  });
};
