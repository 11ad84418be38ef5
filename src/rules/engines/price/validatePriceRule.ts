import type { PositionsStoryRow, PriceRuleRow } from '../../../model';
import { PRICE_OPTIONS } from '../../records';

const rangeError = ({ from = '', to = '' }: PriceRuleRow): string | undefined => {
  if (!from.trim()) return 'Please select From strike';
  if (!to.trim()) return 'Please select To strike';
  return from === to ? 'From and To strike cannot be the same' : undefined;
};

const differenceError = (row: PriceRuleRow): string | undefined => {
  if (!row.ceStrike) return 'Please select a CE strike';
  if (!row.peStrike) return 'Please select a PE strike';
  if (!row.diffType) return 'Please select a difference type';
  const difference = Number(row.difference);
  if (!(difference > 0)) return 'Add a difference value greater than 0';
  return difference <= (row.currentDifference ?? 0)
    ? 'difference value should be greater than current difference'
    : undefined;
};

const boundError = (text: string, name: 'Upper' | 'Lower'): string | undefined => {
  if (Number(text) <= 0) return `Add a ${name.toLowerCase()} bound value greater than 0`;
  return Number.isFinite(Number(text)) ? undefined : `${name} bound must be a valid number`;
};

/** The first thing that is wrong with a row of the price form, given the shorts of the selected contract. */
export const validatePriceRule = (
  row: PriceRuleRow,
  shorts: readonly PositionsStoryRow[],
): string | undefined => {
  if (shorts.length === 0) return 'No Sell positions found for this instrument';
  if (row.selectedRollingOption === PRICE_OPTIONS.RANGE_CHECK) return rangeError(row);
  if (row.selectedRollingOption === PRICE_OPTIONS.DIFFERENCE) return differenceError(row);
  return boundError(row.upperBound, 'Upper') ?? boundError(row.lowerBound, 'Lower');
};
