import { setting, type UserSettings } from '../../app';
import { DEFAULT_TICK_SIZE } from '../../model';
import { readQtyCode, type SlTargetQtyCode, type SlTargetRecord } from '../../rules';
import type { TableType } from '../../trading/records';

export type SlTargetKind = 'sl' | 'target';

/** Whether a text may stand in the field: a number, or the beginning of one. */
export const isPriceText = (text: string): boolean => /^(-?(\d+\.?\d*|\.\d+))?$/.test(text);

/** The level lies above the price: the stop loss of a sold position and the target of a bought one. */
const isAbovePrice = (kind: SlTargetKind, tableType: TableType): boolean =>
  (kind === 'sl') === (tableType === 'Sold');

/** What is wrong with a level; nothing when it holds. While the price is unknown its side cannot be. */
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

const settingsOf = {
  sl: { size: 'predefined_sl', type: 'sl_type', code: 'sl_quantity' },
  target: { size: 'predefined_target', type: 'target_type', code: 'target_quantity' },
} as const;

export const defaultCode = (kind: SlTargetKind, settings: UserSettings | null | undefined): SlTargetQtyCode =>
  setting(settings, settingsOf[kind].code);

/** Whether the settings hold a level for every new position. */
export const hasPredefined = (kind: SlTargetKind, settings: UserSettings | null | undefined): boolean =>
  setting(settings, settingsOf[kind].size) !== null;

/** The level that the settings give a position at this price. */
export const predefinedRecord = (
  kind: SlTargetKind,
  tableType: TableType,
  price: number,
  settings: UserSettings,
): SlTargetRecord => {
  const size = Math.abs(setting(settings, settingsOf[kind].size) ?? 0);
  const isShare = setting(settings, settingsOf[kind].type) === 'Percentage';
  const distance = isShare ? (price * size) / 100 : size;
  const level = Math.max(price + (isAbovePrice(kind, tableType) ? distance : -distance), 0);
  return {
    value: level === 0 ? null : level.toFixed(2),
    trailing: level !== 0 && kind === 'sl' && setting(settings, 'is_trailing'),
    isManual: true,
    qty: defaultCode(kind, settings),
  };
};

/** A quantity code with one of its two words changed. */
export const withWord = (
  code: SlTargetQtyCode | null | undefined,
  change: { fraction: string } | { action: string },
): SlTargetQtyCode => {
  const { fraction, action } = { ...readQtyCode(code), ...change };
  return `${fraction} ${action}`;
};
