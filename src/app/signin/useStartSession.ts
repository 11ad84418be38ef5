import { useQueryClient } from '@tanstack/react-query';
import {
  brokerAccountsKey,
  indexContractExpirationsKey,
  paperTradeAccount,
  setting,
  storedAccessToken,
  storedEmail,
  storedHedgeDistance,
  storedInstrumentExpiry,
  storedInstrumentName,
  storedOrderQuantity,
  xtsMarketSessionKey,
} from '../../model';
import {
  keepHedgeFlag,
  setLocalStorageData,
  useInstrumentStoreContext,
  useOrderStoreContext,
} from '../../model/page';
import { userDataKey } from '../../model/user/keys';
import type { AccountBootstrapData, UserSettings } from '../../model/user/records';
import { useThemeContext } from '../../ui/page';
import { orderEntryStart } from './orderEntryStart';

/** The steps by which a login and a sign-up turn the account service's answer into a session. */
export const useStartSession = () => {
  const cache = useQueryClient();
  const { setInstrumentName, setThirdPartyBroker, setPrimaryBroker, setPositionBroker } =
    useInstrumentStoreContext();
  const { setHedgeFlag, setHedgeDistance, setOrderQuantity } = useOrderStoreContext();
  const { setThemeMode } = useThemeContext();

  const keepUser = ({ access_token, user_data }: AccountBootstrapData, email: string): void => {
    setLocalStorageData(storedAccessToken, access_token);
    if (!user_data) return;
    setLocalStorageData(storedEmail, email);
    cache.setQueryData(userDataKey, { data: user_data });
  };

  /** Sets theme, contract, hedge and quantity as the user wants to find them. */
  const applySettings = (settings: UserSettings): void => {
    setThemeMode(setting(settings, 'theme_mode'));
    const start = orderEntryStart(cache.getQueryData(indexContractExpirationsKey), settings);
    if (!start) return;
    setLocalStorageData(storedInstrumentName, start.instrumentName);
    setLocalStorageData(storedInstrumentExpiry, start.instrumentExpiry);
    keepHedgeFlag(start.hedgeFlag, settings);
    setLocalStorageData(storedHedgeDistance, start.hedgeDistance);
    setLocalStorageData(storedOrderQuantity, start.orderQuantity);
    setInstrumentName(start.instrumentName);
    setHedgeFlag(start.hedgeFlag);
    setHedgeDistance(start.hedgeDistance);
    setOrderQuantity(start.orderQuantity);
  };

  /** Starts paper trading, for a user without a broker account. */
  const tradeOnPaper = (accessToken: string): void => {
    const account = paperTradeAccount(accessToken);
    // Orders would go to accounts that are left of another user, who signed in before and closed his broker's window.
    cache.setQueryData(brokerAccountsKey, { data: [] });
    cache.removeQueries({ queryKey: xtsMarketSessionKey });
    setThirdPartyBroker(account.brokerName);
    setPrimaryBroker(account);
    setPositionBroker(account);
  };
  return { keepUser, applySettings, tradeOnPaper };
};
