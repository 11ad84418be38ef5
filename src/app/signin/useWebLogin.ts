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
    try {
      const code = await askForCode(bridge, login, account);
      if (!code) return;
      const reply = await login.openSession(code);
      if (reply.isError) return onRefused(notifyRefusal(reply.message));
      logFormSubmit(brokerServer);
      const saved = 'data' in reply ? reply.data : undefined;
      if (saved?.length) startAnew(saved);
      else if (brokerServer === 'Kambala')
        onRefused(notifyRefusal((saved as { message?: string } | undefined)?.message));
      else startAnew(accounts);
    } catch (failure) {
      onRefused(notifyFailedLogin(failure, brokerServer));
    }
  };
};
