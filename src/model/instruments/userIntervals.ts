import type { UserSettings } from '../user/records';
import { setting } from '../user/userSettings';
import { InstrumentIntervals, instrumentKeyMap, originalInstrumentIntervals } from './underlyings';

/** Applies the user's own strike intervals to the whole page. */
export const followUserIntervals = (settings: UserSettings): void => {
  for (const [underlying, key] of Object.entries(instrumentKeyMap)) {
    const interval = setting(settings, key);
    if (interval) InstrumentIntervals[underlying] = interval;
  }
};

/** Whether the edit changes a strike interval to one that this page does not use yet. */
export const bringsOtherInterval = (saved: UserSettings, edited: UserSettings): boolean =>
  Object.entries(instrumentKeyMap).some(([underlying, key]) => {
    const intervalIn = (settings: UserSettings) =>
      setting(settings, key) ?? originalInstrumentIntervals[underlying];
    const interval = intervalIn(edited);
    return interval !== intervalIn(saved) && interval !== InstrumentIntervals[underlying];
  });
