import type { AccountMtm } from '../../execution';
import { isMarketOpen } from '../../marketdata/page';
import type { LimitKind } from '../records';

const refusals = {
  SL: 'SL should be less then current MTM',
  Target: 'Target should be greater than current MTM',
};

/** Says why a level on the MTM is not taken. */
export const MTM_MISSING = 'Current MTM not available. Please wait for data.';

/**
 * The MTM with which a new level is compared; nothing while the market is open and the MTM is unknown. While the market
 * is closed, an unknown MTM counts as 0.
 */
export const mtmForLevels = ({ data, isUnknown }: AccountMtm = { data: 0 }): number | undefined =>
  isUnknown && isMarketOpen() ? undefined : data;

/** Why a level is refused, if it is. A stop loss has to lie below the MTM of the moment, a target above it. */
export const levelRefusal = (
  kind: LimitKind,
  level: number,
  mtm: ReturnType<typeof mtmForLevels>,
): string | undefined => {
  if (mtm === undefined) return MTM_MISSING;
  return (kind === 'SL' ? level <= mtm : level >= mtm) ? undefined : refusals[kind];
};
