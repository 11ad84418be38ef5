import { type QueryClient, useQueries, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useEffectEvent } from 'react';
import { mtmKey } from '../../execution';
import { useBrokerCredential } from '../../execution/page';
import { noop, perPage } from '../../model';
import { useCacheEntry, useInstrumentStoreContext } from '../../model/page';
import { mtmAccounts, refreshMtm } from './computeBrokerMtm';

const REFRESH_INTERVAL = 1000;

/** Computes the MTM once a second, however many screens show it. */
const keeperOn = perPage((): { users: Set<() => void>; timer?: ReturnType<typeof setInterval> } => ({
  users: new Set(),
}));

const keepMtm = (cache: QueryClient, afterRefresh = () => {}): (() => void) => {
  const keeper = keeperOn(cache);
  const { users } = keeper;
  if (users.size === 0) {
    keeper.timer = setInterval(() => {
      refreshMtm(cache);
      for (const each of users) each();
    }, REFRESH_INTERVAL);
    refreshMtm(cache);
  }
  users.add(afterRefresh);
  return () => {
    users.delete(afterRefresh);
    if (users.size === 0) clearInterval(keeper.timer);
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
