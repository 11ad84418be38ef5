import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { WebServer } from '../../gateway';
import { deployment } from '../../model';
import { useUpstoxAuthToken, useUpstoxToken, useZerodhaToken } from '../../shell/account/page';
import { noteNewSession } from '../../shell/gateway/page';
import type { AccountDraft, SaveAccount, SaveReply, UpstoxLoginState, ZerodhaUserParams } from '../records';

/** A login that begins on the broker's own page. */
export interface WebLogin {
  /** Address of that page. It carries no secret. */
  address: string;
  /** The user whom the page asks to log in. */
  userId: string;
  /** The parameter in which the page brings back its code. */
  codeName: 'request_token' | 'code';
  /** Turns the code into a session that the account service keeps. */
  openSession: (code: string) => Promise<SaveReply>;
}

export const checksum = (...parts: (string | undefined)[]): string =>
  bytesToHex(sha256(utf8ToBytes(parts.join(''))));

export const withoutSlashes = (address = ''): string => address.replace(/\/+$/, '');

/** Where the broker sends the user when the login is done. */
export const returnAddress = (server: WebServer): string =>
  `${withoutSlashes(deployment().app.webAddress)}/${server.toLowerCase()}-redirect`;

/** The state that comes back with the code. A browser needs it, because it loads the page anew. */
const returnState = ({ interactiveUserId = '', InteractiveApiKey = '', id, proxyConfig }: AccountDraft) =>
  JSON.stringify({
    interactiveUserId,
    api_key: InteractiveApiKey,
    id,
    ...(proxyConfig?.host && { host: proxyConfig.host, port: proxyConfig.port }),
  } satisfies UpstoxLoginState | ZerodhaUserParams);

const sessionOwner = (account: AccountDraft) => ({
  InteractiveApiKey: account.InteractiveApiKey ?? '',
  InteractiveSecretKey: account.InteractiveSecretKey ?? '',
  interactiveUserId: account.interactiveUserId ?? '',
  id: account.id,
  multiplier: account.multiplier ?? undefined,
  // The service would keep an alias that is not sent.
  tag: account.tag ?? '',
  ...(account.proxyConfig?.host && { proxyConfig: account.proxyConfig }),
  // An empty text also takes what the account had at another server out of the service.
  ...(account.password === '' && { password: '' as const }),
  ...(account.totp_secret === '' && { totp_secret: '' as const }),
});

const addressWith = (page: string, query: Record<string, string>): string =>
  `${page}?${new URLSearchParams(query)}`;

/** The logins by server. For Kambala, `saveAccount` has the session opened along with the save. */
export const useWebLogins = (
  saveAccount: SaveAccount,
): Record<WebServer, (account: AccountDraft) => WebLogin> => {
  const { mutateAsync: storeZerodhaSession } = useZerodhaToken();
  const { mutateAsync: exchangeUpstoxCode } = useUpstoxAuthToken();
  const { mutateAsync: storeUpstoxSession } = useUpstoxToken();
  const { app, gateway, marketData } = deployment();

  return {
    Zerodha: (account) => {
      const owner = sessionOwner(account);
      return {
        address: addressWith(app.brokerLoginPages.zerodha, {
          v: '3',
          api_key: owner.InteractiveApiKey,
          redirect_params: `user_params=${returnState(account)}`,
        }),
        userId: owner.interactiveUserId,
        codeName: 'request_token',
        openSession: (request_token) =>
          storeZerodhaSession({
            ...owner,
            brokerServer: 'Zerodha',
            request_token,
            checksum: checksum(owner.InteractiveApiKey, request_token, owner.InteractiveSecretKey),
          }),
      };
    },

    Upstox: (account) => {
      const owner = sessionOwner(account);
      const redirect_uri = returnAddress('Upstox');
      return {
        address: addressWith(app.brokerLoginPages.upstox, {
          client_id: owner.InteractiveApiKey,
          redirect_uri,
          response_type: 'code',
          state: returnState(account),
        }),
        userId: owner.interactiveUserId,
        codeName: 'code',
        openSession: async (code) => {
          const { access_token } = await exchangeUpstoxCode({
            code,
            client_id: owner.InteractiveApiKey,
            client_secret: owner.InteractiveSecretKey,
            redirect_uri,
            grant_type: 'authorization_code',
          });
          // Upstox has ended the old session, even if the account service does not save the new one.
          if (account.id) noteNewSession({ ...account, id: account.id }, { interactive_token: access_token });
          return storeUpstoxSession({
            ...owner,
            access_token,
            InteractiveUrl: gateway.upstox_hft_url,
            MarketUrl: `${marketData.upstoxMarketApiUrl}/v3/feed/market-data-feed/authorize`,
          });
        },
      };
    },

    Kambala: (account) => {
      const clientId = account.marketUserId ?? '';
      const page = withoutSlashes(account.MarketUrl) || app.brokerLoginPages.kambala;
      return {
        address: addressWith(page, { client_id: clientId }),
        userId: clientId.split('_')[0] ?? '',
        codeName: 'code',
        openSession: (code) =>
          saveAccount({
            ...account,
            brokerServer: 'Kambala',
            MarketApiKey: '',
            MarketSecretKey: '',
            InteractiveApiKey: clientId,
            InteractiveUrl: withoutSlashes(account.InteractiveUrl),
            MarketUrl: withoutSlashes(account.MarketUrl),
            marketUserId: clientId,
            interactiveUserId: clientId,
            multiplier: account.multiplier ?? 1,
            payload: { code, checksum: checksum(clientId, account.InteractiveSecretKey, code) },
          }),
      };
    },
  };
};
