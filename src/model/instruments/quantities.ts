import type { QueryClient } from '@tanstack/react-query';
import { userSettingsKey } from '../user/keys';
import { isOn } from '../user/settingValues';

/**
 * The quantity in whole lots, its sign dropped: up or down as the user has set it, but never below one lot.
 * A quantity of 0 gives one lot too, so whoever may have 0 tests for it first.
 */
export const findNearestMultiple = (cache: QueryClient, quantity: number, lot: number): number => {
  if (!lot) return 0;
  const lots = Math.abs(Math.round(quantity) || 0) / lot;
  const whole = isOn(cache.getQueryData(userSettingsKey)?.quantity_mode) ? Math.ceil(lots) : Math.floor(lots);
  return Math.round(Math.max(whole, 1) * lot) || 0;
};
