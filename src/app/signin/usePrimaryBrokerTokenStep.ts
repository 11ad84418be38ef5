import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { getPrimaryBrokerFromBrokerData, logInAtStart, useRefreshPrimaryBroker } from '../../execution/page';
import { isWebServer } from '../../gateway';
import { type BrokerAccount, brokerAccountsKey, pause } from '../../model';
import { useTotpLogin } from './useTotpLogin';
import { useWebLogin } from './useWebLogin';

const SAVE_AGAIN_MS = 5000;

/** The new sessions have ended those of before, so the login waits until the account service has them. */
const openSessions = async (accounts: BrokerAccount[]): Promise<BrokerAccount[]> => {
  const restored = await logInAtStart(accounts);
  if (!restored.isError) return restored.success;
  enqueueSnackbar('The account service has not saved the new sessions. It is asked again', {
    variant: 'error',
  });
  await pause(SAVE_AGAIN_MS);
  return openSessions(accounts);
};

/** Opens the sessions at the brokers that a login needs. */
export const usePrimaryBrokerTokenStep = (
  leaveFor: (address: string) => void,
  onRefused: (reason: string) => void,
) => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const logInOnWebPage = useWebLogin(onRefused);

  const logInCopyingAccounts = async (accounts: BrokerAccount[]) => {
    // An account that cannot log in keeps the session that it has.
    const restored = await openSessions(accounts);
    const current = restored.length > 0 ? restored : accounts;
    refreshPrimaryBroker(current);
    cache.setQueryData(brokerAccountsKey, { data: current });
  };
  const { askForTotp, ...codeLogin } = useTotpLogin(logInCopyingAccounts, leaveFor);

  /** Answers whether the login goes on at once. Otherwise the user is at the broker's own page or code first. */
  const runPrimaryBrokerTokenStep = async (accounts: BrokerAccount[]): Promise<boolean> => {
    const { masterId, brokerServer } = getPrimaryBrokerFromBrokerData(accounts, cache);
    if (isWebServer(brokerServer)) {
      // The record as it is saved: in paper mode the primary one is marked as a paper account.
      await logInOnWebPage(accounts.find(({ id }) => id === masterId)!, accounts);
      return false;
    }
    if (brokerServer === 'AngleOne' || brokerServer === 'XTS-NirmalBang') {
      refreshPrimaryBroker(accounts);
      askForTotp();
      return false;
    }
    await logInCopyingAccounts(accounts);
    return true;
  };
  return { runPrimaryBrokerTokenStep, ...codeLogin };
};
