import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { isMarketOpen } from '../../../marketdata/page';
import { type BrokerAccount, freshKey, PAPER_ACCOUNT_ID, pause, perPage, within } from '../../../model';
import type { LedgerPart } from '../../../model/storage/storedKey';
import { orderLabel } from '../../accounts/orderLabel';
import { stories } from '../../accounts/stories';
import { LATE_POSITIONS_MS } from '../../latePositions';
import type { OrderTicket } from '../../records';
import type { ExitToWatch } from '../decide/decideOrders';
import { isInsistedOn, isOwedAt, quantityOwed } from '../owed/owedExits';
import type { SideOrders } from '../side/sideOrders';
import { createLateNotice } from '../tell/lateNotice';
import { createOptionNotice } from '../tell/optionNotice';
import {
  type ListedOrder,
  openOrdersOf,
  orderBookOf,
  readAccountBooks,
  readOpenOrders,
  readPositionsAnew,
} from '../underway/accountOrders';
import {
  type ExitedOption,
  entriesOf,
  exitsOf,
  figuresOf,
  type LeftOpen,
  openedLater,
  turnedRound,
} from '../underway/exitedOption';
import { noteChange, openLedger } from '../underway/ledger';
import { awaitStory, insist, nameHeldBack, withdrawResting } from './occasions';

/** How long after the last answer the books tell what has become of an exit, and how long they may take. */
const BOOKS_DUE_MS = 4000;
const BOOKS_PATIENCE_MS = 6000;
const LOOK_AGAIN_MS = 500;
/** A reading asks the broker for his whole order book. */
const READ_AGAIN_MS = 5000;

/** What is known of the exits of an option. */
interface Closing {
  /** Parts that wait for their occasion. */
  waiting: Set<Promise<unknown>>;
  watch?: Watch;
}

interface Watch {
  isInDoubt: boolean;
  /** When the last exit was decided, on the page's clock. */
  begunAt: number;
  /**
   * For an exit that is to leave nothing: all units that had been opened by then, or were about to be. What is ordered
   * later is none of its business.
   */
  openedBefore?: number;
  /** When that exit was decided, and the units of entries that had rested at the broker until then. */
  flatSince: number;
  rested: number;
  /**
   * Units that the account may hold on the other side without an exit being to blame, less what had been ordered there
   * by then. `isTurned` adds what has been ordered there by now: later orders may stand there too.
   */
  opposite: number;
}

const closings = new WeakMap<SideOrders, Closing>();

const closingOf = (exits: SideOrders): Closing => {
  const closing = closings.get(exits) ?? { waiting: new Set() };
  closings.set(exits, closing);
  return closing;
};

/** Notes a part of an exit that is still to come: until then its account is not named. */
export const awaitPart = <Result>(exits: SideOrders, part: Promise<Result>): Promise<Result> => {
  const { waiting } = closingOf(exits);
  waiting.add(part);
  return part.finally(() => waiting.delete(part));
};

interface Option extends ExitedOption {
  cache: QueryClient;
}

const hasStory = ({ cache, accountId }: Option): boolean => stories.read(cache, accountId) !== undefined;

/** Units held, above 0 for what the exit is to close. */
const netOf = (option: Option): number => figuresOf(option.cache, option).held;

/** Units held on the other side by now, with the entries on their way there, less all entries ordered there today. */
const oppositeOf = (option: Option, exits: SideOrders): number =>
  Math.max(0, -netOf(option)) + exits.entriesInFlight - exits.enteredToday;

/** Whether exits have turned the position round. What has been opened since a turn was seen does not undo it. */
const isTurned = (
  option: Option,
  exits: SideOrders,
  { opposite }: Pick<Watch, 'opposite'>,
  openedSince = 0,
): boolean => openedSince - netOf(option) > Math.max(0, opposite + exits.enteredToday);

/** Units that an exit has left open, where it was to leave nothing. */
const unitsLeft = (option: Option, { openedBefore, flatSince, rested }: Watch): number => {
  if (openedBefore === undefined) return 0;
  const before = { since: flatSince, opened: openedBefore, entering: rested };
  return netOf(option) - openedLater(option.cache, option, before);
};

type Outcome = 'open' | 'turned';

const outcomeOf = (
  option: Option,
  exits: SideOrders,
  watch: Watch,
  openedSince: number,
): Outcome | undefined => {
  if (isTurned(option, exits, watch, openedSince)) return 'turned';
  return unitsLeft(option, watch) > 0 ? 'open' : undefined;
};

/** Whether all exits of the option have ended and had the time to show. */
const haveEnded = (exits: SideOrders, { waiting }: Closing, { begunAt }: Watch): boolean =>
  exits.inFlight() === 0 &&
  waiting.size === 0 &&
  performance.now() >= Math.max(begunAt, exits.answeredAt) + BOOKS_DUE_MS;

/** Counts the exits as resting that the broker still has open, though somebody else's trade has passed for their fill. */
const countMistaken = async ({ cache, accountId }: Option, exits: SideOrders): Promise<void> => {
  const isMistaken = (order: ListedOrder) => exits.isMistaken(order);
  if (!openOrdersOf(cache, accountId).some(isMistaken)) return;
  const open = (await readOpenOrders(cache, accountId)) ?? [];
  for (const order of open.filter(isMistaken)) exits.addResting(order);
};

/**
 * Forgets resting exits that the broker does not have open. Where no book could be read, he may never have had them, or
 * has ended them unheard, and they would hold others back.
 */
const forgetEnded = async ({ cache, accountId, tradingSymbol }: Option, exits: SideOrders): Promise<void> => {
  const book = orderBookOf(cache, accountId);
  const isListed = ({ id }: ListedOrder) => exits.restingIds.includes(id);
  if (!book || openOrdersOf(cache, accountId).some(isListed) || !(await exits.identifyResting())) return;
  const open = await book.readOpen();
  // An order that the broker has confirmed may still be open when his book lacks it.
  const isKnown = (id: string) => id === '' || book.unfilledOf(id) !== undefined;
  const ended =
    open && exits.restingIds.filter((id) => isKnown(id) && !open.some((order) => order.id === id));
  if (!ended?.length || !(await readPositionsAnew(cache, accountId, tradingSymbol))) return;
  exits.endResting(ended.map((id) => ({ id, unfilled: book.unfilledOf(id) })));
};

const heldWithEntries = (option: Option): number =>
  Math.max(0, netOf(option)) + entriesOf(option.cache, option).inFlight();

/**
 * Whether more waits at the broker to close an option than the account holds, because a part of it has been closed in
 * another way. Both figures are those of the positions: the order book may be late, and show an exit that fills in
 * parts as larger than it is.
 */
export const restsBeyondHeld = (option: Option): boolean =>
  exitsOf(option.cache, option).restingExits > heldWithEntries(option);

/**
 * Whether exits that rest would turn the account round, because it holds less than they are to close. If it still owes
 * some of the exit, whoever collects the debt sends the rest anew.
 */
const isNeedless = (option: Option, exits: SideOrders): boolean => {
  if (exits.resting() === 0) return false;
  if (heldWithEntries(option) === 0) return true;
  const { cache, accountId, tradingSymbol } = option;
  // What was found at the broker may be the trader's own order.
  const isPaid = () =>
    !isOwedAt(cache, accountId, tradingSymbol) && exits.restingIds.every((id) => exits.day.hasPlaced(id));
  return (isInsistedOn(cache, accountId, tradingSymbol) || isPaid()) && restsBeyondHeld(option);
};

const withdrawNeedless = async (option: Option, account: BrokerAccount, exits: SideOrders): Promise<void> => {
  const { cache, accountId, tradingSymbol } = option;
  if (!isNeedless(option, exits)) return;
  const ids = exits.restingIds;
  if (!(await withdrawResting(cache, { account, tradingSymbol }, exits)))
    return nameHeldBack({ account, tradingSymbol });
  // Nothing closes the rest any more, so it is named. But if the exits had filled after all, what is held was opened
  // later.
  const hasFilled = (id: string) => orderBookOf(cache, accountId)?.unfilledOf(id) === 0;
  if (netOf(option) > 0 && !isOwedAt(cache, accountId, tradingSymbol) && !ids.every(hasFilled))
    void nameLeftOpen(cache, account, option);
};

/** Whether an exit waits at the broker, also where somebody else's trade has passed for its fill. */
const isResting = async (option: Option, exits: SideOrders): Promise<boolean> => {
  if (exits.resting() === 0) await within(BOOKS_PATIENCE_MS, countMistaken(option, exits)).catch(() => {});
  return exits.resting() > 0;
};

/** Follows exits that rest for longer than they are watched: their position may be closed in another way. */
const followResting = async (
  option: Option,
  account: BrokerAccount,
  exits: SideOrders,
  closing: Closing,
): Promise<void> => {
  const { cache, accountId, tradingSymbol } = option;
  const before = { opposite: oppositeOf(option, exits) };
  let readAt = performance.now();
  while (!closing.watch && orderBookOf(cache, accountId) && (await isResting(option, exits))) {
    if (performance.now() - readAt > READ_AGAIN_MS) {
      await forgetEnded(option, exits).catch(() => {});
      readAt = performance.now();
    }
    if (isNeedless(option, exits)) {
      const reading = within(BOOKS_PATIENCE_MS, readAccountBooks(cache, accountId, tradingSymbol));
      const isRead = await reading.catch(() => false);
      if (isRead && isNeedless(option, exits)) return withdrawNeedless(option, account, exits);
    }
    await pause(LOOK_AGAIN_MS);
  }
  // The exit has filled before it could be withdrawn.
  if (closing.watch || exits.resting() > 0 || !isTurned(option, exits, before)) return;
  nameTurned(account, option, exits);
  void nameLeftOpen(cache, account, turnedRound(option));
};

/**
 * Follows an exit of the last page. If it had no answer, the broker may know nothing of it, and yet it would hold all
 * others back: the trader has to know why none leaves.
 */
export const followExitLeft = async (
  cache: QueryClient,
  account: BrokerAccount,
  { tradingSymbol, side }: Pick<Option, 'tradingSymbol' | 'side'>,
): Promise<void> => {
  const option = { cache, accountId: account.id, tradingSymbol, side, withCarried: true };
  const exits = exitsOf(cache, option);
  const notice = createLateNotice(orderLabel(account), tradingSymbol);
  while (!hasStory(option) || exits.inFlight() > 0) {
    // An order that has no answer by now never gets one on this page.
    notice.look({ unansweredExits: netOf(option) > 0 ? exits.doubtfulInFlight : 0, unsentExits: 0 });
    await pause(LOOK_AGAIN_MS);
  }
  notice.takeBack();
  await followResting(option, account, exits, closingOf(exits));
};

/**
 * Answers a function that tells how many units have been opened since this call, less what has been closed of them.
 * Only orders that were decided later count.
 */
const watchOpened = (option: Option, exits: SideOrders): (() => number) => {
  const since = performance.now();
  const entries = entriesOf(option.cache, option).day;
  const before = figuresOf(option.cache, option);
  return () => {
    const now = figuresOf(option.cache, option);
    const ordered = entries.enteredSince(since) + entries.exitedSince(since);
    const opened = Math.min(now.opened - before.opened, ordered);
    const closed = Math.min(now.closed - before.closed, exits.day.exitedSince(since));
    return Math.max(0, opened - Math.max(0, closed));
  };
};

/** Withdraws needless exits, and answers the outcome. On a sound day the story tells it, and no book is read. */
const settleOutcome = async (option: Option, account: BrokerAccount, exits: SideOrders, watch: Watch) => {
  // The readings may take seconds.
  const openedSince = isTurned(option, exits, watch) ? watchOpened(option, exits) : () => 0;
  await within(BOOKS_PATIENCE_MS, countMistaken(option, exits)).catch(() => {});
  const outcome = outcomeOf(option, exits, watch, openedSince());
  if (!outcome && !watch.isInDoubt && exits.resting() === 0) return undefined;
  const { cache, accountId, tradingSymbol } = option;
  // A shared reading may be that by which a fill has been counted twice.
  const readAnew = () => within(BOOKS_PATIENCE_MS, readPositionsAnew(cache, accountId, tradingSymbol));
  const isRead =
    outcome === 'turned'
      ? await readAnew().catch(() => false)
      : await insist(LATE_POSITIONS_MS.named, () => readAccountBooks(cache, accountId, tradingSymbol));
  if (!isRead) return outcome ?? 'open';
  await withdrawNeedless(option, account, exits);
  return outcomeOf(option, exits, watch, openedSince());
};

const nameTurned = (account: BrokerAccount, { tradingSymbol }: Option, exits: SideOrders): void => {
  exits.goal.noteReversal();
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : ${tradingSymbol} has been turned round by an exit. Please check the order book.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId, key: freshKey() });
};

const openText = (options: string): string => `${options} may still be open. Check the order book`;
const closedText = (options: string): string => `the market is closed, and ${openText(options)}`;

/** The positions that are named as open, each with its notice. The next page names them as well. */
const namedOn = perPage(() => new Map<LeftOpen, ReturnType<typeof createOptionNotice>>());

/** To be called once a position is closed, or the trader knows it is open: he orders as much anew, or guards it. */
export const stopNaming = (cache: QueryClient, isMeant: (open: LeftOpen) => boolean): void => {
  for (const [open, say] of namedOn(cache)) {
    if (!isMeant(open)) continue;
    say(undefined);
    namedOn(cache).delete(open);
    noteChange(cache);
  }
};

/** Pauses, but no longer than until the first story of a new page, which tells how much is open. */
const pauseOrStory = async (option: Option, patience: number): Promise<void> => {
  const end = performance.now() + patience;
  const hadStory = hasStory(option);
  do await pause(LOOK_AGAIN_MS);
  while (hasStory(option) === hadStory && performance.now() < end);
};

/**
 * Names what an exit has left open, until it is closed: nobody insists on the exit any more, and the position has no
 * stop loss any more either. Where the books could not be read they are asked until they tell.
 */
export const nameLeftOpen = async (
  cache: QueryClient,
  account: BrokerAccount,
  { tradingSymbol, side, withCarried, units }: Omit<ExitedOption, 'accountId'> & Partial<LeftOpen>,
): Promise<void> => {
  const { id: accountId } = account;
  const option = { cache, accountId, tradingSymbol, side, withCarried };
  stopNaming(cache, (open) => open.accountId === accountId && open.tradingSymbol === tradingSymbol);
  const named = { accountId, tradingSymbol, side, withCarried, units: units ?? netOf(option) };
  const say = createOptionNotice(orderLabel(account), tradingSymbol);
  namedOn(cache).set(named, say);
  noteChange(cache);
  const exits = exitsOf(cache, option);
  // A fill that the positions show only later does not close what has been named since.
  const heldNow = () => netOf(option) - (exits.inFlight() - exits.doubtfulInFlight);
  let held = heldNow();
  let isBeingPaid = false;
  // A trader who closes a part of it may not know of the rest.
  const toClose = Math.max(1, named.units);
  const isLess = () => netOf(option) <= 0 || (!isBeingPaid && held - heldNow() >= toClose);
  const isRead = () => readAccountBooks(cache, accountId, tradingSymbol);
  // On paper an exit passes for executed until it is answered, and the book is read after that.
  const isClosed = async () =>
    isLess() && ((held > 0 && accountId !== PAPER_ACCOUNT_ID) || ((await isRead()) && isLess()));
  do {
    say(isMarketOpen() ? openText : closedText);
    // What an earlier exit closes meanwhile is not what this one has left open.
    held = isBeingPaid ? heldNow() : Math.max(held, heldNow());
    isBeingPaid = isInsistedOn(cache, accountId, tradingSymbol);
    await pauseOrStory(option, held > 0 ? LOOK_AGAIN_MS : READ_AGAIN_MS);
  } while (!(await isClosed()) && namedOn(cache).has(named));
  stopNaming(cache, (open) => open === named);
};

/** The trader keeps what an exit was to close: nobody names it as open. */
export const leaveOpen = (cache: QueryClient, option: ExitedOption): void => {
  const { watch } = closingOf(exitsOf(cache, option));
  if (watch) watch.openedBefore = undefined;
};

/** What the last page has named as open may still be so. What is open on paper has a part of the ledger to itself. */
export const nameStillOpen = (
  cache: QueryClient,
  accounts: readonly BrokerAccount[],
  part: LedgerPart<LeftOpen[]>,
): void => {
  for (const open of openLedger(cache, part, () => [...namedOn(cache).keys()]) ?? []) {
    const account = accounts.find(({ id }) => id === open.accountId);
    if (account) void nameLeftOpen(cache, account, open);
  }
};

/** A broker may take half a minute to answer, and until then nobody else says that the position is still open. */
const createDelayWatch = (option: Option, account: BrokerAccount, exits: SideOrders) => {
  const notice = createLateNotice(orderLabel(account), option.tradingSymbol);
  const look = () => notice.look(netOf(option) > 0 ? exits : { unansweredExits: 0, unsentExits: 0 });
  return { look, end: notice.takeBack };
};

/** Names at once what an exit has turned round, as that may not last. Answers in the end whether anything is open. */
const watchExits = async (
  option: Option,
  account: BrokerAccount,
  exits: SideOrders,
  closing: Closing,
  watch: Watch,
): Promise<'open' | undefined> => {
  const delay = createDelayWatch(option, account, exits);
  for (;;) {
    delay.look();
    const { begunAt } = watch;
    const isOver = haveEnded(exits, closing, watch);
    if (!isOver && !isTurned(option, exits, watch)) {
      await pause(LOOK_AGAIN_MS);
      continue;
    }
    const outcome = await settleOutcome(option, account, exits, watch);
    if (outcome === 'turned') {
      nameTurned(account, option, exits);
      watch.opposite = oppositeOf(option, exits);
    }
    // Another exit may have come meanwhile.
    else if (isOver && begunAt === watch.begunAt) {
      delay.end();
      return outcome;
    }
  }
};

/** Notes the entries that rest at the broker. The page's order book is long, so the exit leaves first. */
const noteRested = async (option: Option, watch: Watch): Promise<void> => {
  await pause(0);
  const { cache, accountId, tradingSymbol, side } = option;
  const isEntry = (order: ListedOrder) => order.tradingSymbol === tradingSymbol && order.side !== side;
  watch.rested = entriesOf(option.cache, option).restingEntriesIn(
    openOrdersOf(cache, accountId).filter(isEntry),
  );
  watch.isInDoubt ||= watch.rested > 0;
};

/**
 * After an exit: an error notice names its account if exits turn it round or if, where it is to hold none of the option,
 * it is not flat.
 */
export const watchExit = async (
  ticket: OrderTicket,
  { account, tradingSymbol, aim, isInDoubt, toCopy = 0 }: ExitToWatch,
): Promise<void> => {
  const { queryClient: cache, orderSide: side, isSingleOrder: withCarried } = ticket;
  const option = { cache, accountId: account.id, tradingSymbol, side, withCarried };
  if (!hasStory(option)) await awaitStory(cache, account.id);
  const exits = exitsOf(cache, option);
  const closing = closingOf(exits);
  const opposite = oppositeOf(option, exits);
  const { watch = { isInDoubt, begunAt: 0, flatSince: 0, rested: 0, opposite } } = closing;
  watch.begunAt = performance.now();
  watch.isInDoubt ||= isInDoubt;
  if (aim === 'flat') {
    // Whatever a later first story shows has been there by now.
    const opened = hasStory(option) ? figuresOf(cache, option).opened : Number.POSITIVE_INFINITY;
    const coming = entriesOf(option.cache, option).inFlight() + toCopy;
    watch.openedBefore = opened + coming;
    watch.flatSince = watch.begunAt;
    void noteRested(option, watch);
    // In the end the story may still lack what is coming.
    watch.isInDoubt ||= coming > 0;
  }
  if (closing.watch) return;
  closing.watch = watch;
  const outcome = await watchExits(option, account, exits, closing, watch)
    .catch(() => 'open' as const)
    .finally(() => {
      closing.watch = undefined;
    });
  // Two orders that were to close the same position have opened a new one, which nobody guards.
  if (exits.goal.isReversed && netOf(option) < 0) void nameLeftOpen(cache, account, turnedRound(option));
  else if (outcome) {
    // Another notice tells of what is owed.
    const owed = quantityOwed(cache, account.id, tradingSymbol, () => true);
    if (!isOwedAt(cache, account.id, tradingSymbol) || owed < unitsLeft(option, watch))
      void nameLeftOpen(cache, account, option);
  }
  if (exits.resting() > 0) void followResting(option, account, exits, closing);
};
