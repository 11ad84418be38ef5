import type { LimitKind } from '../records';

const refusals = {
  SL: 'SL should be less then current MTM',
  Target: 'Target should be greater than current MTM',
};

/** A stop loss lies below the MTM of the moment, a target above it. Nothing for a level on its side. */
export const levelRefusal = (kind: LimitKind, level: number, mtm: number): string | undefined =>
  (kind === 'SL' ? level <= mtm : level >= mtm) ? undefined : refusals[kind];
