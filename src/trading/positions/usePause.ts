import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { perPage } from '../../model';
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
  return { isPaused, begin, end };
};
