import { expect, it } from 'vitest';
import type { DebtFacts } from './debtFacts';
import { type Verdict, verdictOn } from './debtVerdict';

/** The primary's broker has refused the exit of a level, and nothing else goes on. */
const refused: DebtFacts = {
  before: {},
  isPrimary: true,
  isByHand: false,
  isLate: true,
  isBound: true,
  isKnown: true,
  hasClosedItsPart: false,
  isPaid: false,
  isOvertaken: false,
  isLaterLeaving: false,
  isKept: false,
  isUnwanted: false,
  maySentFill: false,
  isPrimaryInDoubt: false,
  isUnanswered: false,
  owed: 130,
  isAnyDoubtful: false,
  leaving: 0,
  resting: 0,
  mayRestFill: false,
  isRestTooLarge: false,
  awaited: undefined,
  isRefusedAlone: true,
  isHeldToPrimary: false,
  beyondPrimary: 0,
  isPrimaryClosing: false,
  cancelledBy: undefined,
  isPartlyCancelled: false,
  isFamilyAlone: false,
  isGoneBack: false,
  isPaidByLater: false,
  ownPart: Infinity,
  hasFailed: true,
  isFailureTold: false,
};
const mayFill = { isUnwanted: true, maySentFill: true };
const resting = { resting: 195, mayRestFill: true };
const byHand = { isByHand: true };
const ofFamily = { isPrimary: false, isByHand: true };
const alone = { ...ofFamily, isFamilyAlone: true };
const held = { ...ofFamily, isHeldToPrimary: true };

const again = { trouble: 'failed', units: 130 } as const;
const half = { trouble: 'failed', units: 65 } as const;
const paidByItself = { end: 'paid', isByItself: true } as const;
const waits = { waitsFor: 'price' } as const;
const follows = { waitsFor: 'primary', trouble: 'following' } as const;

it.each<[string, Partial<DebtFacts>, Verdict]>([
  ['is sent again', {}, again],
  ['is sent for what neither leaves nor rests', { leaving: 35, resting: 30 }, half],
  ['is sent for its own part', { ownPart: 65 }, half],
  ['is left to a later one', { isPaidByLater: true }, {}],
  ['waits for its price rather than for a later one', { isGoneBack: true, isPaidByLater: true }, waits],
  ['rests after all', resting, { trouble: 'resting', isTaken: true }],
  ['has filled there, as the order book tells', { ...resting, mayRestFill: false }, { isTaken: true }],
  ['is sent for nothing where its own part is under way', { ownPart: -65 }, { trouble: 'failed', units: 0 }],
  ['is told of once it has failed', { hasFailed: false }, { units: 130 }],
  ['waits for its answer', { isAnyDoubtful: true }, {}],
  ['has failed until it is answered', { isAnyDoubtful: true, isFailureTold: true }, { trouble: 'failed' }],
  ['is over where the account is switched off', { isBound: false, isKnown: false }, { end: 'left' }],
  ['may be paid while no positions are known', { isKnown: false }, { trouble: 'unknown' }],
  ['waits on meanwhile', { isKnown: false, isLate: false, before: waits }, waits],
  ['is paid by its own orders, whoever owes more', { hasClosedItsPart: true }, paidByItself],
  ['waits where a later one has closed in its place', { isPaid: true, isOvertaken: true }, waits],
  ['waits on there for the primary', { isOvertaken: true, before: follows }, follows],
  ['is paid, whether he still wants it or not', { isPaid: true, isUnwanted: true }, { end: 'paid' }],
  ['only looks paid while a later one leaves', { isPaid: true, isLaterLeaving: true }, {}],
  ['ends with its level', { isUnwanted: true }, { end: 'kept' }],
  ['may fill without its level', mayFill, { waitsFor: 'fills', isUnwanted: true }],
  ['ends where the primary keeps the option', { ...mayFill, isKept: true }, { end: 'kept' }],
  ['may have closed there by hand', { ...ofFamily, isKept: true, maySentFill: true }, { waitsFor: 'fills' }],
  ['waits until nothing of the primary’s may fill', { isPrimaryInDoubt: true }, { waitsFor: 'fills' }],
  ['waits for its answer on paper', { isUnanswered: true }, { trouble: 'unknown' }],
  ['has filled, though the positions lack it', { leaving: 130 }, {}],
  ['by hand is left to him at the primary', byHand, { end: 'left' }],
  ['by hand ends in silence if he has cancelled it', { ...byHand, cancelledBy: 'trader' }, { end: 'kept' }],
  ['by hand is sent again at the family alone', alone, again],
  ['by hand follows the primary, though he has cancelled it', { ...ofFamily, cancelledBy: 'trader' }, again],
  ['by hand ends likewise at the family alone', { ...alone, cancelledBy: 'trader' }, { end: 'kept' }],
  [
    'by hand is named there, where nobody knows who has',
    { ...alone, cancelledBy: 'unknown' },
    { end: 'left' },
  ],
  ['by hand may rest there', { ...byHand, ...resting }, { trouble: 'resting' }],
  [
    'by hand rests on while he cancels it order by order',
    { ...byHand, resting: 65, mayRestFill: true, isPartlyCancelled: true },
    { trouble: 'resting' },
  ],
  [
    'by hand is replaced there where it would close too much',
    { ...byHand, ...resting, isRestTooLarge: true },
    { trouble: 'resting', units: 130 },
  ],
  ['follows one that rests at the primary', { ...ofFamily, awaited: 'resting' }, follows],
  ['rests beside it', { ...ofFamily, ...resting, awaited: 'resting' }, { trouble: 'resting', isTaken: true }],
  ['waits in silence', { ...ofFamily, awaited: 'open', isRefusedAlone: false }, { waitsFor: 'primary' }],
  ['waits for an open one', { ...ofFamily, awaited: 'open' }, { waitsFor: 'primary', trouble: 'failed' }],
  ['closes no more than the primary', { ...held, beyondPrimary: 65 }, half],
  ['ends where the primary holds as much', held, { end: 'left' }],
  ['waits there while the primary may close more', { ...held, isPrimaryClosing: true }, follows],
])('a refused exit %s', (_, facts, verdict) => {
  expect(verdictOn({ ...refused, ...facts })).toEqual(verdict);
});
