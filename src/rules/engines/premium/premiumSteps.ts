import type { OrderLeg } from '../../../execution';
import { readSymbol } from '../../../model';
import type { PremiumRule, PremiumRuleLeg } from '../../records';
import type { StepName } from '../../ruleMark';
import { exactSum } from '../../typedNumbers';
import { opposite } from '../orderLegs';
import type { RuleStep } from '../steps/ruleSteps';
import type { StepMarket } from '../steps/stepMarket';
import { type PremiumKind, ratioOf } from './premiumKinds';

type PremiumStep = RuleStep<PremiumRule>;

/** A rule with its present `currentPremium`, and everything from which its steps are worked out. */
interface Look {
  kind: PremiumKind;
  rule: PremiumRule;
  market: StepMarket;
}

/** What the sold legs bring in less what the bought ones cost, each weighted by its ratio. */
export const netPremium = <Leg extends Pick<PremiumRuleLeg, 'orderSide' | 'ratio'>>(
  legs: readonly Leg[],
  priceOf: (leg: Leg) => number | undefined,
): number =>
  exactSum(
    legs.reduce(
      (sum, leg) => sum + (leg.orderSide === 'BUY' ? -1 : 1) * (priceOf(leg) ?? 0) * ratioOf(leg),
      0,
    ),
  );

/** The quantity as it is sent: in whole lots, and 0 where the rule gives no valid quantity. */
const unitsOf = (
  look: Look,
  leg: PremiumRuleLeg,
  of: 'entryQuantity' | 'enteredQuantity' | 'stepQuantity',
) => {
  const { kind, rule, market } = look;
  const quantity = kind[of](rule, leg, market);
  if (!(quantity > 0 && Number.isFinite(quantity))) return 0;
  const { underlying, expiry } = readSymbol(leg.tradingSymbol);
  return market.toWholeLots(quantity, market.lotOf(underlying, expiry)) || quantity;
};

const ordersOf = (
  { rule }: Look,
  to: 'open' | 'close',
  quantityOf: (leg: PremiumRuleLeg) => number,
): OrderLeg[] =>
  rule.formData
    .map((leg) => ({
      tradingSymbol: leg.tradingSymbol,
      action: to === 'open' ? leg.orderSide : opposite(leg.orderSide),
      netQuantity: quantityOf(leg),
    }))
    .filter(({ netQuantity }) => netQuantity > 0);

const exitOrders = (look: Look): OrderLeg[] =>
  ordersOf(
    look,
    'close',
    (leg) =>
      unitsOf(look, leg, 'enteredQuantity') +
      (look.rule.avarageCount ?? 0) * unitsOf(look, leg, 'stepQuantity'),
  );

const events = (kind: PremiumKind): Record<StepName, string> => ({
  entry: 'Entry Done',
  averaging: 'Average Done',
  booking: kind.name === 'churning' ? 'Book profit triggered' : 'book profit',
  'stop loss': 'Stop loss triggered',
  target: 'target triggered',
});

const averagingLevel = ({ lastAvaragePoint, entryPrice, average }: PremiumRule): number =>
  exactSum((lastAvaragePoint ?? entryPrice ?? 0) + (average ?? 0));

const stepOf = ({ kind, rule }: Look, name: StepName, orders: OrderLeg[], change: PremiumStep['change']) => {
  const quantity = orders[0]?.netQuantity ?? 0;
  return {
    name,
    orders,
    change: change && { ...change, ...kind.alsoKept?.(name, rule, quantity) },
    logContext: {
      ordersData: orders,
      message: `${events(kind)[name]} for ${kind.name} rule`,
      currentDuff: rule.currentPremium,
      ...(name === 'entry' ? { entryPrice: rule.entryPrice } : { avaragePoint: averagingLevel(rule) }),
      ...kind.alsoLogged?.(name, rule, quantity),
    },
  } satisfies PremiumStep;
};

export const premiumEntry = (look: Look): PremiumStep => {
  const orders = ordersOf(look, 'open', (leg) => unitsOf(look, leg, 'entryQuantity'));
  return stepOf(look, 'entry', orders, { isEntryDone: true });
};

/** A step size of 0 or less would make a step due at every pass. */
const isAveraging = ({ average, multiplier }: PremiumRule): boolean =>
  Number(average) > 0 && Number(multiplier) > 0;

const oneStep = (look: Look, steps: 1 | -1, level: number): PremiumStep =>
  stepOf(
    look,
    steps > 0 ? 'averaging' : 'booking',
    ordersOf(look, steps > 0 ? 'open' : 'close', (leg) => unitsOf(look, leg, 'stepQuantity')),
    { lastAvaragePoint: level, avarageCount: (look.rule.avarageCount ?? 0) + steps },
  );

/** A stop loss or target of 0 is not set. */
const checks: Record<PremiumKind['checks'][number], (look: Look) => PremiumStep | false> = {
  averaging: (look) => {
    const { currentPremium, stopLoss, mark } = look.rule;
    const level = averagingLevel(look.rule);
    const isDue =
      isAveraging(look.rule) && currentPremium > level && (!stopLoss || currentPremium < stopLoss);
    return mark.allows('averaging', isDue) && oneStep(look, 1, level);
  },
  booking: (look) => {
    const { kind, rule, market } = look;
    const level = exactSum((kind.bookingBase(rule, market) ?? Number.NaN) - Number(rule.average));
    return (
      rule.mark.allows('booking', isAveraging(rule) && rule.currentPremium < level) &&
      oneStep(look, -1, level)
    );
  },
  'stop loss': (look) => {
    const { currentPremium, stopLoss, mark } = look.rule;
    const isDue = currentPremium > (stopLoss || Number.NaN);
    return mark.allowsEnd(isDue) && stepOf(look, 'stop loss', exitOrders(look), null);
  },
  target: (look) => {
    const { currentPremium, target, mark, formData } = look.rule;
    const isDue = currentPremium < (target || Number.NaN);
    if (look.kind.endsAtTarget)
      return mark.allowsEnd(isDue) && stepOf(look, 'target', exitOrders(look), null);
    // Once armed again, the legs follow the ATM strike: with `formData` a refusal brings back those that are held.
    const armed = { isEntryDone: false, lastAvaragePoint: undefined, avarageCount: 0, formData };
    return mark.allows('target', isDue) && stepOf(look, 'target', exitOrders(look), armed);
  },
};

/** What a rule does at its present premium. Each step sees the record that the one before has left. */
export const decidePremiumSteps = (look: Look): PremiumStep[] => {
  let { rule } = look;
  if (!rule.isEntryDone) {
    return rule.mark.allows('entry', rule.currentPremium > rule.entryPrice) ? [premiumEntry(look)] : [];
  }
  const steps: PremiumStep[] = [];
  for (const name of look.kind.checks) {
    const step = checks[name]({ ...look, rule });
    if (!step) continue;
    steps.push(step);
    if (!step.change) break;
    rule = { ...rule, ...step.change };
  }
  return steps;
};
