import type { QueryClient } from '@tanstack/react-query';
import { pause, perPage } from '../../model';

const lookupsOn = perPage(() => new Set<Promise<unknown>>());

/** Wraps what an order flow looks up before its orders count as on their way: `decisionsMade` waits for it. */
export const whileDeciding = <Found>(cache: QueryClient, lookup: Promise<Found>): Promise<Found> => {
  const lookups = lookupsOn(cache).add(lookup);
  const forget = () => lookups.delete(lookup);
  lookup.then(forget, forget);
  return lookup;
};

/** Settles when the orders of all flows that have begun by now count as on their way. */
export const decisionsMade = async (cache: QueryClient): Promise<void> => {
  await Promise.allSettled(lookupsOn(cache));
  await pause(0);
};
