import { expect, test } from 'vitest';
import { defaultContractExpirations as contracts } from '../../model';
import type { PremiumRule } from '../../rules';
import { premiumRuleOf } from '../../rules/testing/steppingRules';
import { calculateChurningPnl } from './churningPnl';
import { addRuleError, validateActiveRule, withTypedLevels } from './premiumChecks';
import {
  blankFields,
  formOfRule,
  type LegRow,
  type PremiumFields,
  ruleOfForm,
  symbolOf,
} from './premiumDrafts';
import { type Level, premiumScreens } from './premiumScreens';

type Name = keyof typeof premiumScreens;

const rowOf = (fields: Partial<LegRow> = {}): LegRow => {
  const row = {
    ...premiumScreens.ratio.defaultLeg,
    instrumentName: 'NIFTY',
    instrumentExpiry: '2026-08-18T14:30:00',
    ratio: '2',
    ...fields,
  };
  return { ...row, tradingSymbol: symbolOf(row, 24_500) };
};

test.each<[Partial<LegRow>, string, number, number]>([
  [{ strike: 'OTM+2' }, 'NIFTY 18AUG2026 CE 24600', 100, 390],
  [{ strike: 'OTM+2', derivativeType: 'PE', ratio: '1' }, 'NIFTY 18AUG2026 PE 24400', -100, 195],
  [{ strike: 'ITM-2', derivativeType: 'PE' }, 'NIFTY 18AUG2026 PE 24600', 100, 390],
  [
    { strike: 'ITM-1', instrumentName: 'SENSEX', instrumentExpiry: '2026-08-13T00:00:00' },
    'SENSEX 13AUG2026 CE 24400',
    -100,
    120,
  ],
  [{ strike: '25000', strikeType: '2', ratioOf: 'ratioB' }, 'NIFTY 18AUG2026 CE 25000', 25_000, 390],
])('the row %o is stored as %s, and cloned back', (fields, tradingSymbol, strike, qty) => {
  const form = {
    rows: [rowOf(fields)],
    fields: { ...blankFields, lots: '3', ratioA: '2', ratioB: '2', average: '5' },
  };
  const rule = ruleOfForm(premiumScreens.ratio, form, -20, contracts);
  expect(rule).toMatchObject({
    formData: [{ tradingSymbol, strike, qty }],
    stopLoss: null,
    average: 5,
    qty: '3',
  });
  expect(formOfRule(rule, contracts)).toMatchObject(form);
});

const ZERO_STOP = 'A stop loss of 0 never acts. Leave it empty, or enter another value.';
const filled = { entryPrice: '110', stopLoss: '150', average: '10', multiplier: '1' };
test.each<[Name, Partial<PremiumFields>, number, string?]>([
  ['calendar', {}, 0, 'Net Premium is required.'],
  ['calendar', {}, -5, undefined],
  ['calendar', { entryPrice: '' }, 100, 'entryPrice is required.'],
  ['calendar', { stopLoss: 'x' }, 100, 'entryPrice should be greater than netPremium.'],
  ['calendar', { ...filled, stopLoss: '99' }, 100, 'sl should be greater than netPremium.'],
  ['calendar', { ...filled, target: '101' }, 100, 'target should be less than netPremium.'],
  ['calendar', { ...filled, stopLoss: '15o' }, 100, 'SL must be a valid number'],
  ['calendar', { ...filled, average: '0', multiplier: '-65' }, 100, 'Avg Qty must be greater than 0'],
  ['ratio', { ...filled, ratioB: '-1' }, 100, 'Ratio must be greater than 0'],
  ['ratio', filled, 100, 'ratio is required.'],
  ['ratio', { ...filled, multiplier: '' }, 100, 'Avg lots is required.'],
  ['ratio', { ...filled, stopLoss: '0' }, -20, ZERO_STOP],
  ['churning', { entryPrice: '110' }, 100, 'sl is required.'],
  ['churning', { ...filled, stopLoss: '99', multiplier: '' }, 100, 'Avg lots is required.'],
  ['churning', { ...filled, average: '0' }, 100, 'Avg must be greater than 0'],
  ['churning', { ...filled, stopLoss: '0.0' }, -20, ZERO_STOP],
])('a %s form with %o at a premium of %d', (name, fields, premium, message) => {
  const form = { rows: [rowOf(), rowOf({ ratio: '' })], fields: { ...blankFields, ...fields } };
  expect(addRuleError(premiumScreens[name], form, premium)).toBe(message);
});

test.each<[Name, Partial<PremiumRule>, Partial<Record<Level, string>>, string?]>([
  ['calendar', {}, { entryPrice: '' }, 'entryPrice is required.'],
  ['calendar', {}, { stopLoss: '95' }, 'sl should be greater than netPremium and entryPrice.'],
  ['calendar', { currentPremium: 120 }, {}, 'entryPrice should be greater than netPremium.'],
  ['calendar', { currentPremium: 120, isEntryDone: true }, { entryPrice: 'x', stopLoss: '' }, undefined],
  [
    'calendar',
    { currentPremium: 120, isEntryDone: true },
    { target: '110' },
    'target should be less than netPremium and entryPrice.',
  ],
  ['ratio', {}, { stopLoss: '1,50' }, 'Stop Loss must be a valid number'],
  [
    'ratio',
    { entryPrice: 0, currentPremium: 5, target: 0, isEntryDone: true },
    { stopLoss: '20' },
    undefined,
  ],
  ['ratio', { entryPrice: -10, currentPremium: -20, stopLoss: 0, target: 0 }, { average: '5' }, undefined],
  ['ratio', { entryPrice: -10, currentPremium: -20, target: 0 }, { stopLoss: '0' }, ZERO_STOP],
  ['ratio', {}, { average: '5', multiplier: '' }, 'Avg Multiplier is required.'],
  ['ratio', { isEntryDone: true, multiplier: null }, { average: '5' }, undefined],
  ['churning', {}, { average: '' }, 'Avaerage must be greater than 0'],
])('a listed %s rule with %o, into which %o is typed', (name, fields, typed, message) => {
  const screen = premiumScreens[name];
  const rule = withTypedLevels(screen, premiumRuleOf(fields), typed);
  expect(validateActiveRule(screen, rule, typed)).toBe(message);
});

test.each([
  [125, 1, { pnlPoints: -330, pnlMoney: -330 * 65, finalLots: 12, stepsUp: 3 }],
  [70, 1, { pnlPoints: 60, finalLots: 7, stepsDown: 3 }],
  [75, 1, { pnlPoints: 70, finalLots: 8, stepsDown: 3, breakdown: { realizedPts: 30, unrealizedPts: 40 } }],
  [0, 2, { pnlPoints: 1100, initialLots: 20, finalLots: 0 }],
  [100, 1, { pnlPoints: 0, pnlMoney: 0, finalLots: 10, stepsUp: 0 }],
  [100, 0, undefined],
])('a churning position from 100, valued at %d with %d lots a step', (price, multiplier, expected) => {
  const result = calculateChurningPnl({ entryPrice: 100, price, average: 10, multiplier, lotSize: 65 });
  expect(result).toEqual(expected && expect.objectContaining(expected));
});
