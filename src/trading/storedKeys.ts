import { encipheredEntry, plainEntry } from '../model/storedKey';
import type { MovedStrike } from './records';

/** Whether the option chain shows its open-interest columns. */
export const storedOiFlag = encipheredEntry<boolean>('oiFlag');

/** Share of the positions that the bulk bar acts on: a percentage or "custom". */
export const storedExitPercentage = encipheredEntry<number | 'custom'>('exitPercentage');

export const storedCustomQtyValue = encipheredEntry<string>('customQtyValue');

export const storedMovedStrike = (tradingSymbol: string) =>
  encipheredEntry<MovedStrike>(`moveTo_${tradingSymbol}`);

/** Which expiries the positions screen shows: "UNDERLYING::DDMONYYYY" to shown or not. */
export const storedExpiryFilters = plainEntry<Record<string, boolean>>('position_expiry_filters');
