import { expect, test } from 'vitest';
import { chunkArray } from '../chunkArray';
import { buildRollingStrikeList } from './rollingStrikes';

test('a strangle chain goes outwards, any other shows both types at every strike', () => {
  const text = (mode: string) =>
    buildRollingStrikeList(24500, 'NIFTY', 2, mode).strikeArr.map(
      ({ strike, derivativeType }) => strike + derivativeType,
    );
  expect(text('strangle')).toEqual(['24500CE', '24500PE', '24550CE', '24450PE', '24600CE', '24400PE']);
  expect(text('straddle')).toEqual(
    [24400, 24450, 24500, 24550, 24600].flatMap((strike) => [`${strike}CE`, `${strike}PE`]),
  );
});

test.each([
  [undefined, 'NIFTY'],
  [Number.NaN, 'NIFTY'],
  [24500, ''],
])('no chain for %s of "%s"', (atm, underlying) => {
  expect(buildRollingStrikeList(atm, underlying, 2, 'straddle').strikeArr).toEqual([]);
});

test('cuts a list into pieces', () => {
  const pieces = chunkArray(
    Array.from({ length: 120 }, (_, item) => item),
    50,
  );
  expect(pieces.map((piece) => piece.length)).toEqual([50, 50, 20]);
  expect(pieces.flat()).toHaveLength(120);
  expect(chunkArray([], 50)).toEqual([]);
});
