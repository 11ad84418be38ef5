import type { QueryClient } from '@tanstack/react-query';
import { userSettingsKey } from '../user/keys';
import type { UserSettings } from '../user/records';
import { isOn } from '../user/settingValues';
import { setting } from '../user/userSettings';

/**
 * The quantity in whole lots, without its sign and never below one lot. A quantity of 0 also gives one lot, so callers
 * that may have 0 test for it first.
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

/** A typed order quantity as the program accepts it: in whole lots, and no more than the user's maximum. */
export const allowedQuantity = (cache: QueryClient, quantity: number, lot: number): number => {
  const maximum = setting(cache.getQueryData(userSettingsKey), 'max_quantity') ?? Number.POSITIVE_INFINITY;
  const whole = findNearestMultiple(cache, quantity, lot);
  return whole > maximum ? Math.floor(maximum / lot) * lot : whole;
};
