import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  askForCode,
  leaveForBroker,
  logFormSubmit,
  notifyFailedLogin,
  notifyRefusal,
  useWebLogins,
} from '../../brokers/login/page';
import { useCreateBroker, useRefreshPrimaryBroker } from '../../execution/page';
import type { WebServer } from '../../gateway';
import { type BrokerAccount, brokerAccountsKey } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { forgetMtmLimits } from './mtmLimits';

/** Without a session at the broker nobody gets past the sign-in to the list of accounts, except by a reload. */
export const EDIT_HINT =
  ' (If your keys or password at the broker have changed, press Ctrl + R and edit the account in the settings under "Broker".)';

/**
 * Gives the function that logs the primary account in on its broker's own page. The desktop program opens a window for
 * that, and this page starts anew afterwards. In a plain browser, the broker's page takes the place of this one, and
 * the return page follows. `onRefused` gets the reason when the login has failed.
 */
export const useWebLogin = (onRefused: (reason: string) => void) => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const webLogins = useWebLogins(useCreateBroker().mutateAsync);

  const startAnew = (accounts: BrokerAccount[]) => {
    refreshPrimaryBroker(accounts);
    cache.setQueryData(brokerAccountsKey, { data: accounts });
    enqueueSnackbar('Authentication successful.', { variant: 'success' });
    forgetMtmLimits();
    location.reload();
  };

  return async (account: BrokerAccount, accounts: BrokerAccount[]): Promise<void> => {
    const brokerServer = account.brokerServer as WebServer;
    const login = webLogins[brokerServer](account);
    refreshPrimaryBroker(accounts);

    const bridge = ipcBridge();
    if (brokerServer === 'Upstox') logFormSubmit(brokerServer);
    if (!bridge) return leaveForBroker(login, account);
    const code = await askForCode(bridge, login, account).catch(
      (failure) => void onRefused(notifyFailedLogin(failure, brokerServer)),
    );
    if (!code) return;
    const refuse = (reason: string) => onRefused(reason + EDIT_HINT);
    try {
      const reply = await login.openSession(code);
      if (reply.isError) return refuse(notifyRefusal(reply.message));
      logFormSubmit(brokerServer);
      const saved = 'data' in reply ? reply.data : undefined;
      if (saved?.length) startAnew(saved);
      else if (brokerServer === 'Kambala')
        refuse(notifyRefusal((saved as { message?: string } | undefined)?.message));
      else startAnew(accounts);
    } catch (failure) {
      refuse(notifyFailedLogin(failure, brokerServer));
    }
  };
};
