import { type QueryClient, useQueries, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { mtmKey } from '../../execution';
import { useBrokerCredential } from '../../execution/page';
import { noop } from '../../model';
import { useCacheEntry, useInstrumentStoreContext } from '../../model/page';
import { mtmAccounts, refreshMtm } from './computeBrokerMtm';

const REFRESH_INTERVAL = 1000;

/** However many screens show an MTM, it is computed once a second. */
const keepers = new WeakMap<QueryClient, { users: number; timer: ReturnType<typeof setInterval> }>();

const keepMtm = (cache: QueryClient): (() => void) => {
  const keeper = keepers.get(cache) ?? {
    users: 0,
    timer: setInterval(() => refreshMtm(cache), REFRESH_INTERVAL),
  };
  keepers.set(cache, keeper);
  if (keeper.users++ === 0) refreshMtm(cache);
  return () => {
    if (--keeper.users > 0) return;
    clearInterval(keeper.timer);
    keepers.delete(cache);
  };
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
