import { useQueryClient } from '@tanstack/react-query';
import { useRefreshPrimaryBroker, useUpdateBroker } from '../../execution/page';
import type { AccountChange } from '../../shell/account';
import { accountsOf } from './family';

/** Rejects when the account service has not taken the change. */
export type SaveAccount = (change: AccountChange) => Promise<void>;

/** Saves some fields of one account; the page trades by them from then on. */
export const useSaveAccount = (): SaveAccount => {
  const cache = useQueryClient();
  const { mutateAsync: updateBroker } = useUpdateBroker();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  return async (change) => {
    const reply = await updateBroker(change);
    if (reply?.isError) throw new Error(reply.message);
    const changed = accountsOf(cache).map((one) => (one.id === change.id ? { ...one, ...change } : one));
    refreshPrimaryBroker(reply?.data?.length ? reply.data : changed);
  };
};
