import { type PairRule, readNumber } from '../../rules';
import { unlessAboveZero, unlessNumber } from '../fields/numberChecks';

export type PairErrors = Partial<
  Record<'predictedAtm' | 'multiplier' | 'entryPrice' | 'sl' | 'target' | 'average', string>
>;

const predictionError = ({ predictedAtm }: PairRule, difference: number) => {
  const prediction = readNumber(predictedAtm) ?? 0;
  if (prediction === 0) return 'Add Predicted Atm';
  const wait = difference === 0 ? 'Wait for diff. value to be calculated' : undefined;
  return unlessNumber('Pred. Price', predictedAtm) ?? wait;
};

const entryError = (entry: number, difference: number) => {
  if (Number.isNaN(entry)) return 'Entry Price';
  return entry <= difference ? 'Entry Price should be greater than diff. value' : undefined;
};

/** A level that is empty or no number becomes NaN, and no comparison with that is true. */
const stopLossError = ({ sl, isEntryDone }: PairRule, entry: number, difference: number) => {
  const level = readNumber(sl) ?? Number.NaN;
  if (!isEntryDone && level <= entry) return 'SL should be greater than Entry Price';
  return level <= difference ? 'SL should be greater than diff. value' : unlessNumber('SL', sl);
};

const targetError = ({ target, isEntryDone }: PairRule, entry: number, difference: number) => {
  const level = readNumber(target) ?? Number.NaN;
  if (!isEntryDone && level >= entry) return 'Target should be less than Entry Price';
  return level >= difference ? 'Target should be less than diff. value' : unlessNumber('Target', target);
};

export const validatePairRule = (rule: PairRule, difference: number): PairErrors => {
  const entry = readNumber(rule.entryPrice) ?? 0;
  return {
    predictedAtm: predictionError(rule, difference),
    multiplier: rule.multiplier > 0 ? undefined : 'Multiplier',
    entryPrice: rule.isEntryDone ? undefined : entryError(entry, difference),
    sl: stopLossError(rule, entry, difference),
    target: targetError(rule, entry, difference),
    average: rule.isEntryDone ? undefined : unlessAboveZero('Average', rule.average),
  };
};
