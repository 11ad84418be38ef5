import { expect, it } from 'vitest';
import { positionOf } from '../../rules/testing/positions';
import { arePutsFirst, buildPositionGridRows } from './positionRows';

const story = [
  positionOf('NIFTY 18AUG2026 PE 24400', -65),
  positionOf('NIFTY 18AUG2026 CE 24500', -75),
  positionOf('NIFTY 18AUG2026 CE 24700', -65),
  positionOf('NIFTY 18AUG2026 PE 24300', -65),
  positionOf('NIFTY 18AUG2026 CE 24600', 130),
  positionOf('NIFTY 18AUG2026 CE 24800', 0),
];
const strikes = (...terms: Parameters<typeof buildPositionGridRows>) =>
  buildPositionGridRows(...terms).map(
    ({ derivativeType, strikePrice }) => `${strikePrice} ${derivativeType}`,
  );

it('lists calls first and downwards, or puts first and upwards', () => {
  expect(strikes(story, 'Sold', false)).toEqual(['24700 CE', '24500 CE', '24400 PE', '24300 PE']);
  expect(strikes(story, 'Sold', true)).toEqual(['24300 PE', '24400 PE', '24500 CE', '24700 CE']);
  expect(strikes(story, 'Bought', false)).toEqual(['24600 CE']);
});

it('shows what is sold as negative and trades it as positive', () => {
  const row = buildPositionGridRows(story, 'Sold', false)[1];
  expect(row).toMatchObject({ expiry: '18 Aug', netQuantity: -75, actions: { netQuantity: 75 } });
});

it.each([
  [1, true],
  [-1, false],
  [undefined, false],
  ['asc', false],
])('takes a saved sort of %s for puts first: %s', (sort, expected) => {
  expect(
    arePutsFirst([
      { field: 'strikePrice', sort: 1 },
      { field: 'derivativeType', sort },
    ]),
  ).toBe(expected);
});
