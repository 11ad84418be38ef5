import type { UserSettings } from '../user/records';
import { isValidValue } from '../user/settingValues';
import { InstrumentIntervals, instrumentKeyMap } from './underlyings';

/** Makes the user's own strike intervals those of the whole page. */
export const followUserIntervals = (settings: UserSettings): void => {
  for (const [underlying, key] of Object.entries(instrumentKeyMap)) {
    if (isValidValue(settings[key])) InstrumentIntervals[underlying] = Number(settings[key]);
  }
};
