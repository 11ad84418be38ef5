import { ROLLING_OPTIONS, type RollingRule, type RollingRuleRow } from '../../records';
import { intervalOf } from '../heldPositions';

const { STRADDLE, STRANGLE, ALL, HALF_INTERVAL } = ROLLING_OPTIONS;

export interface RollingMarket {
  underlying: string;
  spot: number | undefined;
  syntheticFuture: number | undefined;
  /** The underlying's rules of the types "All" and "S 1/2". */
  rollingRules: readonly RollingRule[];
}

const strikeError = (row: RollingRuleRow): string | undefined => {
  if (row.selectedRollingOption === STRADDLE && !row.rollingStraddleStrike) return 'Please select a strike';
  if (row.selectedRollingOption !== STRANGLE) return undefined;
  if (!row.ceRollingStrangleStrike) return 'Please select a call strike';
  return row.peRollingStrangleStrike ? undefined : 'Please select a put strike';
};

const shiftError = ({ shiftingPoints }: RollingRuleRow, underlying: string): string | undefined => {
  if (!Number(shiftingPoints)) return 'Please Select Shifting Point';
  return Number(shiftingPoints) % intervalOf(underlying) ? 'Please Select Valid Shifting Point' : undefined;
};

const bandError = (row: RollingRuleRow, market: RollingMarket): string | undefined => {
  const isSpot = row.isSynth === 'Spot';
  // Without a synthetic futures price neither bound is refused for its side: no comparison with NaN is true.
  const price = isSpot ? (market.spot ?? 0) : (market.syntheticFuture ?? Number.NaN);
  const current = `current ${isSpot ? 'spot' : 'synthetic futures'} price`;
  const [upper, lower] = [Number(row.upperBound), Number(row.lowerBound)];
  if (!row.upperBound.trim()) return 'Please enter an upper bound';
  if (!Number.isFinite(upper)) return 'Upper bound must be a valid number';
  if (upper <= price) return `Upper bound should be greater than ${current}`;
  if (!row.lowerBound.trim()) return 'Please enter a lower bound';
  if (!Number.isFinite(lower)) return 'Lower bound must be a valid number';
  if (lower >= price) return `Lower bound should be less than ${current}`;
  if (lower >= upper) return 'Lower bound must be less than upper bound';
  return Number(row.nextInterval) < 0 ? 'Next Interval cannot be negative' : undefined;
};

const conflictError = (row: RollingRuleRow, { underlying, rollingRules }: RollingMarket) => {
  const { derivativeType: type = 'All', transType: side = 'All' } = row;
  const conflicts = ({ derivativeType = 'All', transType = 'All' }: RollingRule) =>
    (derivativeType === 'All' && transType === 'All') ||
    (type === 'All' && side === 'All') ||
    (transType === side && (derivativeType === type || [derivativeType, type].includes('All'))) ||
    (derivativeType === type && [transType, side].includes('All'));
  return rollingRules.some(conflicts)
    ? `Cannot add ${type}/${side} rule for ${underlying} because a conflicting rule already exists`
    : undefined;
};

/** The first thing that is wrong with a row of the rolling form; nothing when it may be stored. */
export const validateForm = (row: RollingRuleRow, market: RollingMarket): string | undefined => {
  const { underlying, rollingRules } = market;
  const isNew = !row.isDisabled;
  if (row.selectedRollingOption === HALF_INTERVAL) {
    return isNew && rollingRules.length > 0 ? `Rolling rule is already present for ${underlying}` : undefined;
  }
  const shift = isNew ? shiftError(row, underlying) : undefined;
  if (row.selectedRollingOption !== ALL) return strikeError(row) ?? shift ?? bandError(row, market);
  return bandError(row, market) ?? shift ?? (isNew ? conflictError(row, market) : undefined);
};
