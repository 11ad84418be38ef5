import { deployment } from '../model/deployment';
import type { LoginView, Platform } from '../shell/platform';
import type { BrokerLoginRedirect, BrokerLoginRequest } from '../shell/records';
import { autofillScript } from './brokerLoginAutofill';
import { checkWebAddress } from './webAddress';

const RETURN_PATHS = ['/kambala-redirect', '/zerodha-redirect', '/upstox-redirect'];
const LOCAL_RETURN_ADDRESS = 'http://localhost:3001';

/** Lets the user log in on the broker's own page, and returns what that page's return address carries. */
export const openBrokerLoginWindow = (
  platform: Platform,
  request: string | BrokerLoginRequest,
): Promise<BrokerLoginRedirect> =>
  new Promise((resolve, reject) => {
    const login = typeof request === 'string' ? { url: request } : request;
    checkWebAddress(login.url);
    const view = platform.openLoginView({ size: { width: 900, height: 700 }, placeholder: PLACEHOLDER });

    let isDone = false;
    const end = (settle: () => void) => {
      if (isDone) return;
      isDone = true;
      view.close();
      settle();
    };

    view.onNavigating((address) => {
      if (!isReturnAddress(address)) return false;
      end(() => resolve(readRedirect(address)));
      return true;
    });
    view.onPageReady(() => {
      if (!isDone) autofillBrokerLogin(view, login);
    });
    view.onLoadFailed((reason) => {
      // An aborted load is one that another navigation has replaced.
      if (reason !== 'ERR_ABORTED') end(() => reject(new Error(`Failed to load URL: ${reason}`)));
    });
    view.onClosed(() => end(() => reject(new Error('User closed login window'))));
    view.load(login.url).catch((error) => {
      const reason = withoutAddresses(String(error?.message ?? error));
      if (isDone || reason.includes('ERR_ABORTED')) return;
      console.error('Failed to load authUrl:', reason);
      end(() => reject(new Error(reason)));
    });
  });

/** Whether the broker's page returns to the program. Login addresses often have the same paths, but in their query. */
const isReturnAddress = (address: string) => {
  const [beforeQuery = ''] = address.split('?');
  return RETURN_PATHS.some((path) => beforeQuery.includes(path)) || address.startsWith(LOCAL_RETURN_ADDRESS);
};

const readRedirect = (url: string): BrokerLoginRedirect => {
  if (!URL.canParse(url)) return { url };
  const query = new URL(url).searchParams;
  const read = (name: string) => query.get(name) ?? undefined;
  return {
    code: read('code'),
    state: read('state'),
    request_token: read('request_token'),
    user_params: read('user_params'),
    url,
  };
};

const autofillBrokerLogin = (view: LoginView, login: BrokerLoginRequest) => {
  const host = trustedHost(view.address(), login.url);
  if (!host || !(login.userId || login.password || login.otp)) return;
  // Without the autofill the user fills the form by hand.
  view.run(autofillScript(host, login)).catch(() => {});
};

/** The page's host, if the user's password may be filled in there; otherwise nothing. */
const trustedHost = (pageAddress: string, loginAddress: string) => {
  if (!URL.canParse(pageAddress) || !URL.canParse(loginAddress)) return undefined;
  const { brokerLoginHosts = [], sandboxLoginHost } = deployment().shell;
  const { protocol, host } = new URL(pageAddress);
  const isBroker = protocol === 'https:' && [new URL(loginAddress).host, ...brokerLoginHosts].includes(host);
  return isBroker || (host && host === sandboxLoginHost) ? host : undefined;
};

/** Login addresses carry secrets in their query. */
const withoutAddresses = (text: string) => text.replace(/\bhttps?:\S+/g, 'the login page');

const PLACEHOLDER = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <title>Connecting to Broker...</title>
    <style>
      body { margin: 0; height: 100vh; display: grid; place-items: center; background: #282c34; }
      main { padding: 40px 56px; border-radius: 12px; background: #fff; color: #333; font-family: sans-serif; text-align: center; }
      h1 { font-size: 20px; }
      .spinner { width: 40px; height: 40px; margin: auto; border: 4px solid #ddd; border-top-color: #1976d2; border-radius: 50%; animation: turn 1s linear infinite; }
      @keyframes turn { to { transform: rotate(360deg); } }
    </style>
  </head>
  <body>
    <main>
      <div class="spinner"></div>
      <h1>Connecting to Broker...</h1>
      <p>Please wait while the login page loads</p>
    </main>
  </body>
</html>`;
