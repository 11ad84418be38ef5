import { useQueryClient } from '@tanstack/react-query';
import { getPrimaryBrokerFromBrokerData, useRefreshPrimaryBroker } from '../../execution/page';
import { isWebServer } from '../../gateway';
import { type BrokerAccount, brokerAccountsKey } from '../../model';
import { logInAtStart } from '../../orderupdates/page';
import { totpServers } from '../../ui/page';
import { useTotpLogin } from './useTotpLogin';
import { useWebLogin } from './useWebLogin';

/** Opens the sessions at the brokers that a login needs. */
export const usePrimaryBrokerTokenStep = (
  leaveFor: (address: string) => void,
  onRefused: (reason: string) => void,
) => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const logInOnWebPage = useWebLogin(onRefused);

  const logInCopyingAccounts = async (accounts: BrokerAccount[]) => {
    const current = await logInAtStart(accounts, cache);
    refreshPrimaryBroker(current);
    cache.setQueryData(brokerAccountsKey, { data: current });
  };
  const { askForTotp, ...codeLogin } = useTotpLogin(logInCopyingAccounts, leaveFor);

  /** Answers whether the login goes on at once, or the user must log in on the broker's page or enter a code first. */
  const runPrimaryBrokerTokenStep = async (accounts: BrokerAccount[]): Promise<boolean> => {
    const { masterId, brokerServer } = getPrimaryBrokerFromBrokerData(accounts, cache);
    if (isWebServer(brokerServer)) {
      // The record as it is saved: in paper mode the primary one is marked as a paper account.
      await logInOnWebPage(accounts.find(({ id }) => id === masterId)!, accounts);
      return false;
    }
    if (totpServers.includes(brokerServer)) {
      refreshPrimaryBroker(accounts);
      askForTotp();
      return false;
    }
    await logInCopyingAccounts(accounts);
    return true;
  };
  return { runPrimaryBrokerTokenStep, ...codeLogin };
};
