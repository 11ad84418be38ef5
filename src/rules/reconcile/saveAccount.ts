import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  createMultipleBrokerCredentials,
  markBrokerEnableTriggered,
  useRefreshPrimaryBroker,
  useUpdateBroker,
} from '../../execution/page';
import { accountLabel, type BrokerAccount } from '../../model';
import type { AccountChange } from '../../shell/account';
import { accountById, accountsOf } from './family';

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

export type LogInAccount = (account: BrokerAccount) => Promise<void>;

/** Logs an account in as the start of the page does, and names it where its broker or the account service refuses. */
export const useLogInAccount = (): LogInAccount => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  return async (account) => {
    // The new session ends the old one, and its lines with it.
    markBrokerEnableTriggered(cache);
    const presentOf = (one: BrokerAccount) => accountById(cache, one.id) ?? one;
    const logins = await createMultipleBrokerCredentials([account], presentOf);
    const failure = logins.isError ? logins.error : logins.failed[0]?.error;
    if (failure) {
      const notice = `Not logged in. Generate its token: ${failure}`;
      // Other accounts may have to say the same.
      const key = `${account.id} ${notice}`;
      enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(account), key });
    }
    refreshPrimaryBroker(logins.success);
  };
};
