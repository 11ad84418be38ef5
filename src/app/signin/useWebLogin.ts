import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { storedKambalaLogin, storedPendingLogin } from '../../brokers';
import { useRefreshPrimaryBroker } from '../../execution/page';
import { catchErrors } from '../../gateway';
import { type BrokerAccount, brokerAccountsKey } from '../../model';
import { getUserData, setLocalStorageData } from '../../model/page';
import { type IpcBridge, ipcBridge } from '../../shell/bridge/page';
import { logInfo } from '../../shell/logging/page';
import { notifyFailure } from '../../ui/page';
import { forgetMtmLimits } from './mtmLimits';
import { useWebLogins, type WebLogin } from './webLogins';

/** Lets the user log in in a window of its own. Answers the code that the broker gives, if any. */
const askForCode = async (
  bridge: IpcBridge,
  { address: url, userId, codeName }: WebLogin,
  { password = '', totp_secret: otp = '' }: BrokerAccount,
): Promise<string | null> => {
  const redirect = await bridge.invoke('redirectToTsBrowser', { url, userId, password, otp });
  if (redirect[codeName]) return redirect[codeName];
  return URL.canParse(redirect.url) ? new URL(redirect.url).searchParams.get(codeName) : null;
};

/** The words of a failed request to the main process, without the channel's own before them. */
const withoutChannel = (text: string): string =>
  text.replace(/^(Error: )?Error invoking remote method '[^']*':\s*(Error:\s*)?/i, '');

const notifyRefusal = (message?: string): void => {
  enqueueSnackbar(message || 'Failed to generate token', { variant: 'error' });
};

const notifyFailedLogin = (failure: unknown, server: string): void => {
  if (catchErrors(failure).isError) {
    notifyFailure(failure);
    return;
  }
  const { message } = Object(failure) as { message?: string };
  const text = typeof failure === 'string' ? failure : message || `${server} Authentication failed`;
  if (!text.includes('User closed login window')) enqueueSnackbar(withoutChannel(text), { variant: 'error' });
};

/** Keeps what the broker's return page needs and may not learn from an address. */
const keepForReturn = ({ brokerServer, id, proxyConfig, ...account }: BrokerAccount): void => {
  const pending = {
    ...getUserData(),
    ...(proxyConfig?.host && proxyConfig),
    interactiveUserId: account.interactiveUserId ?? '',
    api_secret: account.InteractiveSecretKey ?? '',
    id,
  };
  if (brokerServer === 'Kambala') {
    const { marketUserId = '', InteractiveUrl = '', MarketUrl = '' } = account;
    const kambala = { ...pending, interactiveUserId: marketUserId, InteractiveUrl, MarketUrl };
    setLocalStorageData(storedKambalaLogin, kambala);
  } else setLocalStorageData(storedPendingLogin, pending);
};

/**
 * Gives the function that logs the primary account in on its broker's own page: in a window of the desktop
 * program, after which this page starts anew, or in place of this page, with the broker's return page to follow.
 */
export const useWebLogin = () => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const webLogins = useWebLogins();

  const startAnew = (accounts: BrokerAccount[]) => {
    refreshPrimaryBroker(accounts);
    cache.setQueryData(brokerAccountsKey, { data: accounts });
    enqueueSnackbar('Authentication successful.', { variant: 'success' });
    forgetMtmLimits();
    location.reload();
  };

  return async (account: BrokerAccount, accounts: BrokerAccount[]): Promise<void> => {
    const { brokerServer } = account;
    const login = webLogins[brokerServer]!(account);
    const logSubmit = () => logInfo('User Action Broker Form Submit', { BrokerType: brokerServer });
    refreshPrimaryBroker(accounts);

    const bridge = ipcBridge();
    if (brokerServer === 'Upstox' || (brokerServer === 'Kambala' && !bridge)) logSubmit();
    if (!bridge) {
      keepForReturn(account);
      location.assign(login.address);
      return;
    }
    try {
      const code = await askForCode(bridge, login, account);
      if (!code) return;
      const reply = await login.openSession(code);
      if (reply.isError) return notifyRefusal(reply.message);
      logSubmit();
      const saved = 'data' in reply ? reply.data : undefined;
      if (saved?.length) startAnew(saved);
      else if (brokerServer === 'Kambala')
        notifyRefusal((saved as { message?: string } | undefined)?.message);
      else startAnew(accounts);
    } catch (failure) {
      notifyFailedLogin(failure, brokerServer);
    }
  };
};
