import { PAPER_ACCOUNT_ID, pause, setting } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import type { OrderExecutor, OrderResult, OrderTicket } from '../../records';
import { isExitByHand, isPricedByTrader, openingSide } from '../../ticket';
import { decidePart, type ExitToWatch, type OrderDecision, type OrderSlice } from '../decide/decideOrders';
import type { Occasion } from '../decide/exitPlan';
import { netQuantity } from '../decide/orderLimits';
import { type OrderSnapshot, takeSnapshot } from '../decide/snapshot';
import type { CountedOrder } from '../side/trackedOrder';
import { logWaited } from '../tell/exitLog';
import { nameApart } from '../tell/nameApart';
import { notifyThrottled } from '../tell/notifyThrottled';
import { type ListedOrder, openOrdersOf, readAccountBooks, sideOrdersOf } from '../underway/accountOrders';
import { openedSince, quantityOrderedSince } from '../underway/ordersOnTheirWay';
import { nameHeldAlone } from '../watch/heldAlone';
import { mayHoldUnseen } from '../watch/mayHoldUnseen';
import {
  awaitEntry,
  awaitExits,
  awaitListing,
  awaitOpenEntry,
  awaitStops,
  awaitStory,
  nameHeldBack,
  nameOpenEntry,
  readPositionsAtLast,
  settleMistaken,
  withdrawResting,
} from '../watch/occasions';
import { awaitPart, watchExit } from '../watch/watchExit';
import { countOrder } from './countOrders';
import { carryOut, type Order, type Waited } from './placeOrder';
import { watchForStop } from './stopFlag';

const ENTRY_PATIENCE_MS = 10_000;
const LOOK_AGAIN_MS = 1000;
/** If so many looks in a row do not find the primary's exit, which was to rest, it has been cancelled. */
const MOST_MISSING = 10;

/** What has become of a part of an exit. */
interface Outcome extends Pick<OrderExecutor, 'isUnclear' | 'isNeedless'> {
  answer: OrderResult | null;
}

const beginToWait = ({ decidedAt = performance.now(), dueAt = Date.now() }: Partial<Order> = {}): Waited => ({
  for: ['reading'],
  since: decidedAt,
  dueAt,
});

const withOccasion = (waited: Waited, occasion: Occasion): Waited => ({
  ...waited,
  for: [...waited.for, occasion],
});

const entriesDue = ({ since }: Waited): number => since + ENTRY_PATIENCE_MS;

/** Names an account that holds the option on the other side, because the last exit does not close that. */
const nameIfApart = (
  { queryClient, orderSide }: OrderTicket,
  { account, tradingSymbol, isLast }: OrderSlice,
  exitedAt: number,
): void => {
  const net = netQuantity(takeSnapshot(queryClient), account.id, tradingSymbol);
  const isOnOtherSide = orderSide === 'BUY' ? net > 0 : net < 0;
  if (isLast && isOnOtherSide) nameApart(account, [{ tradingSymbol, netQuantity: net }], exitedAt);
};

/** Waits for the occasion of a part of an exit, and sends what the account then has to close. */
const placeLater = async (
  ticket: OrderTicket,
  part: OrderSlice,
  waited: Waited,
  counted?: CountedOrder,
): Promise<Outcome> => {
  const { queryClient: cache, orderSide } = ticket;
  const { account, tradingSymbol, after } = part;
  const exits = sideOrdersOf(cache, account.id, tradingSymbol, orderSide);
  const entries = sideOrdersOf(cache, account.id, tradingSymbol, openingSide(ticket));
  let isKnown = true;
  if (after === 'entry') {
    await awaitEntry(entries, entriesDue(waited));
    await settleMistaken(cache, part, orderSide);
  } else if (after === 'exits')
    isKnown = (await awaitExits(exits)) || (await readPositionsAtLast(cache, part));
  else if (after === 'story') {
    await awaitStory(cache, account.id);
    nameIfApart(ticket, part, waited.since);
  } else if (after === 'listing') await awaitListing(cache, part);
  else if (after === 'withdrawal') isKnown = await withdrawResting(cache, part, exits);
  else if (after === 'stops') await awaitStops(cache, part, exits);
  if (!isKnown) {
    counted?.drop();
    nameHeldBack(part);
    return { answer: null };
  }

  counted?.takeBack();
  const { quantity, outcome } = placeNow(ticket, part, waited);
  const missing = { ...part, quantity: part.quantity - quantity };
  if (after !== 'entry' || missing.quantity <= 0) return outcome;
  const patience = { since: waited.since, until: entriesDue(waited) };
  const isEntryKnown = await awaitOpenEntry(cache, missing, openingSide(ticket), patience);
  // What the story shows by now is closed in any case.
  const rest = placeNow(ticket, missing, waited);
  const outcomes = [rest.outcome, outcome];
  if (!isEntryKnown && rest.quantity < missing.quantity) {
    nameOpenEntry(missing);
    outcomes.push(Promise.resolve({ answer: null }));
  }
  return outcomeOfAll(await Promise.all(outcomes));
};

const outcomeOfAll = (outcomes: Outcome[]): Outcome => ({
  answer: outcomes.find(({ answer }) => answer)?.answer ?? null,
  isUnclear: outcomes.some(({ isUnclear }) => isUnclear),
  isNeedless: outcomes.every(({ isNeedless }) => isNeedless),
});

/** Places what a part of an exit comes to at this moment, and answers how much that is. */
const placeNow = (
  ticket: OrderTicket,
  part: OrderSlice,
  waited: Waited,
): { quantity: number; outcome: Promise<Outcome> } => {
  const market = takeSnapshot(ticket.queryClient);
  const newer = openedSince(ticket, part.account.id, part.tradingSymbol, waited.since);
  const decision = decidePart(ticket, part, market, newer);
  const isDue = ({ after: next }: OrderSlice) =>
    next === 'entry' ? performance.now() < entriesDue(waited) : !next || !waited.for.includes(next);
  const slices = decision.slices.filter(isDue);
  logWaited(ticket, part, slices, waited);
  const orders = slices.map(async (slice): Promise<Outcome> => {
    const executor = executorOf(ticket, decision, slice, market, waited);
    const answer = await executor.execute();
    const { isUnclear, isNeedless } = executor;
    return { answer, isUnclear, isNeedless };
  });
  return {
    quantity: slices.reduce((sum, slice) => sum + slice.quantity, 0),
    outcome: Promise.all(orders).then(outcomeOfAll),
  };
};

const executorOf = (
  ticket: OrderTicket,
  decision: OrderDecision,
  slice: OrderSlice,
  market: OrderSnapshot,
  waited?: Waited,
): OrderExecutor => {
  const { account, tradingSymbol, quantity, after } = slice;
  // An order that stands in for others is on its way with those, and does not count once more.
  const counted =
    after === 'exits' || after === 'reading'
      ? undefined
      : countOrder(ticket, slice, { decidedAt: waited?.since });
  const isStopped = watchForStop(ticket.queryClient, account.id);
  const order: Order = {
    ticket,
    decision,
    slice,
    market,
    counted,
    isCalledOff: ticket.isExitSecondary ? undefined : () => isStopped() || counted?.isCalledOff() === true,
    decidedAt: performance.now(),
    dueAt: waited?.dueAt ?? ticket.dueAt ?? Date.now(),
    waited,
    standIn,
    noteUnclear: () => {
      executor.isUnclear = true;
    },
    noteNeedless: () => {
      executor.isNeedless = isExitByHand(ticket);
    },
  };
  // A paper order is on its way at once; its executor only waits for it.
  const onPaper = account.id === PAPER_ACCOUNT_ID && !after ? carryOut(order) : undefined;
  const executor: OrderExecutor = {
    brokerId: account.id,
    brokerName: account.brokerName,
    label: orderLabel(account),
    tradingSymbol,
    quantity,
    isExit: ticket.isExit || ticket.isExitSecondary,
    execute: () => onPaper ?? (after ? carryOutLater(order, after) : carryOut(order)),
    drop: () => counted?.drop(),
    cutTo: (units) => {
      counted?.cutTo(units);
      order.slice = { ...slice, quantity: units };
      executor.quantity = units;
    },
    isRejected: () => counted?.isRejected() === true,
    isCalledOff: () => counted?.isCalledOff() === true,
  };
  return executor;
};

const standIn = (order: Order, quantity: number): void => {
  const { ticket, decision, slice, market, waited = beginToWait(order) } = order;
  const rest = { ...slice, quantity, after: 'exits' as const };
  if (!waited.for.includes('exits')) void executorOf(ticket, decision, rest, market, waited).execute();
};

const carryOutLater = async (order: Order, occasion: Occasion): Promise<OrderResult | null> => {
  const { ticket, slice, counted, waited = beginToWait(order) } = order;
  const exits = sideOrdersOf(ticket.queryClient, slice.account.id, slice.tradingSymbol, ticket.orderSide);
  const later = placeLater(ticket, slice, withOccasion(waited, occasion), counted);
  const { answer, isUnclear, isNeedless } = await awaitPart(exits, later);
  if (isUnclear) order.noteUnclear();
  if (isNeedless) order.noteNeedless();
  return answer;
};

/**
 * An exit has found an account whose story has none of the option. The story may be stale, so the broker is asked.
 * Answers whether the account is known to hold none of it, and never to have had any today, though it should.
 */
const exitIfHeld = async (ticket: OrderTicket, part: OrderSlice): Promise<boolean> => {
  const { queryClient: cache } = ticket;
  const { account, tradingSymbol } = part;
  const begunAt = performance.now();
  const isKnown = await readAccountBooks(cache, account.id, tradingSymbol);
  // A position that has been ordered meanwhile is none of this exit's business.
  const isNewer = quantityOrderedSince(cache, account.id, tradingSymbol, openingSide(ticket), begunAt) > 0;
  const market = takeSnapshot(cache);
  const row = market.positions(account.id).find((position) => position.tradingSymbol === tradingSymbol);
  if (isNewer || !row?.netQuantity) logWaited(ticket, part, [], { since: begunAt });
  if (isNewer) return false;
  const { wasCalledOff } = sideOrdersOf(cache, account.id, tradingSymbol, openingSide(ticket)).day;
  if (!row?.netQuantity) {
    if (!isKnown) void watchExit(ticket, { account, tradingSymbol, aim: 'flat', isInDoubt: true });
    return isKnown && !row && !wasCalledOff;
  }
  nameIfApart(ticket, part, begunAt);
  const decision = decidePart(ticket, part, market);
  const slices = decision.slices.filter(({ after }) => after !== 'reading');
  logWaited(ticket, part, slices, { since: begunAt });
  for (const slice of slices) void executorOf(ticket, decision, slice, market).execute();
  void watchExit(ticket, { account, tradingSymbol, aim: 'flat', isInDoubt: false });
  return false;
};

/**
 * Names all accounts that lack an option in one notice: notices wait their turn, and an error must not wait behind
 * many. An account whose strikes are shifted lacks another option.
 */
const nameUnheld = (parts: OrderSlice[], variant: 'warning' | 'info'): void => {
  for (const option of new Set(parts.map(({ tradingSymbol }) => tradingSymbol))) {
    const without = parts.filter(({ tradingSymbol }) => tradingSymbol === option);
    const names = without.map(({ account }) => orderLabel(account)).join(', ');
    const notice = `${names} : holds no ${option} and got no exit.`;
    const advice = variant === 'warning' ? ' Please check the positions and open orders.' : '';
    notifyThrottled(notice + advice, `unheld ${names}`, { variant });
  }
};

const askWhoHolds = async (ticket: OrderTicket, parts: OrderSlice[]): Promise<void> => {
  const { queryClient: cache, tradingSymbol: ofPrimary } = ticket;
  const begunAt = performance.now();
  const areWithout = await Promise.all(parts.map((part) => exitIfHeld(ticket, part)));
  const without = parts.filter((_, place) => areWithout[place]);
  const isMissed = ({ account, tradingSymbol }: OrderSlice) =>
    mayHoldUnseen(cache, { accountId: account.id, tradingSymbol, ofPrimary, side: openingSide(ticket) });
  const areMissed = await Promise.all(without.map(isMissed));
  // What has been ordered meanwhile would pass for what the account should have held.
  const isNewer = ({ account, tradingSymbol }: OrderSlice) =>
    quantityOrderedSince(cache, account.id, tradingSymbol, openingSide(ticket), begunAt) > 0;
  const partsOf = (wasMissed: boolean) =>
    without.filter((part, place) => areMissed[place] === wasMissed && !isNewer(part));
  nameUnheld(partsOf(true), 'warning');
  nameUnheld(partsOf(false), 'info');
};

const sideFor = ({ queryClient, orderSide }: OrderTicket, { account, tradingSymbol }: ExitToWatch) =>
  sideOrdersOf(queryClient, account.id, tradingSymbol, orderSide);

/** Settles when the primary's stream has copied its exit, if that has filled. */
const copyMade = async (ticket: OrderTicket, { primary, settings }: OrderSnapshot): Promise<void> => {
  const { queryClient: cache, tradingSymbol, orderSide } = ticket;
  if (primary) await awaitExits(sideOrdersOf(cache, primary.id, tradingSymbol, orderSide));
  await pause(setting(settings, 'copyDelay'));
};

/**
 * Closes what an account holds beyond its copy, once the primary's exit has filled. Where the primary keeps its
 * position after all, the family does, too.
 */
const followToFlat = async (ticket: OrderTicket, part: OrderSlice): Promise<void> => {
  const { queryClient: cache, tradingSymbol, orderSide } = ticket;
  const waited = beginToWait();
  const { primary } = takeSnapshot(cache);
  if (!primary) return;
  const exits = sideOrdersOf(cache, primary.id, tradingSymbol, orderSide);
  const isExit = (order: ListedOrder) => order.tradingSymbol === tradingSymbol && order.side === orderSide;
  const isOpen = () => netQuantity(takeSnapshot(cache), primary.id, tradingSymbol) !== 0;
  const mayFill = () => exits.inFlight() > 0 || openOrdersOf(cache, primary.id).some(isExit);
  // The primary's order book may show the exit late.
  for (let missing = 0; isOpen() && missing < MOST_MISSING; missing = mayFill() ? 0 : missing + 1)
    await pause(LOOK_AGAIN_MS);
  if (!isOpen()) placeNow(ticket, part, waited);
};

/** Notes an exit that reaches only the family, so that the family is not brought back in line with the primary. */
const noteMissedExit = (ticket: OrderTicket, { slices }: OrderDecision, { primary }: OrderSnapshot): void => {
  const { queryClient: cache, isExit, isSingleOrder, isThirdPartyOrder, orderSide } = ticket;
  if (!primary || !isExit || isSingleOrder || isThirdPartyOrder || isPricedByTrader(ticket)) return;
  if (slices.length === 0 || slices.some(({ account }) => account.id === primary.id)) return;
  sideOrdersOf(cache, primary.id, ticket.tradingSymbol, orderSide).goal.miss(ticket.orderQuantity);
};

/** Notes what a limit refuses of a price rule's sale: otherwise an exit would take it for what the primary keeps. */
const noteMissedSale = (
  ticket: OrderTicket,
  { slices }: OrderDecision,
  { isPaperMode }: OrderSnapshot,
): void => {
  const { queryClient: cache, isForeseen, positionBroker, tradingSymbol, orderSide, orderQuantity } = ticket;
  const accountId = isPaperMode ? PAPER_ACCOUNT_ID : positionBroker?.id;
  const missing = orderQuantity - slices.reduce((sum, { quantity }) => sum + quantity, 0);
  if (isForeseen && accountId !== undefined && missing > 0)
    sideOrdersOf(cache, accountId, tradingSymbol, orderSide).missForeseen(missing);
};

/** Starts the parts that stand in for other orders, or for a stale story, and hands back all others. */
export const executorsOf = (
  ticket: OrderTicket,
  decision: OrderDecision,
  market: OrderSnapshot,
): OrderExecutor[] => {
  const executors: OrderExecutor[] = [];
  const unheld: OrderSlice[] = [];
  for (const slice of decision.slices) {
    if (slice.after === 'reading') unheld.push(slice);
    else if (slice.after === 'primary') void followToFlat(ticket, slice);
    else if (slice.after === 'exits') void executorOf(ticket, decision, slice, market).execute();
    else executors.push(executorOf(ticket, decision, slice, market));
  }
  if (unheld.length > 0) void askWhoHolds(ticket, unheld);
  for (const exit of decision.toWatch) {
    if (exit.awaitsCopy) void awaitPart(sideFor(ticket, exit), copyMade(ticket, market));
    void watchExit(ticket, exit);
  }
  const { queryClient: cache, isExit, isSingleOrder, isThirdPartyOrder, tradingSymbol } = ticket;
  if (!isExit && !isSingleOrder && !isThirdPartyOrder) void nameHeldAlone(cache, tradingSymbol);
  noteMissedExit(ticket, decision, market);
  noteMissedSale(ticket, decision, market);
  return executors;
};
