import type { QueryClient } from '@tanstack/react-query';
import { perPage } from '../model';

type CatchUp = () => Promise<void>;

/** Each stream has one catch-up. */
const catchUpsOn = perPage(() => new Set<CatchUp>());

/** Returns what ends the registration. */
export const registerCatchUp = (cache: QueryClient, catchUp: CatchUp): (() => void) => {
  const catchUps = catchUpsOn(cache).add(catchUp);
  return () => void catchUps.delete(catchUp);
};

/**
 * Waits until all that the primary has traded before the call has been copied, or never will be. To be called before
 * missing copies are made up for, because a copy that came later would double them.
 */
export const settleUncopiedFills = async (cache: QueryClient): Promise<void> => {
  await Promise.all([...catchUpsOn(cache)].map((catchUp) => catchUp()));
};
