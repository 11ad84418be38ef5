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

/** What the exit's own orders have done for a debt. What they close of the account's other options does not count. */
export const outcomeFor = (cache: QueryClient, { exitId }: OwedExit, debt: Debt): ExitOutcome => {
  const { accountId, tradingSymbol, side, closedBefore = 0 } = debt;
  const outcome = sideOrdersOf(cache, accountId, tradingSymbol, side).outcomeOf(exitId);
  return { ...outcome, closed: outcome.closed + closedBefore };
};

/**
 * Whether an exit has closed anything: at the primary or, where that takes no orders, at any account. Then it goes on,
 * whatever the price does.
 */
export const hasBegun = (cache: QueryClient, exit: OwedExit): boolean => {
  exit.hasBegun ||= [...exit.debts].some(
    (debt) => isLeading(cache, debt) && outcomeFor(cache, exit, debt).closed > 0,
  );
  return exit.hasBegun;
};

/**
 * Whether an exit's own orders have closed all that they were meant to close. Then what is still owed belongs to
 * another exit. For an exit by hand, only orders that were sent again count.
 */
export const hasClosedItsPart = (cache: QueryClient, exit: OwedExit, debt: Debt): boolean => {
  if (!debt.own || isAlone(cache, debt)) return false;
  const { closed, resting, leaving } = outcomeFor(cache, exit, debt);
  return closed >= debt.own && resting + leaving === 0;
};

/** Units that wait at the broker, without stop orders: those give way to an exit. */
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
 * The primary's debt that an account waits for. An account that copies the primary's fills always waits for them. An
 * exit that nobody has refused waits as well, as the trader may have cancelled it. A refused exit waits only until that
 * of the primary rests at its broker.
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

/** What one look leaves to the next, which finds out all other facts anew. */
export interface Standing {
  waitsFor?: Debt['waitsFor'];
  /** The trader has taken the level away, and what had been sent by then may still close. */
  isUnwanted?: boolean;
}

/**
 * Whether a stop order has filled at the primary in place of an exit by hand. The primary owes nothing any more, though
 * an exit still waits at its broker, which the trader may take back.
 */
const isPaidByStop = (cache: QueryClient, { name, debts }: OwedExit, debt: Debt): boolean => {
  const isOfPrimary = ({ isPrimary, ofPrimary }: Debt) => isPrimary && ofPrimary === debt.ofPrimary;
  const isOwed = name !== undefined || isFamilyAlone(cache) || [...debts].some(isOfPrimary);
  return !isOwed && isPrimaryWaiting(cache, debt);
};

/**
 * Looks up each fact only when it is asked for: debts are judged with every fill, most of them by the first few facts.
 * Asking settles two things for good: the goal (`isKnown`), and that an exit has begun (`isGoneBack`).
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

  /** How the debt stood after the last look. */
  get before(): Standing {
    return { waitsFor: this.debt.waitsFor, isUnwanted: this.claim.mayFill !== undefined };
  }

  get isPrimary(): boolean {
    return this.debt.isPrimary;
  }

  /** An exit by hand is repeated at the family alone, and not at all if the primary refuses it. */
  get isByHand(): boolean {
    return this.exit.name === undefined;
  }

  /** Whether the debt has been open for longer than an answer takes. */
  get isLate(): boolean {
    return performance.now() - this.claim.begunAt >= nextPause();
  }

  /** Whether the account still has to pay: not if switched off or stopped, nor if it became or ceased to be primary. */
  get isBound(): boolean {
    const { cache, account } = this;
    const { isPrimary, ofPrimary } = this.debt;
    const isPrimaryNow = cache.getQueryData(primaryBrokerKey)?.id === account.id;
    const isFollowing = takesPart(account) && multiplierOf(account, readSymbol(ofPrimary).underlying) > 0;
    return (isPrimary ? isPrimaryNow : !isPrimaryNow && isFollowing) && !isStopped(cache, account.id);
  }

  /** Whether the positions tell what is owed. */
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
   * Whether the debt only looks paid, because later exits have closed a part of their own. That is asked for a target
   * whose price has gone back, and for an exit by hand, which the trader may take back while it rests.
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

  /** Whether orders of a later exit are on their way. What they have filled may pass for payment of this debt. */
  get isLaterLeaving(): boolean {
    const { accountId, tradingSymbol, goal } = this.debt;
    const isMeant: IsMeant = (later, exit) =>
      later.goal > goal && outcomeFor(this.cache, exit, later).leaving > 0;
    return debtsOf(this.cache, accountId, tradingSymbol, isMeant).length > 0;
  }

  /** Whether the trader has taken the level away. Nobody asks once the primary has paid. */
  get isUnwanted(): boolean {
    const { cache, exit, claim } = this;
    const isAsked = this.isPrimary || (isFamilyAlone(cache) && !exit.hasPaid);
    return isAsked && claim.wishes?.isWanted() === false;
  }

  /** Whether orders that the broker had by then may still close, or have closed and only the positions lack that. */
  get maySentFill(): boolean {
    return (this.claim.mayFill ?? this.exits.watchSent())();
  }

  /** Whether the primary keeps the option after all. */
  get isKept(): boolean {
    return this.exit.kept.has(this.debt.ofPrimary);
  }

  /** Whether orders of the primary may still carry out a level that the trader has taken away: the family follows. */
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

  /** Whether a paper exit of the last page may still be carried out. */
  get isUnanswered(): boolean {
    return this.debt.isUnanswered === true;
  }

  get owed(): number {
    return unitsOwed(this.cache, this.debt);
  }

  /** Whether orders on their way may still come to nothing. */
  get isAnyDoubtful(): boolean {
    return this.exits.doubtfulInFlight > 0;
  }

  /** Units on their way; for an exit by hand, without what later exits still have to close of their own parts. */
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

  /** Units that wait at the broker, without stop orders. */
  get resting(): number {
    return unitsResting(this.cache, this.debt);
  }

  get mayRestFill(): boolean {
    return this.exits.isAnyWaiting;
  }

  /** Whether the resting exits would turn the position round, because a part of it has been closed in another way. */
  get isRestTooLarge(): boolean {
    return restsBeyondHeld({ cache: this.cache, ...this.debt });
  }

  /** The primary's own exit, if this one has to wait for it: "resting" means that all of it rests at the broker. */
  get awaited(): 'open' | 'resting' | undefined {
    const { cache, exit, debt, isByHand } = this;
    const awaited = !debt.isPrimary && (debt.isCopied || isByHand) ? awaitedBy(cache, exit, debt) : undefined;
    return awaited && (isResting(cache, awaited) ? 'resting' : 'open');
  }

  /** Whether the exit was refused, and the account owes no other exit whose notice would say so. */
  get isRefusedAlone(): boolean {
    const { cache, debt } = this;
    const isOther: IsMeant = (other, exit) => other !== debt && isRepeatedNow(other, exit);
    return (
      debt.reason !== undefined && quantityOwed(cache, debt.accountId, debt.tradingSymbol, isOther) === 0
    );
  }

  /** Whether the account closes no more than the primary. */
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

  /** Who has cancelled an exit by hand: at the primary, or at this account if nothing of it waits here any more. */
  get cancelledBy(): 'trader' | 'unknown' | undefined {
    const { exit, debt, exits, isByHand, resting } = this;
    // The primary may have closed a part first, which an account that has refused the exit still holds.
    if (exit.isTakenBack && (debt.reason === undefined || this.beyondPrimary <= 0)) return 'trader';
    return isByHand && resting === 0 ? exits.day.cancelledBy(exit, debt.since) : undefined;
  }

  /** Whether the trader has cancelled some orders of an exit by hand, and others still wait at the broker. */
  get isPartlyCancelled(): boolean {
    const { exit, debt, exits, resting } = this;
    return resting > 0 && exits.day.cancelledBy(exit, debt.since) === 'trader';
  }

  /** Whether the primary takes no orders, so that there is no exit of its own to wait for, or to make up for. */
  get isFamilyAlone(): boolean {
    return isFamilyAlone(this.cache);
  }

  /** Whether the price of a target has gone back before anything was closed. */
  get isGoneBack(): boolean {
    return this.claim.wishes?.isReached?.() === false && !hasBegun(this.cache, this.exit);
  }

  /** Whether a later exit closes as much with its own orders. */
  get isPaidByLater(): boolean {
    return isPaidByLater(this.cache, this.debt);
  }

  /** How many units the exit may send: no more than its own part where an earlier exit is not repeated, or waits. */
  get ownPart(): number {
    const { cache, exit, debt } = this;
    const { accountId, tradingSymbol, goal, own } = debt;
    const isLeftAlone: IsMeant = (earlier, other) => earlier.goal < goal && !isRepeatedNow(earlier, other);
    if (!own || debtsOf(cache, accountId, tradingSymbol, isLeftAlone).length === 0) return Infinity;
    const { closed, resting, leaving } = outcomeFor(cache, exit, debt);
    return own - closed - resting - leaving;
  }

  /** Without a reason, a young try says nothing yet: the copy of the primary's fill may be on its way. */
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
  // Once this has been true, it stays true.
  claim.debt.isHeldToPrimary ||= isPaidByStop(cache, claim.exit, claim.debt);
  return new FactsOfDebt(cache, claim, account);
};
