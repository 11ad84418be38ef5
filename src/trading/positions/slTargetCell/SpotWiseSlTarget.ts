import type { PositionGridRow } from '../../records';

/** The cell in which a position's stop loss and target on the level of its underlying are set. */
export const SpotWiseSlTarget = (_: { data: PositionGridRow }) => null;
