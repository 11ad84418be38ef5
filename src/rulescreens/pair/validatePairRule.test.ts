import { expect, test } from 'vitest';
import type { PairRule } from '../../rules';
import { pairRuleOf } from '../../rules/testing/steppingRules';
import { type PairErrors, validatePairRule } from './validatePairRule';

test.each<[Partial<PairRule>, number, PairErrors]>([
  [{ entryPrice: '701', sl: '', target: '0' }, 700, {}],
  [{ entryPrice: '700' }, 700, { entryPrice: 'Entry Price should be greater than diff. value' }],
  [
    { sl: '740', target: '760' },
    700,
    { sl: 'SL should be greater than Entry Price', target: 'Target should be less than Entry Price' },
  ],
  [{ sl: '1000', target: '720' }, 700, { target: 'Target should be less than diff. value' }],
  [{ isEntryDone: true, sl: '740', target: '600' }, 720, {}],
  [{ isEntryDone: true, sl: '800' }, 800, { sl: 'SL should be greater than diff. value' }],
  [{}, 0, { predictedAtm: 'Wait for diff. value to be calculated' }],
  [
    { predictedAtm: '', entryPrice: 'x' },
    0,
    { predictedAtm: 'Add Predicted Atm', entryPrice: 'Entry Price' },
  ],
  [
    { sl: '8o0', average: '0' },
    700,
    { sl: 'SL must be a valid number', average: 'Average must be greater than 0' },
  ],
])('a pair rule with %o at a difference of %d', (fields, difference, errors) => {
  expect(validatePairRule(pairRuleOf(fields), difference)).toEqual(errors);
});
