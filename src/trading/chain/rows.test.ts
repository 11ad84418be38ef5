import { describe, expect, it } from 'vitest';
import { shortQuantity } from './PositionQtyDisplay';
import { followAtm } from './StraddleTable';
import { freezeStrangles } from './StrangleTable';
import { neighbourOf } from './selection';

const chain = { instrumentName: 'NIFTY', instrumentExpiry: '2026-12-29T14:30:00', displayRowMultiplier: 10 };

describe('the rows of the straddles', () => {
  const shown = followAtm(null, chain, 24_500);

  it.each([
    [24_550, 24_000],
    [24_401, 24_000],
    [24_600, 24_100],
    [24_400, 23_900],
  ])('begin, when the ATM strike moves from 24500 to %i, at %i', (atmPrice, first) => {
    const { strikes } = followAtm(shown, chain, atmPrice);
    expect([strikes.length, strikes[0], strikes[20]]).toEqual([21, first, first + 1000]);
  });

  it('go only when the pointer has left them', () => {
    const pointedAt = followAtm(shown, chain, 24_700, true);
    expect([pointedAt.strikes[0], pointedAt.strikes.at(-1)]).toEqual([24_000, 25_200]);
    expect(followAtm(pointedAt, chain, 24_650, true)).toBe(pointedAt);
    const left = followAtm(pointedAt, chain, 24_650);
    expect([left.strikes[0], left.strikes.length]).toEqual([24_150, 21]);
    expect(followAtm(left, chain, 24_650)).toBe(left);
  });

  it.each([
    { instrumentExpiry: '2027-03-30T14:30:00' },
    { displayRowMultiplier: 9 },
    { instrumentName: 'SENSEX' },
  ])('are chosen again for %j', (change) => {
    expect(followAtm(shown, { ...chain, ...change }, 24_550).atmPrice).toBe(24_550);
  });

  it('are none, and stay none, for an underlying that is no longer traded', () => {
    const old = { ...chain, instrumentName: 'OLDINDEX' };
    const none = followAtm(null, old, 0);
    expect(none.strikes).toEqual([]);
    expect(followAtm(none, old, 0)).toBe(none);
  });
});

describe('the rows of the strangles', () => {
  const three = { ...chain, displayRowMultiplier: 3 };
  const strikes = (pairs: { ceStrike: number; peStrike: number }[]) =>
    pairs.map(({ ceStrike, peStrike }) => [ceStrike, peStrike]);

  it('stay as they are once the ATM strike is known', () => {
    const before = freezeStrangles(null, three, 0);
    expect(strikes(before.pairs)).toEqual([
      [50, 50],
      [100, 100],
      [150, 150],
    ]);
    const known = freezeStrangles(before, three, 24_500);
    expect(strikes(known.pairs)).toEqual([
      [24_550, 24_450],
      [24_600, 24_400],
      [24_650, 24_350],
    ]);
    expect(freezeStrangles(known, three, 24_800)).toBe(known);
    expect(freezeStrangles(known, chain, 24_800).pairs[0]?.ceStrike).toBe(24_850);
  });
});

it.each([
  ['ArrowUp', 24_600, 'CE', '24550 CE'],
  ['ArrowUp', 24_550, 'CE', ''],
  ['ArrowDown', 24_450, 'PE', '24400 PE'],
  ['ArrowDown', 24_400, 'PE', ''],
  ['ArrowLeft', 24_400, 'PE', '24600 CE'],
  ['ArrowLeft', 24_600, 'CE', ''],
  ['ArrowRight', 24_600, 'CE', '24400 PE'],
  ['ArrowRight', 24_400, 'PE', ''],
  ['ArrowDown', 24_500, 'PE', ''],
] as const)('%s leads from %i %s to "%s"', (key, price, type, place) => {
  const rows = [
    { ceStrike: 24_550, peStrike: 24_450 },
    { ceStrike: 24_600, peStrike: 24_400 },
  ];
  const next = neighbourOf(rows, { price, type }, key);
  expect(next ? `${next.price} ${next.type}` : '').toBe(place);
});

it.each([
  [75, '75'],
  [9_999, '9999'],
  [10_000, '10K'],
  [12_345, '12.3K'],
])('shortens a held quantity of %i to %s', (quantity, text) => expect(shortQuantity(quantity)).toBe(text));
