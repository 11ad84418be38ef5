import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useWhenChanged } from '../../model/page';
import { usePause } from './usePause';

/** Seconds in which a second press of the same button does not count. */
const PAUSE = 1;

/**
 * The pause of a button that acts on the ticked rows, or on all when none is ticked. The last ticked row may go by
 * itself, closed by its stop loss perhaps: whoever is about to press must not trade everything instead.
 */
export const useBulkPause = (name: string, hasSelection: boolean) => {
  const { isPaused, begin, end } = usePause(name);
  const hadSelection = useRef(hasSelection);
  const follow = useEffectEvent(() => {
    if (hadSelection.current && !hasSelection) {
      end();
      begin(PAUSE);
    }
    hadSelection.current = hasSelection;
  });
  // The selection is what it follows.
  useWhenChanged([hasSelection], () => follow(), useLayoutEffect);
  return { isPaused, begin: () => begin(PAUSE), end };
};
