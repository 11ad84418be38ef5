import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { isBehind, isMarketOpen, untilCaughtUp } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  now,
  PAPER_ACCOUNT_ID,
  pause,
  primaryBrokerKey,
  setting,
  userSettingsKey,
  utcDay,
} from '../../model';
import { type Claim, claimsOn, type End, type ExitWishes, type Trouble } from '../debts/claims';
import { factsOf, hasBegun, hasClosedItsPart, isLeading, outcomeFor } from '../debts/debtFacts';
import { type Verdict, verdictOn } from '../debts/debtVerdict';
import { nextPause } from '../nextPause';
import { paperAccount } from '../placement/decide/decideOrders';
import {
  countAnew,
  type Debt,
  forgive,
  isCovered,
  isRepeatedNow,
  leftToPay,
  type OwedExit,
  owedOf,
  payFirst,
} from '../placement/owed/owedExits';
import { isAnyPaperOrderTried, isPaperBookShown } from '../placement/send/paperOrder';
import { UNANSWERED_READ_AFTER } from '../placement/side/handover';
import type { ExitOutcome } from '../placement/side/sideOrders';
import { logDebt } from '../placement/tell/exitLog';
import { createOptionNotice } from '../placement/tell/optionNotice';
import { ordersOf, readPositionsAnew, sideOrdersOf } from '../placement/underway/accountOrders';
import { type ExitedOption, figuresOf } from '../placement/underway/exitedOption';
import { noteChange, noteExit } from '../placement/underway/ledger';
import { listenForStories } from '../placement/underway/orderNews';
import { leaveOpen, nameLeftOpen } from '../placement/watch/watchExit';
import { decisionsMade } from './decisions';
import { exitMultiplePositions } from './exitMultiplePositions';

const LOOK_AGAIN_MS = 500;

const textOf = ({ name, level }: OwedExit, { reason }: Debt, trouble: Trouble) => {
  const why = reason ? ` (${reason})` : '';
  const exitOf = (list: string) => {
    if (name === undefined) return `the exit of ${list}`;
    return `${name} is passed, but ${name.endsWith(list) ? 'its exit' : `the exit of ${list}`}`;
  };
  // After a reload, nothing repeats an exit at the primary that has a name but no `level`.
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

/**
 * Later exits may have paid a part of this debt with their orders. Their own part is still to be closed, so it grows by
 * as much. Beside a debt that is not sent for now, they close no more than their own part.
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
    exitId,
    isRepeat: true,
    logContext: { message: `${name}: exit tried again`, executedAt: now() },
  });
  await pause(0);
  await decisionsMade(cache);
};

/** Begins a new day for a debt. Yesterday's figures count no more: what is left is owed by those of a new reading. */
const beginDay = async (cache: QueryClient, claim: Claim): Promise<void> => {
  const { debt, left } = claim;
  countAnew(debt, left);
  if (!isMarketOpen() || !(await readPositionsAnew(cache, debt.accountId).catch(() => false))) return;
  claim.day = utcDay();
  debt.since = performance.now();
};

/** The account service may be late with the last page's exit. If sent again before the book tells, it closes twice. */
const readAnswer = async (cache: QueryClient, claim: Claim): Promise<void> => {
  const { debt } = claim;
  if (!(await readPositionsAnew(cache, debt.accountId).catch(() => false))) return;
  debt.isUnanswered = false;
  claim.triedAt = debt.since;
};

/** Tells the trader that the exit of a level that he has taken away still waits in the order book. */
const nameWaiting = (account: BrokerAccount, { tradingSymbol }: Debt): void => {
  const brokerId = accountLabel(account);
  const notice = `${brokerId} : the exit of ${tradingSymbol} still waits at the broker, and may fill. To keep the position, cancel it in the order book.`;
  enqueueSnackbar(notice, { variant: 'warning', brokerId });
};

const end = (cache: QueryClient, claim: Claim, account: BrokerAccount | undefined, how: End): void => {
  const { exit, debt } = claim;
  claim.say?.(undefined);
  claimsOn(cache).open.delete(claim);
  // Noted before this debt goes, as the exit's other debts go by it.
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
    if (debt.isPrimary) {
      exit.kept.add(debt.ofPrimary);
      exit.isTakenBack = how === 'kept';
    }
    if (how === 'left' && account && !isCovered(cache, debt))
      void nameLeftOpen(cache, namedAs(account), { ...debt, units: claim.left.owed });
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

/** A broker that refuses everything is not asked again at once. */
const sendInTime = (cache: QueryClient, claim: Claim, account: BrokerAccount, units: number): void => {
  const { debt } = claim;
  const copyDelay = debt.isCopied ? setting(cache.getQueryData(userSettingsKey), 'copyDelay') : 0;
  claim.triedAt ??= performance.now() + copyDelay;
  // A broker that takes a few of its slices each time is not one that refuses everything.
  if (units < (claim.tried ?? 0)) claim.wait = nextPause();
  if (performance.now() < claim.triedAt + claim.wait || !isMarketOpen() || !account.token) return;
  // An exit by the trader himself may be about to be sent again, and would pay a part of this debt.
  if (debt.accountId === PAPER_ACCOUNT_ID && isAnyPaperOrderTried()) return;
  void whileBusy(claim, sendAgain(cache, claim, account, units));
};

/** Does all that follows from a verdict. Other exits, and the next look, go by what it changes in the debt. */
const carryOut = (cache: QueryClient, claim: Claim, account: BrokerAccount, verdict: Verdict): void => {
  const { exit, debt } = claim;
  if ('end' in verdict) {
    if (verdict.isByItself) payFirst(cache, debt);
    logDebt(cache, exit, debt, account, verdict.end);
    return void end(cache, claim, account, verdict.end);
  }
  const { waitsFor, isUnwanted, isTaken, trouble, units } = verdict;
  const exits = sideOrdersOf(cache, debt.accountId, debt.tradingSymbol, debt.side);
  debt.waitsFor = waitsFor;
  if (isTaken) debt.reason = undefined;
  claim.mayFill = isUnwanted ? (claim.mayFill ?? exits.watchSent()) : undefined;
  logDebt(cache, exit, debt, account, waitsFor ? 'waiting' : trouble);
  tell(claim, account, trouble);
  if (debt.isUnanswered && performance.now() >= claim.begunAt + UNANSWERED_READ_AFTER)
    void whileBusy(claim, readAnswer(cache, claim));
  else if (units) sendInTime(cache, claim, account, units);
};

const look = (cache: QueryClient, claim: Claim): void => {
  const { debt, isBusy } = claim;
  if (isBusy || (debt.accountId === PAPER_ACCOUNT_ID && !isPaperBookShown(cache, debt))) return;
  const account = accountOf(cache, debt);
  if (account && claim.day !== utcDay()) return void whileBusy(claim, beginDay(cache, claim));
  claim.left = leftToPay(cache, debt);
  if (account) carryOut(cache, claim, account, verdictOn(factsOf(cache, claim, account)));
  else end(cache, claim, account, 'left');
};

/** Waits for the next story, but not for long. */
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
 * Orders may still be on their way for levels that the trader has taken away or moved. Answers how many of their units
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
 * The order in which debts are looked at. First come those whose own orders have closed their part, the latest first:
 * otherwise that would pass for payment of an earlier debt. The others follow, the earliest first: what is given up of
 * them, the later ones must not send.
 */
const inTurn = (cache: QueryClient, claims: Iterable<Claim>): Claim[] =>
  [...claims]
    .map((claim) => {
      const { exit, debt } = claim;
      return { claim, turn: hasClosedItsPart(cache, exit, debt) ? -debt.goal : debt.goal };
    })
    .sort((one, other) => one.turn - other.turn)
    .map(({ claim }) => claim);

/** Looks at all debts together, so that one notice tells of the accounts that fail together. */
const lookAtAll = async (cache: QueryClient): Promise<void> => {
  const claims = claimsOn(cache);
  if (claims.isLooking) return;
  claims.isLooking = true;
  // The orders of a new exit count as in flight only in a moment.
  for (await pause(0); claims.open.size > 0; await nextLook(cache)) {
    // The trader may have closed the positions while the machine slept.
    if (isBehind()) await untilCaughtUp();
    for (const claim of inTurn(cache, claims.open)) look(cache, claim);
  }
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
    // On a page that was open overnight, the figures may be yesterday's.
    const { day } = ordersOf(cache, debt.accountId);
    const terms = { begunAt: performance.now(), day, left, wait: nextPause() };
    claimsOn(cache).open.add({ ...terms, exit, debt, wishes, ended });
    void lookAtAll(cache);
  });
};
