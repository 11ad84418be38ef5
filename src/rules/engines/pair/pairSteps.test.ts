import { expect, test } from 'vitest';
import type { PairRule } from '../../records';
import { described, pairRuleOf, stepMarket } from '../../testing/steppingRules';
import { computePairDiffValue, decidePairStep } from './pairSteps';

const at = (difference: number) => stepMarket(difference + 100);
const orders = (sensex: string, nifty: string) => [
  `${sensex} SENSEX 13AUG2026 CE 80000`,
  `${nifty} NIFTY 11AUG2026 PE 24400`,
];
const entered = {
  ...decidePairStep(pairRuleOf(), at(750))?.change,
  sl: '1000',
  target: '700',
  average: '20',
  lastAveragePrice: '750',
};
const averaged = { ...entered, lastAveragePrice: 790, averageCount: 2 };

test.each<[Partial<PairRule>, number, number]>([
  [{}, 800, 700],
  [{ predictedSymbol: 'SENSEX', predictedAtm: 700, multiplier: 0.166 }, 800.03, 283.4],
  [{ predictedAtm: '' }, 800, 0],
  [{}, 0, 0],
])('the difference of %o with a SENSEX straddle of %d is %d', (fields, sensex, difference) => {
  expect(computePairDiffValue(pairRuleOf(fields), stepMarket(sensex).atmValues)).toBe(difference);
});

test.each<[string, Partial<PairRule>, number, string[]?, (Partial<PairRule> | null)?]>([
  ['waits below its entry', {}, 749.99],
  ['enters at it', {}, 750, orders('SELL 80', 'BUY 130'), { isEntryDone: true, lastAveragePrice: 750 }],
  ['does not enter at its target', { target: '760' }, 760],
  ['takes a difference of 0 for none', { entryPrice: '-5' }, 0],
  ['adds levels that are texts', entered, 770, orders('SELL 40', 'BUY 65'), { lastAveragePrice: 770 }],
  ['takes one step after a gap', averaged, 900, orders('SELL 40', 'BUY 65'), { averageCount: 3 }],
  ['does not average by a step of 0', { ...entered, average: '0' }, 770],
  ['books', averaged, 770, orders('BUY 40', 'SELL 65'), { lastAveragePrice: 770, averageCount: 1 }],
  ['books nothing of the entry', entered, 720],
  ['books only when asked to', { ...averaged, bookProfit: false }, 770],
  ['leaves with all at the stop loss', averaged, 1000, orders('BUY 160', 'SELL 260'), null],
  [
    'is armed again at the target',
    averaged,
    700,
    orders('BUY 160', 'SELL 260'),
    { isEntryDone: false, averageCount: 0, activePositions: [] },
  ],
  [
    'takes a typed 0 for a level',
    { ...entered, target: '0' },
    -1,
    orders('BUY 80', 'SELL 130'),
    { entryCount: 0 },
  ],
  ['has no level that is empty', { ...entered, target: '', sl: '', average: '' }, -1],
])('a pair rule %s', (_, fields, difference, expected, change) => {
  const step = decidePairStep(pairRuleOf(fields), at(difference));
  expect(step && described(step.orders)).toEqual(expected);
  expect(step?.change).toEqual(change && expect.objectContaining(change));
});

test('an entry waits for the strikes and lot sizes of both indices', () => {
  const market = at(750);
  const NIFTY = { ...market.atmValues.NIFTY, atmPrice: undefined };
  expect(
    decidePairStep(pairRuleOf(), { ...market, atmValues: { ...market.atmValues, NIFTY } }),
  ).toBeUndefined();
  expect(
    decidePairStep(pairRuleOf(), { ...market, lotOf: (name) => (name === 'NIFTY' ? 65 : 0) }),
  ).toBeUndefined();
});
