import type { End, Trouble } from './claims';
import type { DebtFacts, Standing } from './debtFacts';

export type Verdict =
  | {
      end: End;
      /** The exit's own orders have closed its part. The earlier debts that it stood on are still owed. */
      isByItself?: boolean;
    }
  | (Standing & {
      trouble?: Trouble;
      /** Units to be sent again. */
      units?: number;
      /** The broker has taken the exit after all. */
      isTaken?: boolean;
    });

/** The trader keeps the position. If he has not said so himself, the position is named for as long as it is open. */
const givenUp = ({ isByHand, cancelledBy }: DebtFacts): Verdict => ({
  end: isByHand && cancelledBy !== 'trader' ? 'left' : 'kept',
});

/** What to do about a debt now. Each line takes for granted that none above it applies. */
export const verdictOn = (facts: DebtFacts): Verdict => {
  const { before } = facts;
  const unknown: Verdict = { trouble: facts.isLate ? 'unknown' : undefined };
  if (!facts.isBound) return { end: 'left' };
  if (!facts.isKnown) return { ...before, ...unknown };
  if (facts.hasClosedItsPart) return { end: 'paid', isByItself: true };
  if (facts.isOvertaken) return { ...before, waitsFor: before.waitsFor ?? 'price' };
  if (facts.isPaid) return facts.isLaterLeaving ? before : { end: 'paid' };
  // The account may have closed its part already, though the primary has not.
  if (facts.isKept && facts.isByHand && facts.maySentFill) return { waitsFor: 'fills' };
  if (facts.isKept) return givenUp(facts);
  if (facts.isUnwanted) return facts.maySentFill ? { waitsFor: 'fills', isUnwanted: true } : givenUp(facts);
  if (facts.isPrimaryInDoubt) return { waitsFor: 'fills' };
  if (facts.isUnanswered) return unknown;
  return verdictOnOpen(facts);
};

/** What to do about a debt that is neither paid nor given up. */
const verdictOnOpen = (facts: DebtFacts): Verdict => {
  const { isPrimary, isByHand, owed } = facts;
  // `watchExit` tells the trader that the answer is late.
  if (facts.isAnyDoubtful) return { trouble: facts.isFailureTold ? 'failed' : undefined };
  const { leaving } = facts;
  // The debt is paid, and only the positions lack that. Or the units to close are still about to be opened.
  if (leaving >= owed) return {};
  const due = Math.max(0, owed - leaving - facts.resting);
  const resting: Verdict = { trouble: facts.mayRestFill ? 'resting' : undefined };
  if (isPrimary && isByHand) {
    if (due > 0 && !facts.isPartlyCancelled) return givenUp(facts);
    // A new order for what is left takes the place of the resting one.
    return facts.isRestTooLarge ? { ...resting, units: owed } : resting;
  }
  const { awaited } = facts;
  if (awaited === 'open')
    return { waitsFor: 'primary', trouble: facts.isRefusedAlone ? 'failed' : undefined };
  if (awaited === 'resting' && due > 0) return { waitsFor: 'primary', trouble: 'following' };
  if (due === 0) return { ...resting, isTaken: true };
  if (facts.isFamilyAlone && facts.cancelledBy) return givenUp(facts);
  const most = facts.isHeldToPrimary ? facts.beyondPrimary : due;
  if (most <= 0)
    return facts.isPrimaryClosing ? { waitsFor: 'primary', trouble: 'following' } : { end: 'left' };
  if (facts.isGoneBack) return { waitsFor: 'price' };
  if (facts.isPaidByLater) return {};
  const units = Math.max(0, Math.min(due, most, facts.ownPart));
  return { trouble: facts.hasFailed ? 'failed' : undefined, units };
};
