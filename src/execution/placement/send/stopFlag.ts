import type { QueryClient } from '@tanstack/react-query';
import { perPage } from '../../../model';
import { stopOrderPlacementKey } from '../../keys';

/** How often each account's flag has gone up. */
const stopsOn = perPage(() => new Map<number, number>());

const stopsOf = (cache: QueryClient, accountId: number): number => stopsOn(cache).get(accountId) ?? 0;

const setFlag = (cache: QueryClient, accountId: number, isUp: boolean): void =>
  void cache.setQueryData(stopOrderPlacementKey, (flags) => ({ ...flags, [accountId]: isUp }));

export const isStopped = (cache: QueryClient, accountId: number): boolean =>
  cache.getQueryData(stopOrderPlacementKey)?.[accountId] === true;

/**
 * From now on the account takes the orders of its safe exit alone, and exits once that has given up. Others that have
 * not left yet never will.
 */
export const stopOrders = (cache: QueryClient, accountId: number): void => {
  stopsOn(cache).set(accountId, stopsOf(cache, accountId) + 1);
  setFlag(cache, accountId, true);
};

export const resumeOrders = (cache: QueryClient, accountId: number): void => setFlag(cache, accountId, false);

/** Answers a function that tells whether the account has been stopped at any time since this call. */
export const watchForStop = (cache: QueryClient, accountId: number): (() => boolean) => {
  const before = stopsOf(cache, accountId);
  return () => stopsOf(cache, accountId) > before;
};
