import { storedExpiryFilters } from '../storedKeys';
import { getStoredValue, setLocalStorageData } from './storage';

/** Which contracts the positions screens show, by `getExpiryFilterKey`. A contract that is missing here is shown. */
export type ExpiryFilters = Record<string, boolean>;

/** Whether the key comes from an older version, which had one filter for a whole underlying. */
export const isLegacyExpiryFilterKey = (key: string): boolean => !key.includes('::');

export const loadExpiryFilters = (): ExpiryFilters =>
  Object.fromEntries(
    Object.entries(getStoredValue(storedExpiryFilters) ?? {}).filter(
      ([key]) => !isLegacyExpiryFilterKey(key),
    ),
  );

export const saveExpiryFilters = (filters: ExpiryFilters): void =>
  setLocalStorageData(storedExpiryFilters, filters);
