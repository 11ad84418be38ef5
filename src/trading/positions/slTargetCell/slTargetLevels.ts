import { DEFAULT_TICK_SIZE, setting, type UserSettings } from '../../../model';
import type { SlTargetQtyCode } from '../../../orderupdates';
import type { SlTargetKind } from '../../../orderupdates/page';
import { readQtyCode } from '../../../rules';
import type { TableType } from '../../records';

/** Whether a text may stand in the field: a number, or the beginning of one. */
export const isPriceText = (text: string): boolean => /^(\.|-?(\d+\.?\d*|\.\d+))?$/.test(text);

/** Whether the level lies above the price, as for the stop loss of a sold position and the target of a bought one. */
const isAbovePrice = (kind: SlTargetKind, tableType: TableType): boolean =>
  (kind === 'sl') === (tableType === 'Sold');

/** What is wrong with a level; nothing when it is right. A level may lie on either side of an unknown price. */
export const refusalOf = (
  kind: SlTargetKind,
  tableType: TableType,
  level: number,
  price: number | undefined,
): string | undefined => {
  const ticks = level / DEFAULT_TICK_SIZE;
  if (Math.abs(ticks - Math.round(ticks)) > 0.000001) return 'Price must be a multiple of 0.05';
  const isAbove = isAbovePrice(kind, tableType);
  if (price === undefined || (isAbove ? level > price : level < price)) return undefined;
  const name = kind === 'sl' ? 'SL' : 'Target';
  return `${name} value should be ${isAbove ? 'greater' : 'less'} than current LTP`;
};

export const defaultCode = (kind: SlTargetKind, settings: UserSettings | null | undefined): SlTargetQtyCode =>
  setting(settings, kind === 'sl' ? 'sl_quantity' : 'target_quantity');

/** A quantity code with one of its two words changed. */
export const withWord = (
  code: SlTargetQtyCode | null | undefined,
  change: { fraction: string } | { action: string },
): SlTargetQtyCode => {
  const { fraction, action } = { ...readQtyCode(code), ...change };
  return `${fraction} ${action}`;
};
