import type { QueryClient } from '@tanstack/react-query';
import { accountSlTargetKey } from '../../execution';
import { forgetSessions, marketSessionOf } from '../../execution/page';
import { keepLedger } from '../../execution/underway';
import { catchErrors } from '../../gateway';
import { type BrokerAccount, brokerAccountsKey, pause, primaryOf, xtsMarketSessionKey } from '../../model';
import { clearAllLocalStorageData, getStoredEmail } from '../../model/page';
import { userDataKey } from '../../model/user/keys';
import { logInAtStart } from '../../orderupdates/page';
import { userPreloadData } from '../../shell/account/page';
import { ipcBridge } from '../../shell/bridge/page';
import { keepNoticesOf, tellAfterReload } from '../../ui/page';
import { seedSettings } from '../seedSettings';

/**
 * - signedOut: there is no token, or the service refused it; the machine keeps nothing of the former user.
 * - unreachable: the accounts are not known yet; all that is stored stays, and it is tried again.
 * - seeded: the account is in the cache.
 * - restored: and so are the sessions at its brokers.
 */
export type StartupOutcome = 'signedOut' | 'unreachable' | 'seeded' | 'restored';

const SIGNED_OUT =
  'Your sign-in has ended, and with it the stop losses, targets and rules of this computer. Your positions stay open';

/** Loads the signed-in user's account into the cache. Never rejects. */
export const loadAccount = async (cache: QueryClient): Promise<StartupOutcome> => {
  try {
    const account = await askTwice(userPreloadData);
    if (!account) {
      forgetUser(cache);
      return 'signedOut';
    }
    if (account.setting) seedSettings(cache, account.setting);
    if (account.user_data) cache.setQueryData(userDataKey, { data: account.user_data });
    return await restoreSessions(cache, account.brokercredentials ?? []);
  } catch (failure) {
    console.error('Preload API failed', failure);
    if (!isRefusal(failure)) return 'unreachable';
    forgetUser(cache);
    tellAfterReload(SIGNED_OUT, { variant: 'error', persist: true });
    return 'signedOut';
  }
};

/**
 * Deletes what the machine keeps of the user: token, rules, choices, and all that is in the cache. What is under way at his
 * brokers stays until the end of the day: he may sign in again.
 */
export const forgetUser = (cache: QueryClient): void => {
  ipcBridge()?.send('watched-until', 0);
  keepNoticesOf(getStoredEmail());
  keepLedger(clearAllLocalStorageData);
  forgetSessions();
  cache.clear();
};

const ASK_AGAIN_MS = 2000;

/** Asks again after a refusal, which may not be the service's own: forgetting a user deletes his stop losses. */
const askTwice = <Reply>(ask: () => Promise<Reply>): Promise<Reply> =>
  ask().catch(async (failure) => {
    if (!isRefusal(failure)) throw failure;
    await pause(ASK_AGAIN_MS);
    return ask();
  });

const isRefusal = (failure: unknown): boolean => [401, 403].includes(catchErrors(failure).statusCode ?? 0);

const restoreSessions = async (
  cache: QueryClient,
  received: readonly BrokerAccount[],
): Promise<StartupOutcome> => {
  if (received.length === 0) return 'seeded';
  for (const { id, sl, target } of received) cache.setQueryData(accountSlTargetKey(id), { sl, target });
  const accounts = await logInAtStart(received, cache);
  cache.setQueryData(xtsMarketSessionKey, marketSessionOf(primaryOf(accounts)!));
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  return 'restored';
};
