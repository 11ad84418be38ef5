import type { QueryClient } from '@tanstack/react-query';
import { followUserIntervals } from '../model';
import { userSettingsKey } from '../model/user/keys';
import type { UserSettings } from '../model/user/records';
import { beginWithRulesOfMode } from '../rules/page';

/** Puts freshly loaded settings into force: in the cache, and as the strike intervals of the whole page. */
export const seedSettings = (cache: QueryClient, settings: UserSettings): void => {
  cache.setQueryData(userSettingsKey, settings);
  followUserIntervals(settings);
  beginWithRulesOfMode(settings);
};
