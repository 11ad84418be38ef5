import type { QueryClient } from '@tanstack/react-query';
import { pause } from '../../model';

const lookups = new WeakMap<QueryClient, Set<Promise<unknown>>>();

/** For what an order flow looks up before its orders count as on their way. */
export const whileDeciding = <Found>(cache: QueryClient, lookup: Promise<Found>): Promise<Found> => {
  const underWay = lookups.get(cache) ?? new Set();
  lookups.set(cache, underWay.add(lookup));
  const forget = () => underWay.delete(lookup);
  lookup.then(forget, forget);
  return lookup;
};

/** Settles when the orders of all flows that have begun by now count as on their way. */
export const decisionsMade = async (cache: QueryClient): Promise<void> => {
  await Promise.allSettled(lookups.get(cache) ?? []);
  await pause(0);
};
