import { readSymbol } from '../../../model';
import type { PremiumRule, PremiumRuleLeg } from '../../records';
import { calendarRules, churningRules, ratioRules } from '../../ruleLists';
import type { StepName } from '../../ruleMark';
import type { SteppingKind } from '../steps/ruleSteps';
import type { StepMarket } from '../steps/stepMarket';

/** Says how much of a leg is traded, in units, before the rounding to whole lots. */
type Quantity = (rule: PremiumRule, leg: PremiumRuleLeg, market: StepMarket) => number;

/** Everything in which the three kinds of premium rules differ. */
export interface PremiumKind extends SteppingKind<PremiumRule> {
  name: 'churning' | 'calendar' | 'ratio';
  /** The quantity of an entry at the rule's `currentPremium`. */
  entryQuantity: Quantity;
  /** The quantity with which a rule has entered. */
  enteredQuantity: Quantity;
  /** The quantity of one averaging or booking. */
  stepQuantity: Quantity;
  /** The level from which the next booking is one step down; nothing while there is none to do. */
  bookingBase: (rule: PremiumRule, market: StepMarket) => number | null | undefined;
  /** The steps that may follow the entry, in the order in which they are looked at. */
  checks: readonly Exclude<StepName, 'entry'>[];
  /** Whether the rule ends at its target. Else it is armed again. */
  endsAtTarget: boolean;
  /** What the record of this kind also keeps after a step of `quantity` units. */
  alsoKept?: (step: StepName, rule: PremiumRule, quantity: number) => Partial<PremiumRule>;
  /** What the log of this kind also gets. */
  alsoLogged?: (step: StepName, rule: PremiumRule, quantity: number) => Record<string, unknown>;
  /** Milliseconds after a pass in which no other starts. */
  hold: number;
  failure: string;
}

export const ratioOf = ({ ratio }: Pick<PremiumRuleLeg, 'ratio'>): number => Number(ratio) || 1;

const titled =
  (kind: string) =>
  ({ formData }: PremiumRule): string =>
    `${kind} rule ${formData[0]?.tradingSymbol ?? ''}`;

const legsOf = ({ formData }: PremiumRule) => formData.map(({ tradingSymbol }) => tradingSymbol);

/** The rule ends with the first of its legs that expires: without it there is no premium to compare. */
const endsWithItsLegs = {
  contractsOf: legsOf,
  legsOf: (rule) => (rule.isEntryDone ? legsOf(rule) : []),
} satisfies Partial<PremiumKind>;

const ownQuantity: Quantity = (_, leg) => Number(leg.qty);

const legsOfTheirOwn = {
  ...endsWithItsLegs,
  entryQuantity: ownQuantity,
  enteredQuantity: ownQuantity,
  bookingBase: (rule) =>
    rule.bookProfit && (rule.avarageCount ?? 0) > 0 ? rule.lastAvaragePoint : undefined,
  checks: ['averaging', 'stop loss', 'booking', 'target'],
  endsAtTarget: false,
  failure: 'Error during delta neutral execution:',
} satisfies Partial<PremiumKind>;

const calendar: PremiumKind = {
  ...legsOfTheirOwn,
  name: 'calendar',
  list: calendarRules,
  titleOf: titled('Calendar'),
  stepQuantity: ({ multiplier }) => Number(multiplier),
  alsoLogged: (step, rule) => (step === 'stop loss' ? {} : { rule }),
  hold: 200,
};

const ratio: PremiumKind = {
  ...legsOfTheirOwn,
  name: 'ratio',
  list: ratioRules,
  titleOf: titled('Ratio'),
  stepQuantity: ({ multiplier }, leg, { lotOf }) =>
    Number(multiplier) * lotOf(readSymbol(leg.tradingSymbol).underlying) * ratioOf(leg),
  hold: 1000,
};

/** The lots of one step, for every step that the premium has to fall to the target; 0 without a step or its lots. */
const churningQuantity = (rule: PremiumRule, premium: number, { toWholeLots }: StepMarket): number => {
  const { target, average, multiplier, lotSize = 0 } = rule;
  if (!(Number(average) > 0 && Number(multiplier) > 0)) return 0;
  return toWholeLots(((premium - (target ?? 0)) / Number(average)) * Number(multiplier) * lotSize, lotSize);
};

const churningEntered = (rule: PremiumRule, market: StepMarket): number =>
  rule.entryQuantity ?? churningQuantity(rule, rule.entryPrice, market);

const churningStep = ({ multiplier, lotSize = 0 }: PremiumRule, { toWholeLots }: StepMarket): number =>
  Number(multiplier) > 0 ? toWholeLots(Number(multiplier) * lotSize, lotSize) : 0;

const churning: PremiumKind = {
  ...endsWithItsLegs,
  name: 'churning',
  list: churningRules,
  titleOf: titled('Churning'),
  entryQuantity: (rule, _, market) => churningQuantity(rule, rule.currentPremium, market),
  enteredQuantity: (rule, _, market) => churningEntered(rule, market),
  stepQuantity: (rule, _, market) => churningStep(rule, market),
  bookingBase: (rule, market) => {
    const step = churningStep(rule, market);
    const held = churningEntered(rule, market) + (rule.avarageCount ?? 0) * step;
    return held >= step ? (rule.lastAvaragePoint ?? rule.entryPrice) : undefined;
  },
  checks: ['averaging', 'booking', 'stop loss', 'target'],
  endsAtTarget: true,
  alsoKept: (step, { totalOrderCount = 0 }, entryQuantity) =>
    step === 'entry' ? { entryQuantity } : { totalOrderCount: totalOrderCount + 1 },
  alsoLogged: (step, _, qty) => (step === 'entry' ? { qty } : {}),
  hold: 0,
  failure: 'Error during execution:',
};

export const premiumKinds = { churning, calendar, ratio };
