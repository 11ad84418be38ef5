import { enqueueSnackbar } from 'notistack';
import { catchErrors, isWebServer } from '../../gateway';
import { getUserData, setLocalStorageData } from '../../model/page';
import { type IpcBridge, ipcBridge } from '../../shell/bridge/page';
import { logInfo } from '../../shell/logging/page';
import { notifyFailure } from '../../ui/page';
import type { AccountDraft } from '../records';
import { NO_TOKEN, withoutChannel } from '../replies';
import { storedKambalaLogin, storedPendingLogin } from '../storedKeys';
import type { WebLogin } from './webLogins';

export const logFormSubmit = (server: string | undefined): void =>
  logInfo('User Action Broker Form Submit', { BrokerType: server });

/** Lets the user log in in a window of its own. Answers the code that the broker gives, if any. */
export const askForCode = async (
  bridge: IpcBridge,
  { address: url, userId, codeName }: WebLogin,
  { password = '', totp_secret: otp = '' }: AccountDraft,
): Promise<string | null> => {
  const redirect = await bridge.invoke('redirectToTsBrowser', { url, userId, password, otp });
  if (redirect[codeName]) return redirect[codeName];
  return URL.canParse(redirect.url) ? new URL(redirect.url).searchParams.get(codeName) : null;
};

/** Under this name the tab remembers the page that it has left for the broker's. */
const LEFT_PAGE = 'leftForBroker';

/** In a plain browser the broker's page takes the place of ours, and the return page finishes the login. */
export const leaveForBroker = (login: WebLogin, account: AccountDraft): void => {
  keepForReturn(account);
  sessionStorage.setItem(LEFT_PAGE, location.pathname);
  if (account.brokerServer === 'Kambala') logFormSubmit('Kambala');
  location.assign(login.address);
};

/** What the trader has to know before a login that takes him away from the dashboard; empty when he stays there. */
export const leavingText = (server: string | undefined): string =>
  isWebServer(server) && !ipcBridge()
    ? `You log in on ${server}'s own page, in place of this one: until you are back, no stop loss, target or rule acts. Price rules and timed exits end.`
    : '';

/** The page on which this tab's login has begun. The trader returns to it, and all that has to act waits until then. */
export const leftPage = (): string | null => sessionStorage.getItem(LEFT_PAGE);

/** Stores what the return page needs but must not learn from its address, which anyone can make up. */
const keepForReturn = ({
  brokerServer = '',
  id,
  tag,
  multiplier,
  proxyConfig,
  ...account
}: AccountDraft): void => {
  const pending = {
    ...getUserData(),
    ...(proxyConfig?.host && proxyConfig),
    api_secret: account.InteractiveSecretKey ?? '',
    id,
    tag,
    multiplier,
  };
  if (brokerServer === 'Kambala') {
    const { marketUserId = '', InteractiveUrl = '', MarketUrl = '', password, totp_secret } = account;
    const own = {
      interactiveUserId: marketUserId,
      InteractiveUrl,
      MarketUrl,
      accountPassword: password,
      totp_secret,
    };
    setLocalStorageData(storedKambalaLogin, { ...pending, ...own });
  } else {
    const { interactiveUserId = '', InteractiveApiKey: api_key = '' } = account;
    setLocalStorageData(storedPendingLogin, { ...pending, brokerServer, interactiveUserId, api_key });
  }
};

/** Shows a refusal, and answers its text. */
export const notifyRefusal = (message = ''): string => {
  const text = message || NO_TOKEN;
  enqueueSnackbar(text, { variant: 'error' });
  return text;
};

/** Shows why a login has failed, and answers the text; no notice and no text if the user has closed the window. */
export const notifyFailedLogin = (failure: unknown, server: string): string => {
  if (catchErrors(failure).isError) return notifyFailure(failure);
  const { message } = Object(failure) as { message?: string };
  const text = typeof failure === 'string' ? failure : message || `${server} Authentication failed`;
  return text.includes('User closed login window') ? '' : notifyRefusal(withoutChannel(text));
};
