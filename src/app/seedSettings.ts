import type { QueryClient } from '@tanstack/react-query';
import { InstrumentIntervals, instrumentKeyMap, isValidValue } from '../model';
import { userSettingsKey } from '../model/user/keys';
import type { UserSettings } from '../model/user/records';

/** Puts freshly loaded settings into force: in the cache, and as the strike intervals of the whole page. */
export const seedSettings = (cache: QueryClient, settings: UserSettings): void => {
  cache.setQueryData(userSettingsKey, settings);
  for (const [underlying, key] of Object.entries(instrumentKeyMap)) {
    if (isValidValue(settings[key])) InstrumentIntervals[underlying] = Number(settings[key]);
  }
};
