import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { pause, type Side, within } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import { LATE_POSITIONS_MS } from '../../latePositions';
import type { OrderSlice } from '../decide/decideOrders';
import type { SideOrders } from '../side/sideOrders';
import { notifyThrottled } from '../tell/notifyThrottled';
import {
  believeListed,
  isUnlisted,
  type ListedOrder,
  type OrderBook,
  orderBookOf,
  readAccountBooks,
  readPositionsAnew,
  sideOrdersOf,
} from '../underway/accountOrders';
import { figuresOf } from '../underway/exitedOption';

const LOOK_AGAIN_MS = 500;
const WITHDRAWAL_PATIENCE_MS = 5000;
const STORY_PATIENCE_MS = 2000;
const LISTING_PATIENCE_MS = 4000;
const STOPS_PATIENCE_MS = 1000;

/**
 * Waits until other orders that close the position have ended. A rejection ends one flight, and its retry begins the
 * next. Answers whether the story shows what has become of them.
 */
export const awaitExits = async (exits: SideOrders): Promise<boolean> => {
  let isKnown = true;
  while (exits.inFlight() > 0) isKnown = await exits.ended();
  return isKnown;
};

/** Waits a moment for the first positions of an account. */
export const awaitStory = async (cache: QueryClient, accountId: number): Promise<void> => {
  await within(STORY_PATIENCE_MS, readAccountBooks(cache, accountId)).catch(() => {});
};

/** Asks again and again until the answer is yes, or for a while. */
export const insist = async (patience: number, ask: () => Promise<boolean>): Promise<boolean> => {
  const end = performance.now() + patience;
  for (let rest = patience; rest > 0; rest = end - performance.now()) {
    if (await within(rest, ask()).catch(() => false)) return true;
    await pause(LOOK_AGAIN_MS);
  }
  return false;
};

type Option = Pick<OrderSlice, 'account' | 'tradingSymbol'>;

/**
 * Waits until the broker lists a position again: if he has squared it off, an exit would open a new one. If he does not
 * answer any more, his last answer is forgotten.
 */
export const awaitListing = async (cache: QueryClient, { account, tradingSymbol }: Option): Promise<void> => {
  const end = performance.now() + LATE_POSITIONS_MS.busy;
  while (isUnlisted(cache, account.id, tradingSymbol) && performance.now() < end) {
    // All positions that wait share this reading.
    const reading = readAccountBooks(cache, account.id);
    if (!(await within(LISTING_PATIENCE_MS, reading).catch(() => false))) break;
    if (isUnlisted(cache, account.id, tradingSymbol)) await pause(LOOK_AGAIN_MS);
  }
  believeListed(cache, account.id, tradingSymbol);
};

/** Reads the positions until the broker answers with all that was traded of the option, or for a while. */
export const readPositionsAtLast = (
  cache: QueryClient,
  { account, tradingSymbol }: Option,
): Promise<boolean> =>
  insist(LATE_POSITIONS_MS.usual, () => readPositionsAnew(cache, account.id, tradingSymbol));

/**
 * Waits until some of the entries have filled or come to nothing, or until that moment of the page's clock. The order
 * book may know of a fill long before the positions do.
 */
export const awaitEntry = async (entries: SideOrders, until: number): Promise<void> => {
  const traded = entries.tradedInFlight;
  let isLess = false;
  const lessened = entries.lessened().then(() => {
    isLess = true;
  });
  while (!isLess && entries.tradedInFlight <= traded && performance.now() < until)
    await within(LOOK_AGAIN_MS, lessened).catch(() => {});
  // Two exits may wait for each other's sales: the page must get its turn in between.
  await pause(0);
};

/**
 * If the page's order book shows more exits as open than the story leaves, somebody else's trade has passed for their
 * fill. Then the broker tells what is open and what is held, before another exit leaves.
 */
export const settleMistaken = async (
  cache: QueryClient,
  { account, tradingSymbol }: OrderSlice,
  side: Side,
): Promise<void> => {
  const exits = sideOrdersOf(cache, account.id, tradingSymbol, side);
  const book = orderBookOf(cache, account.id);
  const mistakenIn = (open: readonly ListedOrder[]) =>
    exits.mistakenIn(open.filter((order) => order.tradingSymbol === tradingSymbol && order.side === side));
  if (!book || mistakenIn(book.open()) <= 0) return;
  const settle = async () => {
    const open = await book.readOpen();
    if (open && (await readPositionsAnew(cache, account.id, tradingSymbol))) exits.disown(mistakenIn(open));
  };
  await within(STORY_PATIENCE_MS, settle()).catch(() => {});
};

/**
 * Whether an order that would open more is on its way, or may wait at the broker: also where he does not answer. Orders
 * decided after `since` that have not left do not count, as they may wait for this exit themselves.
 */
const isEntryOpen = async (
  cache: QueryClient,
  { account, tradingSymbol }: OrderSlice,
  side: Side,
  since: number,
): Promise<boolean> => {
  const entries = sideOrdersOf(cache, account.id, tradingSymbol, side);
  if (entries.doubtfulInFlight > entries.day.unsentSince(since)) return true;
  const book = orderBookOf(cache, account.id);
  const open = book ? await book.readOpen() : [];
  return !open || open.some((order) => order.tradingSymbol === tradingSymbol && order.side === side);
};

/**
 * Waits for entries that are still open, also at the broker, as they may fill while their exit still waits. Answers
 * whether they have ended in time and the story shows what they have filled, for which a broker may need a while.
 */
export const awaitOpenEntry = async (
  cache: QueryClient,
  part: OrderSlice,
  side: Side,
  { since, until }: { since: number; until: number },
): Promise<boolean> => {
  while (await isEntryOpen(cache, part, side, since)) {
    if (performance.now() >= until) return false;
    await pause(LOOK_AGAIN_MS);
  }
  return readPositionsAtLast(cache, part);
};

export const nameOpenEntry = ({ account, tradingSymbol }: OrderSlice): void => {
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : an entry of ${tradingSymbol} is not filled and got no exit. Please check the order book.`;
  notifyThrottled(notice, `entry ${account.id} ${tradingSymbol}`, { variant: 'error', brokerId });
};

/** Nobody knows what has become of the exits before this one, and all together could turn the account round. */
export const nameHeldBack = ({ account, tradingSymbol }: Option): void => {
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : an earlier exit of ${tradingSymbol} may still be open, so no other was sent. Please check the order book.`;
  notifyThrottled(notice, `exit ${account.id} ${tradingSymbol}`, { variant: 'error', brokerId });
};

type Withdrawn = 'all' | 'stops';

/** The withdrawals that are running. */
const withdrawals = new WeakMap<SideOrders, { which: Withdrawn; isDone: Promise<boolean> }>();

/** Whether the broker's book shows none of these orders as open any more, at the latest after a while. */
const areOver = (book: OrderBook, ids: readonly string[]): Promise<boolean> =>
  insist(WITHDRAWAL_PATIENCE_MS, async () => {
    const open = await book.readOpen();
    return open !== undefined && !open.some(({ id }) => ids.includes(id));
  });

const withdraw = async (
  cache: QueryClient,
  option: Option,
  exits: SideOrders,
  which: Withdrawn,
): Promise<boolean> => {
  const book = orderBookOf(cache, option.account.id);
  if (book && !(await insist(WITHDRAWAL_PATIENCE_MS, () => exits.identifyResting()))) return false;
  const ids = which === 'stops' ? exits.restingStops.ids : exits.restingIds;
  // Without the account's stream nobody can tell whether these exits still rest.
  if (book) {
    // An order that the broker has just taken can be withdrawn only when his book tells of it.
    if (ids.some((id) => book.unfilledOf(id) === undefined))
      await within(WITHDRAWAL_PATIENCE_MS, book.readOpen()).catch(() => {});
    await Promise.all(ids.map((id) => book.withdraw(id)));
    // The exits may have filled in part, or in full after all.
    if (!(await areOver(book, ids)) || !(await readPositionsAtLast(cache, option))) return false;
  }
  exits.endResting(ids.map((id) => ({ id, unfilled: book?.unfilledOf(id) })));
  return true;
};

/** Withdraws exits that rest. Answers whether the broker has confirmed that none of them is open any more. */
export const withdrawResting = (
  cache: QueryClient,
  option: Option,
  exits: SideOrders,
  which: Withdrawn = 'all',
): Promise<boolean> => {
  const running = withdrawals.get(exits);
  if (running && (running.which === 'all' || which === 'stops')) return running.isDone;
  const begin = async () => {
    await running?.isDone;
    return withdraw(cache, option, exits, which);
  };
  const withdrawal = { which, isDone: begin().catch(() => false) };
  withdrawals.set(exits, withdrawal);
  void withdrawal.isDone.then(() => {
    if (withdrawals.get(exits) === withdrawal) withdrawals.delete(exits);
  });
  return withdrawal.isDone;
};

/** An order of the trader's own was withdrawn for an exit. If that leaves a part open, nobody places it again. */
const nameWithdrawn = (
  cache: QueryClient,
  { account }: Option,
  exits: SideOrders,
  ids: readonly string[],
): void => {
  const book = orderBookOf(cache, account.id);
  const mayFill = ({ id }: ListedOrder) => book?.waiting()?.some((order) => order.id === id);
  const his = book
    ?.ofToday()
    .find((order) => ids.includes(order.id) && !order.isOwn && order.unfilled > 0 && !mayFill(order));
  const left = his
    ? figuresOf(cache, { ...his, accountId: account.id, withCarried: true }).held - exits.inFlight()
    : 0;
  if (!his || left <= 0) return;
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : your own ${his.side} order of ${his.tradingSymbol} was withdrawn for an exit. ${left} stay open without it.`;
  enqueueSnackbar(notice, { variant: 'warning', brokerId });
};

/** What a stop order has filled is heard within a second, as a rule, and no exit waits longer for one. */
export const awaitStops = async (cache: QueryClient, option: Option, exits: SideOrders): Promise<void> => {
  const { ids } = exits.restingStops;
  await within(STOPS_PATIENCE_MS, withdrawResting(cache, option, exits, 'stops')).catch(() => {});
  exits.forgetResting(exits.restingStops.ids);
  nameWithdrawn(cache, option, exits, ids);
};
