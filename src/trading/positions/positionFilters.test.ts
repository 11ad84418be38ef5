import { expect, it } from 'vitest';
import { positionOf } from '../../rules/testing/positions';
import {
  heldUnderlyings,
  type ShownPositions,
  showEverything,
  stateOfAll,
  stateOfUnderlying,
  switchAll,
  switchExpiry,
  switchUnderlying,
  withHeld,
} from './positionFilters';

const held = heldUnderlyings([
  positionOf('SENSEX 20AUG2026 CE 80000', 0),
  positionOf('NIFTY 27MAR2026 CE 24500', -65),
  positionOf('NIFTY 03APR2026 PE 24500', 65),
  positionOf('NIFTY 27MAR2026 PE 24400', 65),
]);
const [sensex, nifty] = held as [(typeof held)[0], (typeof held)[0]];
const everything = showEverything(held);
const MARCH = 'NIFTY::27MAR2026';
const APRIL = 'NIFTY::03APR2026';

it('lists what the account holds or has closed, expiries in the order of their text', () => {
  expect(
    held.map(({ instrument, expiries }) => [instrument, ...expiries.map(({ expiry }) => expiry)]),
  ).toEqual([
    ['SENSEX', '20AUG2026'],
    ['NIFTY', '03APR2026', '27MAR2026'],
  ]);
});

it('adds what is new as shown, and drops the older form of the keys', () => {
  const stored = { instrumentFilters: { NIFTY: false }, expiryFilters: { NIFTY: false, [MARCH]: false } };
  const { instrumentFilters, expiryFilters } = withHeld(stored, held);
  expect(instrumentFilters).toMatchObject({ NIFTY: false, SENSEX: true, BANKNIFTY: true });
  expect(expiryFilters).toEqual({ 'SENSEX::20AUG2026': true, [APRIL]: true, [MARCH]: false });
});

const boxes = (shown: ShownPositions) => [stateOfAll(shown, held), stateOfUnderlying(shown, nifty)];
const oneHidden = switchExpiry(everything, MARCH);
const bothHidden = switchExpiry(oneHidden, APRIL);
const niftyHidden = switchUnderlying(everything, nifty);
it.each([
  ['all is shown', everything, ['on', 'on']],
  ['one expiry is hidden', oneHidden, ['mixed', 'mixed']],
  ['each expiry of an underlying is hidden', bothHidden, ['mixed', 'on']],
  ['the underlying is hidden', niftyHidden, ['mixed', 'off']],
  ['the underlying is shown again', switchUnderlying(niftyHidden, nifty), ['on', 'on']],
  ['everything is hidden', switchAll(everything, held), ['off', 'off']],
  ['everything is switched on from a part', switchAll(oneHidden, held), ['on', 'on']],
])('ticks the boxes when %s', (_when, shown, expected) => {
  expect(boxes(shown)).toEqual(expected);
});

it('hides and shows the expiries along with their underlying', () => {
  expect(niftyHidden.expiryFilters).toEqual({ 'SENSEX::20AUG2026': true, [APRIL]: false, [MARCH]: false });
  expect(switchUnderlying(everything, sensex).instrumentFilters.BANKNIFTY).toBe(true);
  expect(Object.values(switchAll(everything, held).instrumentFilters)).not.toContain(true);
});
