import type { QueryClient } from '@tanstack/react-query';

type CatchUp = () => Promise<void>;

/** One for each stream of a page. */
const catchUps = new WeakMap<QueryClient, Set<CatchUp>>();

/** Answers what takes it back. */
export const registerCatchUp = (cache: QueryClient, catchUp: CatchUp): (() => void) => {
  const ofPage = catchUps.get(cache) ?? new Set();
  catchUps.set(cache, ofPage.add(catchUp));
  return () => void ofPage.delete(catchUp);
};

/**
 * Afterwards all that the primary had traded at the call has been copied, or never will be. Whoever makes up for
 * missing copies waits for that: a copy that came after his order would double it.
 */
export const settleUncopiedFills = async (cache: QueryClient): Promise<void> => {
  await Promise.all([...(catchUps.get(cache) ?? [])].map((catchUp) => catchUp()));
};
