import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  accountsToLogIn,
  getPrimaryBrokerFromBrokerData,
  logInAtStart,
  useRefreshPrimaryBroker,
} from '../../execution/page';
import { type BrokerAccount, brokerAccountsKey, pause } from '../../model';
import { lateLogins } from '../frame/startupLoad';
import { useTotpLogin } from './useTotpLogin';
import { useWebLogin } from './useWebLogin';

const SAVE_AGAIN_MS = 5000;

/**
 * The new sessions have ended those of before, so the login waits until the account service has them. Those of slow brokers
 * join later, as after a reload.
 */
const openSessions = async (cache: QueryClient, accounts: BrokerAccount[]): Promise<BrokerAccount[]> => {
  const restored = await logInAtStart(accounts);
  lateLogins(cache).accounts = restored.late;
  if (!restored.isError) return restored.success;
  enqueueSnackbar('The account service has not saved the new sessions. It is asked again', {
    variant: 'error',
  });
  await pause(SAVE_AGAIN_MS);
  return openSessions(cache, accounts);
};

/** Opens the sessions at the brokers that a login needs. */
export const usePrimaryBrokerTokenStep = (leaveFor: (address: string) => void) => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const logInOnWebPage = useWebLogin();

  /** `primaryId` names a primary account that has its new session already. */
  const logInCopyingAccounts = async (accounts: BrokerAccount[], primaryId?: number) => {
    const waiting = accountsToLogIn(accounts).filter(({ id }) => id !== primaryId);
    // An account that cannot log in keeps the session that it has.
    const restored = await openSessions(cache, waiting);
    const current = restored.length > 0 ? restored : accounts;
    refreshPrimaryBroker(current);
    cache.setQueryData(brokerAccountsKey, { data: current });
  };
  const { askForTotp, totpDialog } = useTotpLogin(logInCopyingAccounts, leaveFor);

  /** Answers whether the login goes on at once. Otherwise the user is at the broker's own page or code first. */
  const runPrimaryBrokerTokenStep = async (accounts: BrokerAccount[]): Promise<boolean> => {
    const { masterId, brokerServer } = getPrimaryBrokerFromBrokerData(accounts, cache);
    switch (brokerServer) {
      case 'Zerodha':
      case 'Upstox':
      case 'Kambala':
        // The record as it is saved: in paper mode the primary one is marked as a paper account.
        await logInOnWebPage(accounts.find(({ id }) => id === masterId)!, accounts);
        return false;
      case 'AngleOne':
      case 'XTS-NirmalBang':
        refreshPrimaryBroker(accounts);
        askForTotp();
        return false;
      default:
        await logInCopyingAccounts(accounts);
        return true;
    }
  };
  return { runPrimaryBrokerTokenStep, totpDialog };
};
