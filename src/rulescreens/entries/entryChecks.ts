import { now, timeToday } from '../../model';
import {
  type AtmEntryRule,
  isValidStrikeValue,
  type MultilegRule,
  readNumber,
  STRIKE_TYPES,
  type StrikeChoice,
  type TimeBasedEntryRule,
} from '../../rules';
import { unlessNumber } from '../fields/numberChecks';

const hasLeg = ({ ceStrike, peStrike }: StrikeChoice) =>
  isValidStrikeValue(ceStrike) || isValidStrikeValue(peStrike);

const premiumError = ({ strikeType, ceStrike, peStrike }: StrikeChoice) =>
  strikeType === STRIKE_TYPES.PREMIUM
    ? (unlessNumber('CE Premium', ceStrike) ?? unlessNumber('PE Premium', peStrike))
    : undefined;

export type AtmErrors = Partial<Record<'ceOrPe' | 'quantity' | 'atmEntryPrice', string>>;

export const priceLabelOf = ({ entryType }: AtmEntryRule) =>
  entryType === 'SPOT' ? 'Spot Price' : 'Entry Price';

const atmPriceError = (row: AtmEntryRule, rows: readonly AtmEntryRule[]): string | undefined => {
  if (readNumber(row.atmEntryPrice) === undefined) {
    return `Please enter a ${row.orderSide === 'BUY' ? 'Buy' : 'Sell'} price`;
  }
  const isTwin = (other: AtmEntryRule) =>
    other.id !== row.id &&
    (['strikeType', 'ceStrike', 'peStrike', 'atmEntryPrice'] as const).every(
      (field) => other[field] === row[field],
    );
  if (row.strikeType === STRIKE_TYPES.OFFSET && rows.some(isTwin))
    return 'Sell or Buy price cannot be the same with same Strike';
  return unlessNumber(priceLabelOf(row), row.atmEntryPrice);
};

export const validateAtmRule = (row: AtmEntryRule, rows: readonly AtmEntryRule[]): AtmErrors => ({
  ceOrPe: hasLeg(row) ? premiumError(row) : 'At least one of CE or PE must be valid',
  quantity: row.quantity ? undefined : 'Please enter a quantity',
  atmEntryPrice: atmPriceError(row, rows),
});

export type MultilegErrors = Partial<
  Record<'straddleStrike' | 'strikeNumber' | 'quantity' | 'atmEntryPrice', string>
>;

const ladderError = ({ straddleStrike, strikeNumber, quantity }: MultilegRule): MultilegErrors => {
  if (!straddleStrike) return { straddleStrike: 'Please enter a Straddle Strike' };
  if (!(Number(strikeNumber) > 0)) return { strikeNumber: 'Please enter strike number' };
  if (Number(strikeNumber) >= 10) return { strikeNumber: 'Please enter a strike number less than 10' };
  return quantity ? {} : { quantity: 'Please enter a quantity' };
};

export const validateMultilegRule = (
  row: MultilegRule,
  { needsPrice }: { needsPrice: boolean },
): MultilegErrors => ({
  ...ladderError(row),
  ...(needsPrice && !readNumber(row.atmEntryPrice) && { atmEntryPrice: 'Please enter a valid Entry Price' }),
});

export const validateTimeEntryRow = (row: Omit<TimeBasedEntryRule, 'id'>): string | undefined => {
  if (!hasLeg(row)) return 'At least one valid CE or PE entry is required (cannot be both 0 or None).';
  if (!Number(row.qty)) return 'Quantity is required.';
  return timeToday(row.time) < now() ? 'Time cannot be in the past.' : premiumError(row);
};
