import { diceFor } from '../src/rules/testing/common/dice';
import { faults, paperFaults, turns } from './breakHands';

export const CALL = 'NIFTY 11AUG2026 CE 24500';
export const PUT = 'NIFTY 11AUG2026 PE 24500';
/** The trader's quantity. Half of it is whole lots at every account. */
export const UNITS = 260;

export const MTM_FIELD = '.MuiCard-root input[aria-label="SL"][placeholder="Enter SL"]';
/** Where the trader sets each level, how far from the present value, and where the index is once that is passed. */
export const levels = {
  'stop loss': { field: '.ag-row.CE [aria-label="SL"]', away: 20, passedAt: 24_620, closes: [CALL] },
  target: { field: '.ag-row.CE [aria-label="Target"]', away: -20, passedAt: 24_380, closes: [CALL] },
  'MTM stop loss': { field: MTM_FIELD, away: -3000, passedAt: 24_700, closes: [CALL, PUT] },
};

const drawCourse = (seed: number) => {
  const { pick, chance, between } = diceFor('breaks', seed);
  const names = Object.keys(turns);
  return {
    level: pick(Object.keys(levels) as (keyof typeof levels)[]),
    fault: pick(Object.keys(faults)),
    turn: names[seed % names.length]!,
    family: [between(1, 2), pick([3, 4, 5, 7, 8, 9])],
    /** The account whose broker is at fault. */
    hit: between(0, 2),
    lasts: between(6, 20) * 1000,
    passesAfter: between(0, 60) * 100,
    turnsAfter: between(0, 90) * 100,
    isSlowToLoad: chance(0.6),
    /** How long after the page has begun to load the trader presses "Refresh" once more. */
    refreshesAfter: chance(0.4) ? between(0, 30) * 100 : undefined,
  };
};

/** The seed chooses the turn, dice the rest. What came later has dice of its own: the scenes of CI stay the same. */
export const drawScene = (seed: number) => {
  const course = drawCourse(seed);
  const { chance, pick } = diceFor('wider breaks', seed);
  const isPlain = chance(0.3);
  const isPaper = !isPlain && chance(0.25);
  const isHalf = !isPlain && chance(0.6) && course.level !== 'MTM stop loss';
  return {
    ...course,
    /** The share of its positions that the level closes. */
    share: isHalf ? 0.5 : 1,
    /** The exits have a limit. */
    isProtected: !isPlain && chance(0.5),
    isPaper,
    ...(isPaper && { fault: pick(Object.keys(paperFaults)) }),
  };
};
export type Drawn = ReturnType<typeof drawScene>;
