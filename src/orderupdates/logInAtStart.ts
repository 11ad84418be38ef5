import type { QueryClient } from '@tanstack/react-query';
import {
  accountsToLogIn,
  createMultipleBrokerCredentials,
  isBeingLoggedIn,
  openSession,
} from '../execution/page';
import { type BrokerAccount, pause, primaryOf } from '../model';
import { withNewSession } from '../shell/gateway/page';
import { fetchBrokerPositions } from './positions/fetchPositions';
import { isSessionRefused } from './sessionWatch';

const PATIENCE_MS = 3000;
const READ_AGAIN_MS = 500;
/** After this time the trader sees his accounts, whatever their sessions are. */
const LONGEST_WAIT_MS = 20_000;

/** With a session that has ended, the primary's orders would go out at the family alone. */
const isKeptSessionGood = async (account: BrokerAccount): Promise<void> => {
  const isRead = () =>
    fetchBrokerPositions(account, true).then(
      () => true,
      () => false,
    );
  while (isBeingLoggedIn(account) && !(await isRead())) await pause(READ_AGAIN_MS);
};

/**
 * Logs in the copying accounts when the page begins to trade, and answers all accounts with the sessions that they have
 * by then. No stop loss may wait for a slow broker, or for the account service to save a new session. So an account
 * that is late keeps the session that it has, and counts as `isSessionUnsaved` until the page has taken up the new one.
 */
export const logInAtStart = async (
  all: readonly BrokerAccount[],
  cache: QueryClient,
): Promise<BrokerAccount[]> => {
  const primary = primaryOf(all)!;
  const beginWithoutTheLate = async () => {
    await pause(PATIENCE_MS);
    if (!isBeingLoggedIn(primary)) return;
    await Promise.race([openSession(primary), isKeptSessionGood(primary), pause(LONGEST_WAIT_MS)]);
  };
  const restored = createMultipleBrokerCredentials(accountsToLogIn(all), cache, isSessionRefused);
  const saved = await Promise.race([restored, beginWithoutTheLate()]);
  return (saved?.length ? saved : all).map(withNewSession);
};
