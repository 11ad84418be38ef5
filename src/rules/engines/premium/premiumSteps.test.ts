import { describe, expect, test } from 'vitest';
import type { PremiumRule } from '../../records';
import { premiumLegOf, premiumRuleOf, stepMarket } from '../../testing/steppingRules';
import { premiumKinds } from './premiumKinds';
import { decidePremiumSteps, netPremium } from './premiumSteps';

type Case = [
  string,
  Partial<PremiumRule>,
  premium: number,
  steps: string[],
  change?: Partial<PremiumRule> | null,
];

const entered = { isEntryDone: true };
const averaged = { isEntryDone: true, lastAvaragePoint: 120, avarageCount: 2 };

const calendar: Case[] = [
  ['waits at its entry price', {}, 100, []],
  ['enters above it, and no more in that pass', {}, 160, ['entry SELL 130'], entered],
  ['waits at the next level', entered, 110, []],
  ['averages above it', entered, 135, ['averaging SELL 65'], { lastAvaragePoint: 110, avarageCount: 1 }],
  [
    'takes a last level of 0 for one',
    { ...averaged, lastAvaragePoint: 0, target: null },
    11,
    ['averaging SELL 65'],
  ],
  ['does not average at its stop loss', entered, 150, []],
  ['does not average by a step below 0', { ...entered, average: -5 }, 120, []],
  ['does not average without a quantity', { ...entered, multiplier: null }, 120, []],
  ['books', averaged, 109, ['booking BUY 65'], { lastAvaragePoint: 110, avarageCount: 1 }],
  ['books nothing of the entry', { ...entered, lastAvaragePoint: 100, avarageCount: 0 }, 80, []],
  ['books only when asked to', { ...averaged, bookProfit: false }, 109, []],
  ['leaves at the stop loss', averaged, 151, ['stop loss BUY 260'], null],
  ['books nothing after that', { ...averaged, stopLoss: 105 }, 106, ['stop loss BUY 260'], null],
  ['leaves with the lots that it sent', { ...averaged, multiplier: 120 }, 151, ['stop loss BUY 260']],
  [
    'books and leaves after a gap',
    averaged,
    69,
    ['booking BUY 65', 'target BUY 195'],
    { isEntryDone: false, avarageCount: 0 },
  ],
  ['has no level of 0', { ...entered, stopLoss: 0, target: 0, average: 0 }, -5, []],
];

const ratioRule = {
  formData: [
    premiumLegOf({ ratio: '2', qty: 390 }),
    premiumLegOf({ ratio: '1', qty: 195, orderSide: 'BUY' }),
  ],
  multiplier: 2,
};
const ratio: Case[] = [
  ['enters', {}, 101, ['entry SELL 390, BUY 195']],
  ['averages by lots and ratio', entered, 111, ['averaging SELL 260, BUY 130']],
  [
    'leaves with every step',
    { ...averaged, bookProfit: false },
    69,
    ['target BUY 910, SELL 455'],
    { isEntryDone: false },
  ],
];

const churningRule = { multiplier: 1, lotSize: 65, bookProfit: false };
const held = { isEntryDone: true, entryQuantity: 260 };
const churning: Case[] = [
  ['is sized from the premium', {}, 110, ['entry SELL 260'], { entryQuantity: 260 }],
  ['sends nothing without a step', { average: 0 }, 110, ['entry ']],
  ['counts its orders', { ...held, totalOrderCount: 4 }, 111, ['averaging SELL 65'], { totalOrderCount: 5 }],
  ['books below its entry', held, 89, ['booking BUY 65'], { lastAvaragePoint: 90, avarageCount: -1 }],
  ['leaves with what it entered with', { ...held, avarageCount: -1 }, 151, ['stop loss BUY 195'], null],
  ['leaves by the formula when that is not known', entered, 151, ['stop loss BUY 195']],
  ['ends at its target', held, 69, ['booking BUY 65', 'target BUY 195'], null],
  ['never trades past flat', { ...held, avarageCount: -4 }, 69, ['target '], null],
];

describe.each([
  ['calendar', {}, calendar],
  ['ratio', ratioRule, ratio],
  ['churning', churningRule, churning],
] as const)('a %s rule', (name, own, cases) => {
  test.each(cases.map((each) => [each[0], each] as const))(
    '%s',
    (_, [, fields, currentPremium, expected, change]) => {
      const rule = premiumRuleOf({ ...own, ...fields, currentPremium });
      const steps = decidePremiumSteps({ kind: premiumKinds[name], rule, market: stepMarket() });
      expect(
        steps.map(
          (step) => `${step.name} ${step.orders.map((leg) => `${leg.action} ${leg.netQuantity}`).join(', ')}`,
        ),
      ).toEqual(expected);
      if (change !== undefined)
        expect(steps.at(-1)?.change).toEqual(change && expect.objectContaining(change));
    },
  );
});

test('the net premium weighs each leg by its ratio, without a tail that would pass a level', () => {
  const legs = [
    { orderSide: 'SELL', ratio: '3', price: 0.1 },
    { orderSide: 'BUY', ratio: '', price: 0.2 },
  ] as const;
  expect(netPremium(legs, ({ price }) => price)).toBe(0.1);
});
