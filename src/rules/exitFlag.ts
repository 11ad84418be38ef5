import { useQueryClient } from '@tanstack/react-query';
import { useRef } from 'react';
import { setting, userSettingsKey } from '../model';
import { useCacheEntry } from '../model/page';
import { isExitTriggredKey } from './keys';

/** Whether an exit of all positions runs or cools down: no other action on them may start meanwhile. */
export const useIsExitTriggred = () => useCacheEntry(isExitTriggredKey);

/** Raises the flag of an exit of all positions for the user's cooldown. Each caller has a timer of its own. */
export const useExitFlag = () => {
  const cache = useQueryClient();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const lower = () => {
    clearTimeout(timer.current);
    cache.setQueryData(isExitTriggredKey, false);
  };
  const raise = () => {
    cache.setQueryData(isExitTriggredKey, true);
    clearTimeout(timer.current);
    const seconds = setting(cache.getQueryData(userSettingsKey), 'exit_all_cooldown');
    timer.current = setTimeout(lower, seconds * 1000);
  };
  return { raise, lower };
};

export const useRaiseExitFlag = (): (() => void) => useExitFlag().raise;
