import { useSyncExternalStore } from 'react';
import { isOn } from '../../model';
import type { UserSettings } from '../../model/user/records';

/*
 * A page trades either on paper or live from its start to its end, even if its settings come back with the other mode.
 * Otherwise a practice order could go out for real, or a live stop loss to the paper book. A switch made in another
 * copy of the program counts from the next page on.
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

/** The settings, with this page's own trading mode in them. */
export const inOwnMode = <Settings extends UserSettings | null | undefined>(settings: Settings): Settings => {
  if (!settings || isOnPaper === undefined) return settings;
  const isPaper = isOn(settings.isPaperMode);
  noteSwitch(isPaper);
  return isPaper === isOnPaper ? settings : { ...settings, isPaperMode: Number(isOnPaper) };
};

/** Leaves out the page's own mode. Forms save whole records, and the mode there would undo a switch made elsewhere. */
export const withoutOwnMode = (changes: UserSettings): UserSettings => {
  const { isPaperMode, ...others } = changes;
  return isOn(isPaperMode) === isOnPaper ? others : changes;
};

const listen = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** This page's trading mode, if the user has switched to the other one elsewhere. */
export const useOutdatedMode = (): 'on paper' | 'live' | undefined =>
  useSyncExternalStore(listen, () => (isSwitched ? (isOnPaper ? 'on paper' : 'live') : undefined));
