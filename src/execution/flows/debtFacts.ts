import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  primaryBrokerKey,
  readSymbol,
  setting,
  takesPart,
  userSettingsKey,
} from '../../model';
import { multiplierOf } from '../accounts/copyTerms';
import { nextPause } from '../nextPause';
import {
  type Debt,
  debtsOf,
  type IsMeant,
  isAlone,
  isKnown,
  isPaid,
  isPaidByLater,
  isRepeatedNow,
  type OwedExit,
  quantityOwed,
  sumOfDebts,
  unitsOwed,
} from '../placement/owed/owedExits';
import { isStopped } from '../placement/send/stopFlag';
import type { ExitOutcome, SideOrders } from '../placement/side/sideOrders';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import { quantityOnItsWay, quantityResting } from '../placement/underway/ordersOnTheirWay';
import { restsBeyondHeld } from '../placement/watch/watchExit';
import { isPrimaryClosing, isPrimaryWaiting, unitsBeyondPrimary } from './besidePrimary';
import { type Claim, claimsOn } from './claims';

export const isFamilyAlone = (cache: QueryClient): boolean =>
  setting(cache.getQueryData(userSettingsKey), 'disable_primary');

/** Whether a debt decides how its level ends: where the primary takes no orders, those of the family do. */
export const isLeading = (cache: QueryClient, { isPrimary }: Debt): boolean =>
  isPrimary || isFamilyAlone(cache);

/** What the exit's own orders have done for a debt. It may close other options of the account as well. */
export const outcomeFor = (cache: QueryClient, { exitId }: OwedExit, debt: Debt): ExitOutcome => {
  const { accountId, tradingSymbol, side, closedBefore = 0 } = debt;
  const outcome = sideOrdersOf(cache, accountId, tradingSymbol, side).outcomeOf(exitId);
  return { ...outcome, closed: outcome.closed + closedBefore };
};

/** What has begun to close is closed, whatever the price does: at the primary or, where that takes no orders, at any account. */
export const hasBegun = (cache: QueryClient, exit: OwedExit): boolean => {
  exit.hasBegun ||= [...exit.debts].some(
    (debt) => isLeading(cache, debt) && outcomeFor(cache, exit, debt).closed > 0,
  );
  return exit.hasBegun;
};

/**
 * Whether an exit's own orders have closed all that they were to close: what is still owed is another exit's. Of one by hand
 * only those count that have been sent again.
 */
export const hasClosedItsPart = (cache: QueryClient, exit: OwedExit, debt: Debt): boolean => {
  if (!debt.own || isAlone(cache, debt)) return false;
  const { closed, resting, leaving } = outcomeFor(cache, exit, debt);
  return closed >= debt.own && resting + leaving === 0;
};

/** What waits at the broker. Stop orders give way to an exit. */
const unitsResting = (cache: QueryClient, { accountId, tradingSymbol, side }: Debt): number => {
  const stops = sideOrdersOf(cache, accountId, tradingSymbol, side).restingStops.units;
  return quantityResting(cache, accountId, tradingSymbol, side) - stops;
};

/** Whether all that an account owes waits at its broker. */
const isResting = (cache: QueryClient, debt: Debt): boolean => {
  const owed = unitsOwed(cache, debt);
  const isOnItsWay = quantityOnItsWay(cache, debt.accountId, debt.tradingSymbol, debt.side) > 0;
  return owed > 0 && !isOnItsWay && unitsResting(cache, debt) >= owed;
};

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

/** What the next look goes by, beside the facts of its moment. */
export interface Standing {
  waitsFor?: Debt['waitsFor'];
  /** The trader has taken the level away, and what had been sent by then may still close. */
  isUnwanted?: boolean;
}

/**
 * The primary owes nothing of an exit by hand any more, though one still waits at its broker: a stop order has filled there in
 * its place, and the trader may take it back.
 */
const isPaidByStop = (cache: QueryClient, { name, debts }: OwedExit, debt: Debt): boolean => {
  const isOfPrimary = ({ isPrimary, ofPrimary }: Debt) => isPrimary && ofPrimary === debt.ofPrimary;
  const isOwed = name !== undefined || isFamilyAlone(cache) || [...debts].some(isOfPrimary);
  return !isOwed && isPrimaryWaiting(cache, debt);
};

/**
 * Each fact is looked up when it is asked for: debts are judged with every fill, most of them by the first few facts. Asking
 * changes nothing but what is settled for good by it: the goal (`isKnown`), and that an exit has begun (`isGoneBack`).
 */
class FactsOfDebt {
  constructor(
    private readonly cache: QueryClient,
    private readonly claim: Claim,
    private readonly account: BrokerAccount,
  ) {}

  private get exit(): OwedExit {
    return this.claim.exit;
  }

  private get debt(): Debt {
    return this.claim.debt;
  }

  private get exits(): SideOrders {
    const { accountId, tradingSymbol, side } = this.debt;
    return sideOrdersOf(this.cache, accountId, tradingSymbol, side);
  }

  /** How it stood after the last look. */
  get before(): Standing {
    return { waitsFor: this.debt.waitsFor, isUnwanted: this.claim.mayFill !== undefined };
  }

  get isPrimary(): boolean {
    return this.debt.isPrimary;
  }

  /** Such an exit is repeated at the family alone, unless the primary refuses it. */
  get isByHand(): boolean {
    return this.exit.name === undefined;
  }

  /** It has been owed for longer than an answer takes. */
  get isLate(): boolean {
    return performance.now() - this.claim.begunAt >= nextPause();
  }

  /** An account that is switched off or stopped, or is the primary no more, owes nothing. */
  get isBound(): boolean {
    const { cache, account } = this;
    const { isPrimary, ofPrimary } = this.debt;
    const isPrimaryNow = cache.getQueryData(primaryBrokerKey)?.id === account.id;
    const isFollowing = takesPart(account) && multiplierOf(account, readSymbol(ofPrimary).underlying) > 0;
    return (isPrimary ? isPrimaryNow : !isPrimaryNow && isFollowing) && !isStopped(cache, account.id);
  }

  /** The positions tell what is owed. */
  get isKnown(): boolean {
    return isKnown(this.cache, this.exit.exitId, this.debt);
  }

  get hasClosedItsPart(): boolean {
    return hasClosedItsPart(this.cache, this.exit, this.debt);
  }

  get isPaid(): boolean {
    return isPaid(this.cache, this.debt);
  }

  /**
   * It only looks paid, as later exits have closed a part of their own: it is that of a target whose price has gone back, or
   * of an exit by hand, which the trader may take back while it rests.
   */
  get isOvertaken(): boolean {
    const { cache, exit, debt, isByHand } = this;
    const { accountId, tradingSymbol, isPrimary, goal } = debt;
    if (!this.isPaid) return false;
    const mayRest = isByHand && (isPrimary || awaitedBy(cache, exit, debt) !== undefined);
    if (!mayRest && !this.isGoneBack) return false;
    const byLater = sumOfDebts(cache, accountId, tradingSymbol, (later, laterExit) =>
      later.goal > goal ? Math.min(later.own ?? 0, outcomeFor(cache, laterExit, later).closed) : 0,
    );
    return byLater > 0 && unitsOwed(cache, { ...debt, goal: goal + byLater }) > 0;
  }

  /** The orders of a later exit are on their way: what these have filled may pass for the payment of this one. */
  get isLaterLeaving(): boolean {
    const { accountId, tradingSymbol, goal } = this.debt;
    const isMeant: IsMeant = (later, exit) =>
      later.goal > goal && outcomeFor(this.cache, exit, later).leaving > 0;
    return debtsOf(this.cache, accountId, tradingSymbol, isMeant).length > 0;
  }

  /** The trader has taken the level away. Nobody asks once the primary has paid. */
  get isUnwanted(): boolean {
    const { cache, exit, claim } = this;
    const isAsked = this.isPrimary || (isFamilyAlone(cache) && !exit.hasPaid);
    return isAsked && claim.wishes?.isWanted() === false;
  }

  /** What its broker had by then may still close; or it has, and only the positions lack that. */
  get maySentFill(): boolean {
    return (this.claim.mayFill ?? this.exits.watchSent())();
  }

  /** The primary keeps the option after all. */
  get isKept(): boolean {
    return this.exit.kept.has(this.debt.ofPrimary);
  }

  /** He has taken the level away, and what the primary has sent by then may still carry it out: the family follows. */
  get isPrimaryInDoubt(): boolean {
    const { claim, exit, debt } = this;
    return [...claimsOn(this.cache).open].some(
      (other) =>
        other !== claim &&
        other.exit === exit &&
        other.debt.ofPrimary === debt.ofPrimary &&
        (other.mayFill !== undefined || (other.debt.isPrimary && other.wishes?.isWanted() === false)),
    );
  }

  /** On paper: the last page's exit may be carried out yet. */
  get isUnanswered(): boolean {
    return this.debt.isUnanswered === true;
  }

  get owed(): number {
    return unitsOwed(this.cache, this.debt);
  }

  /** What is on its way may still come to nothing. */
  get isAnyDoubtful(): boolean {
    return this.exits.doubtfulInFlight > 0;
  }

  /** What the orders of later exits are still to close of their own parts pays nothing of one by hand. */
  get leaving(): number {
    const { cache, exits, isByHand } = this;
    const { accountId, tradingSymbol, goal } = this.debt;
    const ofLater = (later: Debt, exit: OwedExit) => {
      if (later.goal <= goal || !later.own) return 0;
      const { closed, resting, leaving } = outcomeFor(cache, exit, later);
      return Math.max(0, Math.min(later.own - closed, resting + leaving));
    };
    return exits.inFlight() - (isByHand ? sumOfDebts(cache, accountId, tradingSymbol, ofLater) : 0);
  }

  /** What waits at the broker, beside stop orders. */
  get resting(): number {
    return unitsResting(this.cache, this.debt);
  }

  get mayRestFill(): boolean {
    return this.exits.isAnyWaiting;
  }

  /** It would turn the position round, for a part of that has been closed in another way. */
  get isRestTooLarge(): boolean {
    return restsBeyondHeld({ cache: this.cache, ...this.debt });
  }

  /** The primary's own exit that comes first: whether all of it rests at the broker. */
  get awaited(): 'open' | 'resting' | undefined {
    const { cache, exit, debt, isByHand } = this;
    const awaited = !debt.isPrimary && (debt.isCopied || isByHand) ? awaitedBy(cache, exit, debt) : undefined;
    return awaited && (isResting(cache, awaited) ? 'resting' : 'open');
  }

  /** It was refused, and the account owes no other exit that would tell of it. */
  get isRefusedAlone(): boolean {
    const { cache, debt } = this;
    const isOther: IsMeant = (other, exit) => other !== debt && isRepeatedNow(other, exit);
    return (
      debt.reason !== undefined && quantityOwed(cache, debt.accountId, debt.tradingSymbol, isOther) === 0
    );
  }

  /** The account closes no more than the primary. */
  get isHeldToPrimary(): boolean {
    return this.debt.isHeldToPrimary === true;
  }

  /** What the account holds beyond its share of what the primary holds. */
  get beyondPrimary(): number {
    return unitsBeyondPrimary(this.cache, this.debt, this.account);
  }

  get isPrimaryClosing(): boolean {
    return isPrimaryClosing(this.cache, this.debt);
  }

  /** Who has cancelled an exit by hand, at the primary, or here where nothing of it waits any more. */
  get cancelledBy(): 'trader' | 'unknown' | undefined {
    const { exit, debt, exits, isByHand, resting } = this;
    if (exit.isTakenBack) return 'trader';
    return isByHand && resting === 0 ? exits.day.cancelledBy(exit, debt.since) : undefined;
  }

  /** There is no exit of the primary's to wait for, or to make up for. */
  get isFamilyAlone(): boolean {
    return isFamilyAlone(this.cache);
  }

  /** Of a target: its price has gone back before any of it was closed. */
  get isGoneBack(): boolean {
    return this.claim.wishes?.isReached?.() === false && !hasBegun(this.cache, this.exit);
  }

  /** A later exit closes as much with its own orders. */
  get isPaidByLater(): boolean {
    return isPaidByLater(this.cache, this.debt);
  }

  /** An exit sends no more than its own part where an earlier one is not repeated, or waits. */
  get ownPart(): number {
    const { cache, exit, debt } = this;
    const { accountId, tradingSymbol, goal, own } = debt;
    const isLeftAlone: IsMeant = (earlier, other) => earlier.goal < goal && !isRepeatedNow(earlier, other);
    if (!own || debtsOf(cache, accountId, tradingSymbol, isLeftAlone).length === 0) return Infinity;
    const { closed, resting, leaving } = outcomeFor(cache, exit, debt);
    return own - closed - resting - leaving;
  }

  /** The copy of the primary's fill may be on its way. Without a reason, a try that is young says nothing yet. */
  get hasFailed(): boolean {
    const { triedAt, wait } = this.claim;
    const isOverdue = triedAt !== undefined && performance.now() >= triedAt + wait;
    return this.debt.reason !== undefined || this.isFailureTold || isOverdue;
  }

  get isFailureTold(): boolean {
    return this.claim.trouble === 'failed';
  }
}

/** What is known of a debt. Quantities are in units. */
export type DebtFacts = { readonly [Name in keyof FactsOfDebt]: FactsOfDebt[Name] };

export const factsOf = (cache: QueryClient, claim: Claim, account: BrokerAccount): DebtFacts => {
  // Once seen, that holds.
  claim.debt.isHeldToPrimary ||= isPaidByStop(cache, claim.exit, claim.debt);
  return new FactsOfDebt(cache, claim, account);
};
