import { useQuery, useQueryClient } from '@tanstack/react-query';
import { type BrokerAccount, brokerAccountsKey } from '../../model';
import { useCacheEntry } from '../../model/page';
import type { AccountChange } from '../../shell/account';
import { useAction } from '../../shell/account/page';
import { accountSlTargetKey } from '../keys';
import {
  createBroker,
  createBrokerCredentials,
  loadBrokerAccounts,
  updateAllBrokerCredentials,
  updateBrokerCredentials,
  updateBrokerRole,
  updateMultipleBrokerCredentials,
} from './brokerAccounts';

const HOUR_MS = 3_600_000;

/** The user's broker accounts; null when nobody is signed in. */
export const useBrokerCredential = () =>
  useQuery({
    queryKey: brokerAccountsKey,
    queryFn: ({ client }) => loadBrokerAccounts(client),
    retry: 2,
    staleTime: HOUR_MS,
  });

/** An account's MTM stop loss and target; follows every change of the list of accounts. */
export const useBrokerSLTarget = (accountId: number) => useCacheEntry(accountSlTargetKey(accountId));

// Each of these hooks answers the list of accounts after the change. A list that is not empty goes through
// `getPrimaryBrokerFromBrokerData`, its primary account into the instrument store.
export const useCreateBroker = () => {
  const cache = useQueryClient();
  return useAction(['user', 'broker', 'create'], (form: Partial<BrokerAccount>) => createBroker(form, cache));
};
export const useUpsertBroker = () => useAction(['user', 'broker', 'upsert'], createBrokerCredentials);
export const useUpdateBroker = () => {
  const cache = useQueryClient();
  return useAction(['user', 'broker', 'update'], (change: AccountChange) =>
    updateBrokerCredentials(change, cache),
  );
};
export const useUpdateBrokerAll = () =>
  useAction(['user', 'broker', 'updateAll'], updateAllBrokerCredentials);
export const useUpdateMultipleBroker = () =>
  useAction(['user', 'broker', 'updateMultiple'], updateMultipleBrokerCredentials);
export const useUpdateBrokerRole = () => useAction(['user', 'broker', 'role'], updateBrokerRole);
