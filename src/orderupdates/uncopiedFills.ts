import type { QueryClient } from '@tanstack/react-query';
import { perPage } from '../model';

type CatchUp = () => Promise<void>;

/** One for each stream. */
const catchUpsOn = perPage(() => new Set<CatchUp>());

/** Answers what takes it back. */
export const registerCatchUp = (cache: QueryClient, catchUp: CatchUp): (() => void) => {
  const catchUps = catchUpsOn(cache).add(catchUp);
  return () => void catchUps.delete(catchUp);
};

/**
 * Afterwards all that the primary had traded at the call has been copied, or never will be. Whoever makes up for
 * missing copies waits for that: a copy that came after his order would double it.
 */
export const settleUncopiedFills = async (cache: QueryClient): Promise<void> => {
  await Promise.all([...catchUpsOn(cache)].map((catchUp) => catchUp()));
};
