import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  isSessionUnsaved,
  markBrokerEnableTriggered,
  openSession,
  saveSessions,
  useRefreshPrimaryBroker,
  useUpdateBroker,
} from '../../execution/page';
import { accountLabel, type BrokerAccount } from '../../model';
import { isSessionRefused } from '../../orderupdates/page';
import type { AccountChange } from '../../shell/account';
import { ownId } from '../../shell/gateway/page';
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

export type LogInAccount = (account: BrokerAccount) => Promise<void>;

/**
 * Logs an account in, as the start of the page does. If its broker refuses, a notice names the account. The page trades
 * with the new session at once.
 */
export const useLogInAccount = (): LogInAccount => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  return async (account) => {
    // The new session ends the old one, and its lines with it.
    markBrokerEnableTriggered(cache);
    const login = await openSession(account, isSessionRefused);
    if ('isError' in login) {
      const notice = `Not logged in. Generate its token: ${login.message}`;
      // The key names the account, since other accounts may have to say the same.
      const key = `${account.id} ${notice}`;
      enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(account), key });
      return;
    }
    refreshPrimaryBroker(accountsOf(cache));
    const saved = (await saveSessions(cache)).find(({ id }) => id === ownId(account));
    // Only this account is taken from the answer. Of the others the page may know more than a late answer does.
    if (saved) refreshPrimaryBroker(accountsOf(cache).map((one) => (ownId(one) === saved.id ? saved : one)));
    const notice = 'The account service has not saved the new sessions. It is asked again';
    if (isSessionUnsaved(account)) enqueueSnackbar(notice, { variant: 'warning' });
  };
};
