import { useSyncExternalStore } from 'react';
import { isOn } from '../../model';
import type { UserSettings } from '../../model/user/records';

/*
 * A page trades on paper or live from its start to its end, whatever its settings come back with: an order for practice
 * would be sold for real, and a live stop loss go to the paper book. What another copy has switched to counts from the
 * next page on.
 */

let isOnPaper: boolean | undefined;
let isSwitched = false;
const listeners = new Set<() => void>();

const noteSwitch = (isPaper: boolean): void => {
  if (isSwitched === (isPaper !== isOnPaper)) return;
  isSwitched = !isSwitched;
  for (const listener of listeners) listener();
};

/** Takes the mode over from the settings with which the page begins. */
export const beginInMode = (settings: UserSettings | null | undefined): void => {
  isOnPaper = isOn(settings?.isPaperMode);
  noteSwitch(isOnPaper);
};

/** The settings as they hold in this page. */
export const inOwnMode = <Settings extends UserSettings | null | undefined>(settings: Settings): Settings => {
  if (!settings || isOnPaper === undefined) return settings;
  const isPaper = isOn(settings.isPaperMode);
  noteSwitch(isPaper);
  return isPaper === isOnPaper ? settings : { ...settings, isPaperMode: Number(isOnPaper) };
};

/** Forms save whole records; the page's own mode in them would undo what has been switched elsewhere. */
export const withoutOwnMode = (changes: UserSettings): UserSettings => {
  const { isPaperMode, ...others } = changes;
  return isOn(isPaperMode) === isOnPaper ? others : changes;
};

const listen = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** How this page trades, where the account has been switched to the other mode. */
export const useOutdatedMode = (): 'on paper' | 'live' | undefined =>
  useSyncExternalStore(listen, () => (isSwitched ? (isOnPaper ? 'on paper' : 'live') : undefined));
