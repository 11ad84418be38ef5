import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { perPage, setting, userSettingsKey } from '../../model';
import { useWhenChanged } from '../../model/page';

/** When each pause ends, by name, on the page's clock. */
const pausesOn = perPage(() => new Map<string, number>());

/**
 * Ignores a second press of a button for a while. The pause is kept under the button's name: a cell goes when its row
 * scrolls out of view, and is still paused when it comes back.
 */
export const usePause = (name: string) => {
  const cache = useQueryClient();
  const pauses = pausesOn(cache);
  const rest = () => (pauses.get(name) ?? 0) - performance.now();
  const [isPaused, setIsPaused] = useState(() => rest() > 0);
  // `rest` only reads the clock, so the effect need not run again for it.
  useWhenChanged([isPaused], () => {
    if (!isPaused) return;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      if (rest() > 0) timer = setTimeout(wait, rest());
      else setIsPaused(false);
    };
    wait();
    return () => clearTimeout(timer);
  });

  const end = () => {
    pauses.delete(name);
    setIsPaused(false);
  };
  /** Answers whether the press counts, and if so begins the pause after it. */
  const begin = (seconds: number): boolean => {
    if (rest() > 0) return false;
    if (seconds > 0) {
      pauses.set(name, performance.now() + seconds * 1000);
      setIsPaused(true);
    }
    return true;
  };
  return { isPaused, begin, end, rest };
};

/** Of a press so soon after the last one, as by a double click, nothing need be said. */
const DOUBLE_CLICK_MS = 1000;

/** The pause that "Order Action Delay(s)" gives an action on a position, such as "Exit NIFTY 11AUG2026 CE 24500". */
export const useOrderDelay = (action: string) => {
  const cache = useQueryClient();
  const { isPaused, begin, rest } = usePause(action);
  return {
    isPaused,
    /** Answers whether the press counts. */
    begin: (): boolean => {
      const seconds = setting(cache.getQueryData(userSettingsKey), 'order_action_cooldown');
      if (begin(seconds)) return true;
      const left = rest();
      // The setting may have been changed since the last press.
      const isDoubleClick = Math.abs(seconds * 1000 - left) < DOUBLE_CLICK_MS;
      const reason = `"Order Action Delay(s)" takes no further press for another ${Math.ceil(left / 1000)} s.`;
      const notice = `"${action}" was not carried out: ${reason}`;
      if (!isDoubleClick) enqueueSnackbar(notice, { variant: 'warning' });
      return false;
    },
  };
};
