import { type QueryClient, useQueries, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useEffectEvent } from 'react';
import { mtmKey } from '../../execution';
import { useBrokerCredential } from '../../execution/page';
import { noop } from '../../model';
import { useCacheEntry, useInstrumentStoreContext } from '../../model/page';
import { mtmAccounts, refreshMtm } from './computeBrokerMtm';

const REFRESH_INTERVAL = 1000;

/** However many screens show an MTM, it is computed once a second. */
const keepers = new WeakMap<QueryClient, { users: Set<() => void>; timer: ReturnType<typeof setInterval> }>();

const startKeeper = (cache: QueryClient) => {
  const users = new Set<() => void>();
  const timer = setInterval(() => {
    refreshMtm(cache);
    for (const afterRefresh of users) afterRefresh();
  }, REFRESH_INTERVAL);
  refreshMtm(cache);
  return { users, timer };
};

const keepMtm = (cache: QueryClient, afterRefresh = () => {}): (() => void) => {
  const keeper = keepers.get(cache) ?? startKeeper(cache);
  keepers.set(cache, keeper);
  keeper.users.add(afterRefresh);
  return () => {
    keeper.users.delete(afterRefresh);
    if (keeper.users.size > 0) return;
    clearInterval(keeper.timer);
    keepers.delete(cache);
  };
};

/** Keeps the MTM current and runs the pass after each refresh, also one that has changed no figure. */
export const useAfterMtmRefresh = (pass: () => void): void => {
  const cache = useQueryClient();
  const runPass = useEffectEvent(pass);
  useEffect(() => keepMtm(cache, () => runPass()), [cache]);
};

/** Keeps the MTM of every account current while the caller is mounted. */
export const useMtm = () => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: accounts } = useBrokerCredential();
  useEffect(() => keepMtm(cache), [cache]);
  const queries = useQueries({
    queries: mtmAccounts(primaryBroker, accounts?.data).map(({ id }) => ({
      queryKey: mtmKey(id),
      queryFn: noop,
    })),
  });
  const refetchAll = useCallback(() => refreshMtm(cache), [cache]);
  return { queries, refetchAll };
};

/** Follows the MTM of one account, without keeping it current. */
export const useMtmData = (accountId: number) => useCacheEntry(mtmKey(accountId));
