import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { isMarketOpen } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  now,
  PAPER_ACCOUNT_ID,
  pause,
  perPage,
  primaryBrokerKey,
  readSymbol,
  setting,
  takesPart,
  userSettingsKey,
  utcDay,
} from '../../model';
import { multiplierOf } from '../accounts/copyTerms';
import { paperAccount } from '../placement/decide/decideOrders';
import { isAnyPaperOrderTried, isPaperBookShown } from '../placement/send/paperOrder';
import { isStopped } from '../placement/send/stopFlag';
import { logDebt } from '../placement/tell/exitLog';
import { createOptionNotice } from '../placement/tell/optionNotice';
import { readPositionsAnew, sideOrdersOf } from '../placement/underway/accountOrders';
import { type ExitedOption, figuresOf } from '../placement/underway/exitedOption';
import { noteChange, noteExit } from '../placement/underway/ledger';
import { listenForStories } from '../placement/underway/orderNews';
import { outcomeOfExit, quantityOnItsWay, quantityResting } from '../placement/underway/ordersOnTheirWay';
import {
  countAnew,
  type Debt,
  debtsOf,
  forgive,
  type IsMeant,
  isAlone,
  isCovered,
  isKnown,
  isPaid,
  isPaidByLater,
  isRepeatedNow,
  type Left,
  leftToPay,
  type OwedExit,
  owedOf,
  payFirst,
  quantityOwed,
  sumOfDebts,
  unitsOwed,
} from '../placement/underway/owedExits';
import { type ExitOutcome, UNANSWERED_READ_AFTER } from '../placement/underway/sideOrders';
import { leaveOpen, nameLeftOpen } from '../placement/watch/watchExit';
import { isPrimaryClosing, isPrimaryWaiting, unitsBeyondPrimary } from './besidePrimary';
import { decisionsMade } from './decisions';
import { exitMultiplePositions } from './exitMultiplePositions';
import { nextPause } from './nextPause';

const LOOK_AGAIN_MS = 500;

/** What somebody knows of the level or the rule that exits. */
export interface ExitWishes {
  /** Whether the trader still wants it. Nobody asks once the primary has paid. */
  isWanted: () => boolean;
  /** Of a target: whether it is still reached. Once some of it is closed, nobody asks. */
  isReached?: () => boolean;
}

/** How a debt ends: where it is not paid the trader keeps the position, or it is named for as long as it is open. */
export type End = 'paid' | 'kept' | 'left';

type Trouble = 'unknown' | 'resting' | 'following' | 'failed';

/** A debt on its way to its end. */
interface Claim {
  exit: OwedExit;
  debt: Debt;
  wishes?: ExitWishes;
  ended: (end: End) => void;
  /** On the page's clock. */
  begunAt: number;
  /** Of whose positions its figures are. */
  day: string;
  /** What was left to pay by the last of them. */
  left: Left;
  /** It is being sent, or its account read. */
  isBusy?: boolean;
  triedAt?: number;
  /** The units that it was sent for then. */
  tried?: number;
  wait: number;
  /** Of an exit that nobody wants any more: whether what had been sent by then may still close. */
  mayFill?: () => boolean;
  trouble?: Trouble;
  say?: ReturnType<typeof createOptionNotice>;
}

const claimsOn = perPage(() => ({ open: new Set<Claim>(), isLooking: false }));

export const isFamilyAlone = (cache: QueryClient): boolean =>
  setting(cache.getQueryData(userSettingsKey), 'disable_primary');

/** Whether a debt decides how its level ends: where the primary takes no orders, those of the family do. */
export const isLeading = (cache: QueryClient, { isPrimary }: Debt): boolean =>
  isPrimary || isFamilyAlone(cache);

/** An account that is switched off, or is the primary no more, owes nothing. */
const isBound = (cache: QueryClient, { isPrimary, ofPrimary }: Debt, account: BrokerAccount): boolean => {
  const isPrimaryNow = cache.getQueryData(primaryBrokerKey)?.id === account.id;
  const isFollowing = takesPart(account) && multiplierOf(account, readSymbol(ofPrimary).underlying) > 0;
  return isPrimary ? isPrimaryNow : !isPrimaryNow && isFollowing;
};

const textOf = ({ name, level }: OwedExit, { reason }: Debt, trouble: Trouble) => {
  const why = reason ? ` (${reason})` : '';
  const exitOf = (list: string) => {
    if (name === undefined) return `the exit of ${list}`;
    return `${name} is passed, but ${name.endsWith(list) ? 'its exit' : `the exit of ${list}`}`;
  };
  // What has a name but no place ends with its page.
  const advice = name === undefined || level ? ', or press (Ctrl + R)' : '';
  const texts: Record<Trouble, (list: string) => string> = {
    unknown: (list) => `it is not known yet whether ${list} is closed. Check the order book`,
    resting: (list) => `${exitOf(list)} waits at the broker for its price. Change it in the order book`,
    following: (list) => `${exitOf(list)} waits for that of the primary account`,
    failed: (list) =>
      `${exitOf(list)} has failed${why}. It is tried again while the market is open. Check the order book${advice}`,
  };
  return texts[trouble];
};

/** On paper the primary trades under a name of its own. */
const namedAs = (account: BrokerAccount): BrokerAccount =>
  account.id === PAPER_ACCOUNT_ID ? paperAccount : account;

const tell = (claim: Claim, account: BrokerAccount, trouble: Trouble | undefined): void => {
  const { exit, debt } = claim;
  claim.trouble = trouble;
  claim.say ??= createOptionNotice(accountLabel(namedAs(account)), debt.tradingSymbol);
  claim.say(trouble && textOf(exit, debt, trouble));
};

/** What can be sent now, beside what waits at the broker. Stop orders give way to an exit. */
const unitsDue = (cache: QueryClient, { accountId, tradingSymbol, side }: Debt, owed: number): number => {
  const stops = sideOrdersOf(cache, accountId, tradingSymbol, side).restingStops.units;
  return Math.max(0, owed - (quantityResting(cache, accountId, tradingSymbol, side) - stops));
};

/** What has begun to close is closed, whatever the price does: at the primary or, where that takes no orders, at any account. */
const hasBegun = (cache: QueryClient, exit: OwedExit): boolean => {
  exit.hasBegun ||= [...exit.debts].some(
    (debt) => isLeading(cache, debt) && outcomeOfExit(cache, debt.accountId, exit.exitId).closed > 0,
  );
  return exit.hasBegun;
};

/** Whether all that an account owes waits at its broker. */
const isResting = (cache: QueryClient, debt: Debt): boolean => {
  const owed = unitsOwed(cache, debt);
  const isOnItsWay = quantityOnItsWay(cache, debt.accountId, debt.tradingSymbol, debt.side) > 0;
  return owed > 0 && !isOnItsWay && unitsDue(cache, debt, owed) === 0;
};

/** What the exit's own orders have done for a debt. It may close other options of the account as well. */
const outcomeFor = (cache: QueryClient, { exitId }: OwedExit, debt: Debt): ExitOutcome => {
  const { accountId, tradingSymbol, side, closedBefore = 0 } = debt;
  const outcome = sideOrdersOf(cache, accountId, tradingSymbol, side).outcomeOf(exitId);
  return { ...outcome, closed: outcome.closed + closedBefore };
};

/**
 * Whether an exit's own orders have closed all that they were to close: what is still owed is another exit's. Of one by hand
 * only those count that have been sent again.
 */
const hasClosedItsPart = (cache: QueryClient, exit: OwedExit, debt: Debt): boolean => {
  if (!debt.own || isAlone(cache, debt)) return false;
  const { closed, resting, leaving } = outcomeFor(cache, exit, debt);
  return closed >= debt.own && resting + leaving === 0;
};

/** What an exit sends again: no more than its own part where an earlier one is not repeated, or waits. */
const unitsToSend = (cache: QueryClient, exit: OwedExit, debt: Debt, due: number): number => {
  const { accountId, tradingSymbol, goal, own } = debt;
  const isLeftAlone: IsMeant = (earlier, other) => earlier.goal < goal && !isRepeatedNow(earlier, other);
  if (!own || debtsOf(cache, accountId, tradingSymbol, isLeftAlone).length === 0) return due;
  const { closed, resting, leaving } = outcomeFor(cache, exit, debt);
  return Math.max(0, Math.min(due, own - closed - resting - leaving));
};

/** Whether the orders of a later exit are on their way: what these have filled may pass for the payment of this one. */
const isLaterLeaving = (cache: QueryClient, { accountId, tradingSymbol, goal }: Debt): boolean => {
  const isMeant: IsMeant = (later, exit) => later.goal > goal && outcomeFor(cache, exit, later).leaving > 0;
  return debtsOf(cache, accountId, tradingSymbol, isMeant).length > 0;
};

/** Of a target: whether its price has gone back before any of it was closed. */
const isGoneBack = (cache: QueryClient, { exit, wishes }: Claim): boolean =>
  wishes?.isReached?.() === false && !hasBegun(cache, exit);

/** What the orders of later exits are still to close of their own parts: that pays nothing of this one. */
const unitsOfLater = (cache: QueryClient, { accountId, tradingSymbol, goal }: Debt): number =>
  sumOfDebts(cache, accountId, tradingSymbol, (later, exit) => {
    if (later.goal <= goal || !later.own) return 0;
    const { closed, resting, leaving } = outcomeFor(cache, exit, later);
    return Math.max(0, Math.min(later.own - closed, resting + leaving));
  });

/**
 * What later exits have closed of a debt that is paid now is no part of what their own orders are to close. Beside one that is
 * not sent for now they close no more than their own part.
 */
const repayLater = (cache: QueryClient, exit: OwedExit, debt: Debt): void => {
  if (!isRepeatedNow(debt, exit)) return;
  const { accountId, tradingSymbol, goal, own = 0 } = debt;
  const beyond = figuresOf(cache, debt).closed - goal;
  let lent = own - outcomeFor(cache, exit, debt).closed;
  for (const [later, laterExit] of owedOf(cache, accountId, tradingSymbol))
    if (later.own && later.goal > goal) {
      const byLater = Math.max(0, Math.min(lent, outcomeFor(cache, laterExit, later).closed - beyond));
      later.own += byLater;
      lent -= byLater;
    }
};

/** Whether he has taken the level away, and what the primary has sent by then may still carry it out: the family follows. */
const isInDoubt = (cache: QueryClient, { exit, debt }: Claim): boolean =>
  [...claimsOn(cache).open].some(
    (claim) => claim.exit === exit && claim.debt.ofPrimary === debt.ofPrimary && claim.mayFill !== undefined,
  );

/**
 * The debt of the primary's that an account waits for. What copies the primary's fills waits for these, and so does an
 * exit that nobody has refused: the trader may have cancelled it. What was refused waits only until the primary's broker
 * has taken its own.
 */
const awaitedBy = (
  cache: QueryClient,
  { debts }: OwedExit,
  { ofPrimary, isCopied, reason }: Debt,
): Debt | undefined =>
  [...debts].find(
    (debt) =>
      debt.isPrimary &&
      debt.ofPrimary === ofPrimary &&
      (isCopied || reason === undefined || !isResting(cache, debt)),
  );

/**
 * Whether the primary owes nothing of an exit by hand any more, though one still waits at its broker: a stop order has filled there
 * in its place, and the trader may take it back.
 */
const isPaidInItsPlace = (cache: QueryClient, { exit, debt }: Claim): boolean => {
  const isOfPrimary = ({ isPrimary, ofPrimary }: Debt) => isPrimary && ofPrimary === debt.ofPrimary;
  return !isFamilyAlone(cache) && ![...exit.debts].some(isOfPrimary) && isPrimaryWaiting(cache, debt);
};

/**
 * Whether a debt only looks paid, as later exits have closed a part of their own: it is that of a target whose price has gone
 * back, or of an exit by hand, which the trader may take back while it rests.
 */
const isOvertaken = (cache: QueryClient, claim: Claim): boolean => {
  const { exit, debt } = claim;
  const { accountId, tradingSymbol, isPrimary, goal } = debt;
  if (!isPaid(cache, debt)) return false;
  const mayRest = exit.name === undefined && (isPrimary || awaitedBy(cache, exit, debt) !== undefined);
  if (!mayRest && !isGoneBack(cache, claim)) return false;
  const byLater = sumOfDebts(cache, accountId, tradingSymbol, (later, laterExit) =>
    later.goal > goal ? Math.min(later.own ?? 0, outcomeFor(cache, laterExit, later).closed) : 0,
  );
  return byLater > 0 && unitsOwed(cache, { ...debt, goal: goal + byLater }) > 0;
};

type Verdict = { end: End } | { trouble?: Trouble; units?: number };

/** What is to be done about a debt now. An exit by hand is repeated at the family alone, unless the primary refuses it. */
const judge = (cache: QueryClient, claim: Claim, account: BrokerAccount): Verdict => {
  const { exit, debt, wishes, begunAt } = claim;
  const { accountId, tradingSymbol, side, ofPrimary, isPrimary } = debt;
  const age = performance.now() - begunAt;
  if (!isBound(cache, debt, account) || isStopped(cache, accountId)) return { end: 'left' };
  if (!isKnown(cache, exit.exitId, debt)) return { trouble: age >= nextPause() ? 'unknown' : undefined };
  if (hasClosedItsPart(cache, exit, debt)) {
    payFirst(cache, debt);
    return { end: 'paid' };
  }
  if (isOvertaken(cache, claim)) {
    debt.isWaiting = true;
    return {};
  }
  if (isPaid(cache, debt)) return isLaterLeaving(cache, debt) ? {} : { end: 'paid' };
  const isAsked = isPrimary || (isFamilyAlone(cache) && !exit.hasPaid);
  const isUnwanted = isAsked && wishes?.isWanted() === false;
  // What the broker has by then may have filled already, and only the positions lack it.
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  claim.mayFill = isUnwanted ? (claim.mayFill ?? exits.watchSent()) : undefined;
  const isGivenUp = isUnwanted && !claim.mayFill?.();
  if (isGivenUp || exit.kept.has(ofPrimary)) return { end: exit.name === undefined ? 'left' : 'kept' };
  debt.isInDoubt = isInDoubt(cache, claim);
  debt.isWaiting = debt.isInDoubt;
  if (debt.isWaiting) return {};
  if (debt.isUnanswered) return { trouble: age >= nextPause() ? 'unknown' : undefined };
  return judgeOpen(cache, claim, account);
};

/** What is to be done for a debt that is neither paid nor given up. */
const judgeOpen = (cache: QueryClient, claim: Claim, account: BrokerAccount): Verdict => {
  const { exit, debt, triedAt } = claim;
  const { accountId, tradingSymbol, side, isPrimary, isCopied } = debt;
  const isByHand = exit.name === undefined;
  const owed = unitsOwed(cache, debt);
  if (owed === 0) return {};
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  // Whoever watches the exit says that its answer is late.
  if (exits.doubtfulInFlight > 0) return { trouble: claim.trouble === 'failed' ? 'failed' : undefined };
  const leaving = exits.inFlight() - (isByHand ? unitsOfLater(cache, debt) : 0);
  // It is paid, and only the positions lack that.
  if (leaving >= owed) return {};
  const units = unitsDue(cache, debt, owed - leaving);
  const waiting: Verdict = { trouble: exits.isAnyWaiting ? 'resting' : undefined };
  // What rests may fill yet.
  if (isPrimary && isByHand) return units > 0 ? { end: 'left' } : waiting;
  const awaited = !isPrimary && (isCopied || isByHand) ? awaitedBy(cache, exit, debt) : undefined;
  const isAwaitedResting = awaited !== undefined && isResting(cache, awaited);
  if (awaited && !(isAwaitedResting && units === 0)) {
    debt.isWaiting = true;
    if (isAwaitedResting) return { trouble: 'following' };
    const isTold = debt.reason === undefined || quantityOwed(cache, accountId, tradingSymbol) > 0;
    return { trouble: isTold ? undefined : 'failed' };
  }
  debt.isHeldToPrimary ||= isByHand && isPaidInItsPlace(cache, claim);
  if (units === 0) {
    // Its broker has taken it after all.
    debt.reason = undefined;
    return waiting;
  }
  // Where the family trades alone, there is no exit of the primary's to wait for.
  const isTakenBack = debt.reason === undefined && exits.day.hasEndedByHand(exit, debt.since);
  if (isByHand && isFamilyAlone(cache) && isTakenBack) return { end: 'left' };
  const most = debt.isHeldToPrimary ? unitsBeyondPrimary(cache, debt, account) : units;
  if (most <= 0) {
    debt.isWaiting = isPrimaryClosing(cache, debt);
    return debt.isWaiting ? { trouble: 'following' } : { end: 'left' };
  }
  debt.isWaiting = isGoneBack(cache, claim);
  if (debt.isWaiting) return {};
  // The copy of the primary's fill may be on its way. Without a reason, a try that is young says nothing yet.
  const isOverdue = triedAt !== undefined && performance.now() >= triedAt + claim.wait;
  const hasFailed = debt.reason !== undefined || claim.trouble === 'failed' || isOverdue;
  if (isPaidByLater(cache, debt)) return {};
  return {
    trouble: hasFailed ? 'failed' : undefined,
    units: unitsToSend(cache, exit, debt, Math.min(units, most)),
  };
};

const sendAgain = async (
  cache: QueryClient,
  claim: Claim,
  account: BrokerAccount,
  units: number,
): Promise<void> => {
  const { exitId, name = 'Exit' } = claim.exit;
  const { tradingSymbol, side } = claim.debt;
  const leg = {
    tradingSymbol,
    netQuantity: units,
    action: side,
    positionBroker: account,
    isExit: true,
  };
  claim.triedAt = performance.now();
  claim.wait = nextPause(claim.wait);
  claim.tried = units;
  void exitMultiplePositions({
    legs: [leg],
    cache,
    setTimestamp: () => {},
    primaryBroker: cache.getQueryData(primaryBrokerKey) ?? account,
    logContext: { exitId, isRepeat: true, message: `${name}: exit tried again`, executedAt: now() },
  });
  await pause(0);
  await decisionsMade(cache);
};

/** Yesterday's figures are over. What is left is owed by those of a new reading. */
const beginDay = async (cache: QueryClient, claim: Claim): Promise<void> => {
  const { debt, left } = claim;
  countAnew(debt, left);
  if (!isMarketOpen() || !(await readPositionsAnew(cache, debt.accountId).catch(() => false))) return;
  claim.day = utcDay();
  debt.since = performance.now();
};

/** The account service may carry out the last page's exit late. Sent again before the book tells of that, it would close twice. */
const readAnswer = async (cache: QueryClient, claim: Claim): Promise<void> => {
  const { debt } = claim;
  if (!(await readPositionsAnew(cache, debt.accountId).catch(() => false))) return;
  debt.isUnanswered = false;
  claim.triedAt = debt.since;
};

/** He has taken the level away, but the order book still has its exit. */
const nameWaiting = (account: BrokerAccount, { tradingSymbol }: Debt): void => {
  const brokerId = accountLabel(account);
  const notice = `${brokerId} : the exit of ${tradingSymbol} still waits at the broker, and may fill. To keep the position, cancel it in the order book.`;
  enqueueSnackbar(notice, { variant: 'warning', brokerId });
};

const end = (cache: QueryClient, claim: Claim, account: BrokerAccount | undefined, how: End): void => {
  const { exit, debt } = claim;
  claim.say?.(undefined);
  claimsOn(cache).open.delete(claim);
  // The others go by it.
  hasBegun(cache, exit);
  exit.debts.delete(debt);
  if (how === 'paid') {
    exit.hasPaid ||= isLeading(cache, debt);
    repayLater(cache, exit, debt);
  } else {
    const { accountId, tradingSymbol, side } = debt;
    if (how === 'kept') {
      const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
      exits.callOffExit(exit.exitId);
      leaveOpen(cache, debt);
      if (account && debt.isPrimary && exits.outcomeOf(exit.exitId).resting > 0) nameWaiting(account, debt);
    }
    forgive(cache, debt);
    if (debt.isPrimary) exit.kept.add(debt.ofPrimary);
    if (how === 'left' && account && !isCovered(cache, debt)) nameLeftOpen(cache, namedAs(account), debt);
  }
  noteChange(cache);
  claim.ended(how);
};

/** On paper the primary trades under an id of its own, which the list may lack. */
const accountOf = (cache: QueryClient, { accountId }: Debt): BrokerAccount | undefined => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (accountId === PAPER_ACCOUNT_ID) return primary?.id === accountId ? primary : undefined;
  return cache.getQueryData(brokerAccountsKey)?.data.find(({ id }) => id === accountId);
};

const whileBusy = async (claim: Claim, deed: Promise<void>): Promise<void> => {
  claim.isBusy = true;
  await deed.finally(() => {
    claim.isBusy = false;
  });
};

const look = (cache: QueryClient, claim: Claim): void => {
  const { debt, isBusy } = claim;
  if (isBusy || (debt.accountId === PAPER_ACCOUNT_ID && !isPaperBookShown(cache, debt))) return;
  const account = accountOf(cache, debt);
  if (account && claim.day !== utcDay()) return void whileBusy(claim, beginDay(cache, claim));
  claim.left = leftToPay(cache, debt);
  const verdict: Verdict = account ? judge(cache, claim, account) : { end: 'left' };
  const state = 'end' in verdict ? verdict.end : debt.isWaiting ? 'waiting' : verdict.trouble;
  if (account) logDebt(cache, claim.exit, debt, account, state);
  if ('end' in verdict) return void end(cache, claim, account, verdict.end);
  if (!account) return;
  tell(claim, account, verdict.trouble);
  if (debt.isUnanswered && performance.now() >= claim.begunAt + UNANSWERED_READ_AFTER)
    return void whileBusy(claim, readAnswer(cache, claim));
  if (!verdict.units) return;
  const copyDelay = debt.isCopied ? setting(cache.getQueryData(userSettingsKey), 'copyDelay') : 0;
  claim.triedAt ??= performance.now() + copyDelay;
  // A broker that takes a few of its slices each time is not one that refuses everything.
  if (verdict.units < (claim.tried ?? 0)) claim.wait = nextPause();
  if (performance.now() < claim.triedAt + claim.wait || !isMarketOpen() || !account.token) return;
  // What he closes himself may be about to be sent again, and pays a part of it.
  if (debt.accountId === PAPER_ACCOUNT_ID && isAnyPaperOrderTried()) return;
  void whileBusy(claim, sendAgain(cache, claim, account, verdict.units));
};

/** With the next story, at the latest after a while. */
const nextLook = (cache: QueryClient): Promise<void> =>
  new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stopListening();
      resolve();
    };
    const timer = setTimeout(end, LOOK_AGAIN_MS);
    const stopListening = listenForStories(cache, end);
  });

/**
 * An account may have orders on their way of levels that the trader has taken away or moved. Answers how many of their units
 * have come to nothing, once that is known; nothing where there are no such orders.
 */
export const unitsThatStay = (cache: QueryClient, option: ExitedOption): Promise<number> | undefined => {
  const { accountId, tradingSymbol, side } = option;
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  const isMeant = ({ debt, wishes }: Claim) =>
    debt.accountId === accountId && debt.tradingSymbol === tradingSymbol && wishes?.isWanted() === false;
  const unwanted = [...claimsOn(cache).open].filter(isMeant).map(({ exit }) => exit.exitId);
  const total = (part: keyof ExitOutcome) =>
    unwanted.reduce((units, exitId) => units + exits.outcomeOf(exitId)[part], 0);
  const [leaving, closed] = [total('leaving'), total('closed')];
  if (leaving === 0 || exits.doubtfulInFlight === 0) return undefined;
  const find = async () => {
    while (total('leaving') > 0 && exits.doubtfulInFlight > 0) await nextLook(cache);
    return leaving - (total('closed') - closed) - total('resting') - total('leaving');
  };
  return find();
};

/**
 * The earlier exits first: what is given up of them, the later ones are not to send. But before them come those whose own
 * orders have closed their part, the latest first: that must not pass for the payment of an earlier one.
 */
const inTurn = (cache: QueryClient, claims: Iterable<Claim>): Claim[] =>
  [...claims]
    .map((claim) => {
      const { exit, debt } = claim;
      return { claim, turn: hasClosedItsPart(cache, exit, debt) ? -debt.goal : debt.goal };
    })
    .sort((one, other) => one.turn - other.turn)
    .map(({ claim }) => claim);

/** One look for all, so that one notice tells of the accounts that fail together. */
const lookAtAll = async (cache: QueryClient): Promise<void> => {
  const claims = claimsOn(cache);
  if (claims.isLooking) return;
  claims.isLooking = true;
  // Their orders count in a moment.
  for (await pause(0); claims.open.size > 0; await nextLook(cache))
    for (const claim of inTurn(cache, claims.open)) look(cache, claim);
  claims.isLooking = false;
};

/** Has an account pay what it owes: its exit is sent again, there alone, for as long as its broker refuses it. */
export const claimDebt = (
  cache: QueryClient,
  exit: OwedExit,
  debt: Debt,
  wishes?: ExitWishes,
): Promise<End> => {
  exit.debts.add(debt);
  noteExit(cache);
  return new Promise((ended) => {
    const left = leftToPay(cache, debt);
    const terms = { begunAt: performance.now(), day: utcDay(), left, wait: nextPause() };
    claimsOn(cache).open.add({ ...terms, exit, debt, wishes, ended });
    void lookAtAll(cache);
  });
};
