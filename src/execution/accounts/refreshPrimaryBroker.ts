import { useQueryClient } from '@tanstack/react-query';
import type { BrokerAccount } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { getPrimaryBrokerFromBrokerData } from './brokerAccounts';

/**
 * Gives the function through which every changed list of accounts goes: the page then trades on the primary
 * account of that list. An empty or missing list changes nothing. Answers the primary account.
 */
export const useRefreshPrimaryBroker = () => {
  const cache = useQueryClient();
  const { setThirdPartyBroker, setPrimaryBroker } = useInstrumentStoreContext();
  return (accounts: readonly BrokerAccount[] | undefined): BrokerAccount | undefined => {
    if (!accounts?.length) return undefined;
    const primary = getPrimaryBrokerFromBrokerData(accounts, cache);
    setThirdPartyBroker(primary.brokerName);
    setPrimaryBroker(primary);
    return primary;
  };
};
