import { storedExpiryFilters } from '../storedKeys';
import { getStoredValue, setLocalStorageData } from './storage';

/** Which contracts the positions screens show, by `getExpiryFilterKey`; a missing one is shown. */
export type ExpiryFilters = Record<string, boolean>;

/** An older form had one filter for a whole underlying. */
export const isLegacyExpiryFilterKey = (key: string): boolean => !key.includes('::');

export const loadExpiryFilters = (): ExpiryFilters =>
  Object.fromEntries(
    Object.entries(getStoredValue(storedExpiryFilters) ?? {}).filter(
      ([key]) => !isLegacyExpiryFilterKey(key),
    ),
  );

export const saveExpiryFilters = (filters: ExpiryFilters): void =>
  setLocalStorageData(storedExpiryFilters, filters);
