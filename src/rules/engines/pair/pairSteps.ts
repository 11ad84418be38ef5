import type { OrderLeg } from '../../../execution';
import type { AtmValues } from '../../../marketdata';
import { InstrumentIntervals, now, optionSymbol, type TradingSymbol } from '../../../model';
import type { PairRule, PairRuleLeg } from '../../records';
import type { StepName } from '../../ruleMark';
import { strikeFromOffsetLabel } from '../../strikeLabels';
import { exactSum, readNumber } from '../../typedNumbers';
import { opposite } from '../orderLegs';
import type { RuleStep } from '../steps/ruleSteps';
import type { StepMarket } from '../steps/stepMarket';

type PairStep = RuleStep<PairRule>;
type Prediction = Pick<PairRule, 'predictedSymbol' | 'predictedAtm' | 'multiplier'>;

/** How far the other index's straddle stands from where the prediction puts it; 0 while that is not known. */
export const computePairDiffValue = (rule: Prediction, atmValues: AtmValues): number => {
  const prediction = Number(rule.predictedAtm);
  const predicted = atmValues[rule.predictedSymbol]?.atmValue;
  const other = atmValues[rule.predictedSymbol === 'NIFTY' ? 'SENSEX' : 'NIFTY']?.atmValue;
  if (!prediction || !predicted || !other) return 0;
  return Number((other - (predicted - prediction) * (Number(rule.multiplier) || 1)).toFixed(2)) || 0;
};

/** The option that a leg names now; nothing while the ATM strike of its index is not known. */
export const pairLegSymbol = (leg: PairRuleLeg, atmValues: AtmValues): TradingSymbol | undefined => {
  const { atmPrice, expiryDate } = atmValues[leg.symbol] ?? {};
  if (!atmPrice || !expiryDate) return undefined;
  const interval = InstrumentIntervals[leg.symbol] ?? 0;
  const strike = strikeFromOffsetLabel(leg.strike, atmPrice, interval, leg.derivativeType);
  return optionSymbol({ underlying: leg.symbol, expiry: expiryDate }, leg.derivativeType, strike);
};

/** The given percentage of every leg; nothing unless all legs are known. */
const legsOf = (rule: PairRule, market: StepMarket, percent: number): OrderLeg[] | undefined => {
  const legs = rule.positions.flatMap((leg) => {
    const tradingSymbol = pairLegSymbol(leg, market.atmValues);
    const lot = market.lotOf(leg.symbol, market.atmValues[leg.symbol]?.expiryDate);
    const netQuantity = market.toWholeLots((leg.quantity * percent) / 100, lot);
    const isKnown = tradingSymbol && lot && Number.isFinite(netQuantity);
    return isKnown ? { tradingSymbol, action: leg.orderSide, netQuantity } : [];
  });
  return legs.length > 0 && legs.length === rule.positions.length ? legs : undefined;
};

const logContextOf = (rule: PairRule, { atmValues }: StepMarket, orders: OrderLeg[], event: string) => ({
  atmRuleData: rule,
  NiftyAtm: atmValues.NIFTY?.atmValue,
  SensexAtm: atmValues.SENSEX?.atmValue,
  diffValue: computePairDiffValue(rule, atmValues),
  orders,
  message: `Pair ${event} triggered order placed`,
  executedAt: now(),
});

/** The entry of a rule; nothing while the strike, the expiry or the lot size of a leg is not known. */
export const pairEntry = (rule: PairRule, market: StepMarket, level: number): PairStep | undefined => {
  const orders = legsOf(rule, market, 100);
  const averagePositions = legsOf(rule, market, Number(rule.avgQty?.split(' ')[1]) || 100);
  if (!orders || !averagePositions) return undefined;
  return {
    name: 'entry',
    orders,
    change: {
      activePositions: orders,
      averagePositions,
      isEntryDone: true,
      entryCount: 1,
      lastAveragePrice: level,
    },
    logContext: { ...logContextOf(rule, market, orders, 'entry'), entryPrice: rule.entryPrice },
  };
};

const reversed = (leg: OrderLeg): OrderLeg => ({ ...leg, action: opposite(leg.action) });

/** The averaging steps are matched with the legs by place, since two legs of a rule may be the same option. */
const exitLegs = ({ activePositions, averagePositions, averageCount = 0 }: PairRule): OrderLeg[] =>
  activePositions.map((leg, place) => ({
    ...reversed(leg),
    netQuantity: leg.netQuantity + averageCount * (averagePositions[place]?.netQuantity ?? 0),
  }));

const stopLoss = (rule: PairRule, market: StepMarket): PairStep => {
  const orders = exitLegs(rule);
  const logContext = { ...logContextOf(rule, market, orders, 'sl'), sl: rule.sl };
  return { name: 'stop loss', orders, change: null, logContext };
};

const target = (rule: PairRule, market: StepMarket): PairStep => {
  const orders = exitLegs(rule);
  return {
    name: 'target',
    orders,
    change: {
      isEntryDone: false,
      entryCount: 0,
      lastAveragePrice: rule.entryPrice,
      activePositions: [],
      averagePositions: [],
      averageCount: 0,
    },
    logContext: { ...logContextOf(rule, market, orders, 'target'), target: rule.target },
  };
};

/** The level one step above the last one, or below it; NaN, which no difference reaches, while averaging is off. */
const nextLevel = ({ lastAveragePrice, average, averagePositions }: PairRule, steps: 1 | -1): number =>
  Number(average) > 0 && averagePositions.length > 0
    ? exactSum((readNumber(lastAveragePrice) ?? Number.NaN) + steps * Number(average))
    : Number.NaN;

const oneStep = (rule: PairRule, market: StepMarket, steps: 1 | -1): PairStep => {
  const { averageCount = 0, lastAveragePrice, average, averagePositions } = rule;
  const orders = steps > 0 ? averagePositions : averagePositions.map(reversed);
  const level = nextLevel(rule, steps);
  return {
    name: steps > 0 ? 'averaging' : 'booking',
    orders,
    change: { lastAveragePrice: level, averageCount: averageCount + steps },
    logContext: {
      ...logContextOf(rule, market, orders, steps > 0 ? 'average' : 'average profit book'),
      averageCount,
      lastAveragePrice,
      newAverageCount: averageCount + steps,
      newLastAveragePrice: level,
      average,
      triggerPrice: level,
    },
  };
};

/** What a rule does at the present difference: one step at most. */
export const decidePairStep = (rule: PairRule, market: StepMarket): PairStep | undefined => {
  const difference = computePairDiffValue(rule, market.atmValues);
  if (difference === 0) return undefined;
  const isAtTarget = difference <= (readNumber(rule.target) ?? Number.NaN);

  if (!rule.isEntryDone) {
    const level = Number(rule.entryPrice);
    return rule.mark.allows('entry', difference >= level && !isAtTarget)
      ? pairEntry(rule, market, level)
      : undefined;
  }
  const isStopped = difference >= (readNumber(rule.sl) ?? Number.NaN);
  const isEnding = rule.mark.allowsEnd(isStopped);
  if (isStopped) return isEnding ? stopLoss(rule, market) : undefined;

  const mayBook = rule.bookProfit && (rule.averageCount ?? 0) > 0;
  const conditions: [StepName, boolean][] = [
    ['target', isAtTarget],
    ['averaging', difference >= nextLevel(rule, 1)],
    ['booking', mayBook && difference <= nextLevel(rule, -1)],
  ];
  const allowed = conditions.filter(([name, isDue]) => rule.mark.allows(name, isDue));
  const first = conditions.find(([, isDue]) => isDue);
  if (!first || !allowed.includes(first)) return undefined;
  return first[0] === 'target'
    ? target(rule, market)
    : oneStep(rule, market, first[0] === 'averaging' ? 1 : -1);
};
