import { expect, it } from 'vitest';
import { decidePress, type Lots } from './decidePress';

const size = 65;
const call = (strike: number) => `NIFTY 18AUG2026 CE ${strike}`;
const press = { side: 'BUY', tradingSymbol: call(24_500) } as const;

/** All in units: what the shown account and the primary hold of the option, and what each gets. */
interface Case {
  multiplier: number;
  rounding?: Lots['rounding'];
  held: number;
  heldByPrimary?: number;
  typed: number;
  units: number;
  unitsHere: number;
  isAlone?: boolean;
}

it.each<Case>([
  // The shown account's copy is what was typed.
  { multiplier: 2, held: 390, heldByPrimary: 195, typed: 130, units: 65, unitsHere: 130 },
  { multiplier: 0.5, held: 130, heldByPrimary: 260, typed: 65, units: 130, unitsHere: 65 },
  { multiplier: 0.7, held: 455, heldByPrimary: 650, typed: 65, units: 130, unitsHere: 65 },
  { multiplier: 3, held: 0, typed: 195, units: 65, unitsHere: 195 },
  // Where whole lots at the primary do not allow that, the order is smaller, but at least one lot there.
  { multiplier: 2, held: 390, heldByPrimary: 195, typed: 195, units: 65, unitsHere: 130 },
  { multiplier: 2, held: 390, heldByPrimary: 195, typed: 65, units: 65, unitsHere: 130 },
  { multiplier: 2, held: 130, heldByPrimary: 65, typed: 65, units: 65, unitsHere: 130 },
  // Rounded up, the copy is one lot larger; rounded down, there is no copy at all.
  { multiplier: 0.7, rounding: 'upper', held: 0, typed: 65, units: 130, unitsHere: 130 },
  { multiplier: 0.7, rounding: 'upper', held: 0, typed: 130, units: 130, unitsHere: 130 },
  // A press closes no more than is held, here or at the primary.
  { multiplier: 2, held: 390, heldByPrimary: 650, typed: 780, units: 195, unitsHere: 390 },
  { multiplier: 0.5, held: 65, heldByPrimary: 65, typed: 65, units: 65, unitsHere: 65 },
  // All here is all at the primary: of its 195 units an account at half size copies one lot, and none for the last.
  { multiplier: 0.5, held: 65, heldByPrimary: 195, typed: 65, units: 195, unitsHere: 65 },
  { multiplier: 0.5, held: 65, heldByPrimary: 260, typed: 65, units: 130, unitsHere: 65 },
  { multiplier: 2, held: 325, typed: 325, units: 195, unitsHere: 325 },
  // An exit of the primary's last lot would close all at the account, also what it holds beyond its copy.
  { multiplier: 2, held: 390, heldByPrimary: 65, typed: 65, units: 65, unitsHere: 65, isAlone: true },
  { multiplier: 1, held: 390, heldByPrimary: 130, typed: 325, units: 325, unitsHere: 325, isAlone: true },
  { multiplier: 2, held: 390, heldByPrimary: 65, typed: 390, units: 65, unitsHere: 390 },
  // Positions in which the primary has no part.
  { multiplier: 2, held: 390, heldByPrimary: 0, typed: 65, units: 65, unitsHere: 65, isAlone: true },
  { multiplier: 0, held: 130, heldByPrimary: 130, typed: 195, units: 130, unitsHere: 130, isAlone: true },
])(
  '$typed at an account of $held times $multiplier, with $heldByPrimary at the primary',
  ({ multiplier, rounding = 'lower', held, heldByPrimary, typed, units, unitsHere, isAlone = false }) => {
    const place = { terms: { multiplier }, heldByPrimary };
    const expected = { units, unitsHere, isAlone, isExit: held > 0 };
    expect(decidePress({ ...press, held, units: typed }, place, { size, rounding })).toMatchObject(expected);
  },
);

it.each([
  { what: 'an exit of all', typed: 390, unitsHere: 390, ownExit: 390 },
  { what: 'an exit of a part', typed: 260, unitsHere: 130 },
  { what: 'a move', typed: 390, target: call(24_550), unitsHere: 130 },
])(
  '$what of a row that shows more than copies can close: $unitsHere',
  ({ typed, target, unitsHere, ownExit }) => {
    const place = { terms: { multiplier: 1 }, heldByPrimary: 325, heldForCopies: 130 };
    const order = decidePress({ ...press, target, held: 390, units: typed }, place, {
      size,
      rounding: 'lower',
    });
    expect(order).toMatchObject({ isAlone: false, unitsHere });
    expect(order.beside?.units).toBe(ownExit);
  },
);

it('names the options of the account that is asked', () => {
  const lots = { size, rounding: 'lower' } as const;
  const move = { ...press, target: call(24_600), units: size, held: size };
  const place = { terms: { multiplier: 1, copy_to: 2 }, heldByPrimary: size };
  const atPrimary = { tradingSymbol: call(24_400), target: call(24_500) };
  expect(decidePress(move, place, lots)).toMatchObject(atPrimary);
  const { tradingSymbol, target } = move;
  expect(decidePress(move, { ...place, heldByPrimary: 0 }, lots)).toMatchObject({ tradingSymbol, target });
});
