import { expect, it } from 'vitest';
import type { CustomOrderLeg } from '../../execution';
import type { LegScreen } from '../records';
import { defaultLeg, updateCustomOrderLeg, validateCustomOrderLegs } from './legs';

type Fields = Partial<CustomOrderLeg>;
const NEAR = '2026-08-11T14:30:00';
const FAR = '2026-08-25T14:30:00';
const NO_STRIKE = 'Please Select a strike!';
const NO_PRICE = 'Limit Price/Market Protection is required';
const WIDE = 'Market Protection % should be lesser or equal to 50.';
const legOf = (fields: Fields) => ({ ...defaultLeg(NEAR), strike: 24_500, ...fields });

it.each<[Fields, Fields, Fields]>([
  [
    { orderType: 'Limit', limitPrice: 120 },
    { orderType: 'Market Protection' },
    { limitPrice: 120, limitError: WIDE },
  ],
  [{ orderType: 'Market Protection', limitError: 'old' }, { limitPrice: 50 }, { limitError: '' }],
  [{ orderType: 'Limit', limitError: NO_PRICE }, { limitPrice: 120 }, { limitError: '' }],
  [{ orderType: 'Limit', limitPrice: 120 }, { orderType: 'Market' }, { limitPrice: '' }],
  [{ strike: '' }, { type: 'Buy' }, { strikeError: NO_STRIKE }],
])('%o edited to %o', (leg, change, outcome) => {
  expect(updateCustomOrderLeg(legOf(leg), change)).toMatchObject(outcome);
});

const listed = [24_500, 24_550];
it.each<[string, LegScreen, number[], Fields[], string]>([
  ['no strike', 'prebuilt', listed, [{ strike: '' }], NO_STRIKE],
  ['a strike that the far month lacks', 'prebuilt', listed, [{ strike: 24_550, expiry: FAR }], NO_STRIKE],
  ['a strategy without a strike list', 'prebuilt', [], [{}], ''],
  ['a custom order without one', 'custom', [], [{}], NO_STRIKE],
  ['no price', 'custom', listed, [{ orderType: 'Market Protection' }], NO_PRICE],
  ['a wide protection', 'custom', listed, [{ orderType: 'Market Protection', limitPrice: 120 }], WIDE],
  [
    'a template leg against an edited one',
    'prebuilt',
    listed,
    [{ strike: '24500' }, { type: 'Buy' }],
    'opposite',
  ],
  ['a calendar, and a leg twice', 'prebuilt', listed, [{}, {}, { type: 'Buy', expiry: FAR }], ''],
])('the check of %s', (_, screen, strikes, legs, fault) => {
  const strikesOf = (expiry: string) => (expiry === FAR ? [24_500] : strikes);
  const check = validateCustomOrderLegs(legs.map(legOf), { strikes, strikesOf }, screen);
  const { strikeError, limitError } = check.updatedOrders[0]!;
  expect(check.hasValidationError).toBe(fault !== '');
  if (fault) expect(check.hasOppositeLegs ? 'opposite' : strikeError || limitError).toBe(fault);
});
