import type { QueryClient } from '@tanstack/react-query';
import { userSettingsKey } from '../user/keys';
import type { UserSettings } from '../user/records';
import { isOn } from '../user/settingValues';
import { setting } from '../user/userSettings';

/**
 * The quantity in whole lots, its sign dropped, and never below one lot. A quantity of 0 gives one lot too, so
 * whoever may have 0 tests for it first.
 */
export const roundToLot = (mode: 'upper' | 'lower', quantity: number, lot: number): number => {
  if (!lot) return 0;
  const lots = Math.abs(Math.round(quantity) || 0) / lot;
  const whole = mode === 'upper' ? Math.ceil(lots) : Math.floor(lots);
  return Math.round(Math.max(whole, 1) * lot) || 0;
};

export const roundingOf = (settings: UserSettings | null | undefined): 'upper' | 'lower' =>
  isOn(settings?.quantity_mode) ? 'upper' : 'lower';

/** The quantity in whole lots, up or down as the user has set it. */
export const findNearestMultiple = (cache: QueryClient, quantity: number, lot: number): number =>
  roundToLot(roundingOf(cache.getQueryData(userSettingsKey)), quantity, lot);

/** What becomes of a typed order quantity: whole lots, and no more than the user's maximum. */
export const allowedQuantity = (cache: QueryClient, quantity: number, lot: number): number => {
  const maximum = setting(cache.getQueryData(userSettingsKey), 'max_quantity') ?? Number.POSITIVE_INFINITY;
  const whole = findNearestMultiple(cache, quantity, lot);
  return whole > maximum ? Math.floor(maximum / lot) * lot : whole;
};
