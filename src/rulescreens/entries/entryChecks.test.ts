import { expect, test } from 'vitest';
import { followClock } from '../../model';
import type { AtmEntryRule, MultilegRule, TimeBasedEntryRule } from '../../rules';
import { validateAtmRule, validateMultilegRule, validateTimeEntryRow } from './entryChecks';

const strikes = { strikeType: '1', ceStrike: 'ATM', peStrike: 'ATM', orderSide: 'SELL' } as const;
const atm = { ...strikes, id: '1', entryType: 'ATM', quantity: 65, atmEntryPrice: '200' } as AtmEntryRule;

test.each<[Partial<AtmEntryRule>, object]>([
  [{ ceStrike: 'None' }, {}],
  [
    { ceStrike: 'None', peStrike: '0', quantity: 0, atmEntryPrice: '', orderSide: 'BUY' },
    {
      ceOrPe: 'At least one of CE or PE must be valid',
      quantity: 'Please enter a quantity',
      atmEntryPrice: 'Please enter a Buy price',
    },
  ],
  [
    { entryType: 'SPOT', orderSide: 'BUY' },
    { atmEntryPrice: 'Sell or Buy price cannot be the same with same Strike' },
  ],
  [{ strikeType: '2', ceStrike: '100', peStrike: '100' }, {}],
  [{ strikeType: '2', ceStrike: '1o0', peStrike: '' }, { ceOrPe: 'CE Premium must be a valid number' }],
  [{ entryType: 'SPOT', atmEntryPrice: '24,500' }, { atmEntryPrice: 'Spot Price must be a valid number' }],
])('an ATM row with %o', (fields, errors) => {
  const row = { ...atm, id: '2', ...fields };
  const premiumTwin = { ...atm, strikeType: '2', ceStrike: '100', peStrike: '100' } as const;
  expect(validateAtmRule(row, [atm, premiumTwin, row])).toEqual(errors);
});

test.each<[Partial<MultilegRule>, boolean, object]>([
  [{ strikeNumber: '9' }, false, {}],
  [{ strikeNumber: '10', quantity: 0 }, false, { strikeNumber: 'Please enter a strike number less than 10' }],
  [
    { strikeNumber: 'x', atmEntryPrice: 'y' },
    true,
    { strikeNumber: 'Please enter strike number', atmEntryPrice: 'Please enter a valid Entry Price' },
  ],
])('a multi-leg row with %o', (fields, needsPrice, errors) => {
  const row = { straddleStrike: 'ATM', quantity: 65, atmEntryPrice: '', ...fields } as MultilegRule;
  expect(validateMultilegRule(row, { needsPrice })).toEqual(errors);
});

test.each<[Partial<TimeBasedEntryRule>, string?]>([
  [{}, undefined],
  [
    { ceStrike: '0', peStrike: '', qty: 0 },
    'At least one valid CE or PE entry is required (cannot be both 0 or None).',
  ],
  [{ qty: '0' }, 'Quantity is required.'],
  [{ time: '12:59:59 PM' }, 'Time cannot be in the past.'],
  [{ strikeType: '2', ceStrike: '0', peStrike: 'x' }, 'PE Premium must be a valid number'],
])('a time row with %o', (fields, message) => {
  followClock({ time: new Date('2026-08-10T13:00:00').getTime(), at: 0, rate: 0 });
  expect(validateTimeEntryRow({ ...strikes, qty: '65', time: '01:00:01 PM', ...fields })).toBe(message);
});
