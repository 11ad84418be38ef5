import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useWhenChanged } from '../../model/page';
import { usePause } from './usePause';

/** Seconds in which a second press of the same button does not count. */
const PAUSE = 1;

/**
 * The pause of a button that acts on the ticked rows, or on all when none is ticked. It also begins when the last
 * ticked row vanishes, closed by its stop loss perhaps: a press meant for that row must not trade everything.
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
  useWhenChanged([hasSelection], () => follow(), useLayoutEffect);
  return { isPaused, begin: () => begin(PAUSE), end };
};
