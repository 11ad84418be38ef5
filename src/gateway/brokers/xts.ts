import { type BrokerAccount, deployment, isOn, shortenOrderTag } from '../../model';
import { catchErrors, isRefusal } from '../brokerReplies';
import type { GatewayRequests } from '../channels';
import { maskSecrets } from '../maskSecrets';
import { callAPI } from '../requestCore';
import type { AccountToLogIn, BrokerAdapter, LoginReply } from './adapter';
import { LOGIN_TIMEOUT, text, tradingAddress } from './fields';

/** XTS: many brokers run this trading API, each at an address of its own. */
export const xts: BrokerAdapter = {
  orderBody: ({ order_id, tradingSymbol, lotSize, ...order }) => ({
    ...order,
    orderUniqueIdentifier: shortenOrderTag(order.orderUniqueIdentifier),
    apiOrderSource: 'Pavona',
  }),
  placeOrder: (account) => ({ url: `${tradingAddress(account)}/orders` }),

  modifyBody: ({ instrument_token, transactionType, lotSize, ...change }, account) => ({
    ...change,
    orderUniqueIdentifier: change.orderUniqueIdentifier || 'Manual',
    appOrderID: text(change.appOrderID, '0'),
    ...(mustNameClient(account) && { clientID: account.client_code }),
  }),
  modifyOrder: (account, { appOrderID }) => ({
    method: 'put',
    url: `${tradingAddress(account)}/orders?appOrderID=${text(appOrderID, '0')}`,
  }),
  cancelOrder: (account, orderId) => ({
    method: 'delete',
    url: `${tradingAddress(account)}/orders?appOrderID=${orderId}${
      mustNameClient(account) ? `&clientID=${text(account.client_code)}` : ''
    }`,
    body: {},
  }),
  cancelAllOrders: (account, body) => ({
    url: `${tradingAddress(account)}/orders/cancelall`,
    body: {
      ...body,
      ...(mustNameClient(account) && account.client_code && { clientID: account.client_code }),
    },
  }),

  positions: (account, { clientId, isNetWise }) => {
    const query = `positions?dayOrNet=${isOn(isNetWise) ? 'NetWise' : 'DayWise'}`;
    const path = isOn(account.isDealerClient)
      ? `dealer${query}`
      : `${isOn(account.isDealer) ? 'dealer' : ''}${query}&clientID=${text(clientId)}`;
    return { method: 'get', url: `${tradingAddress(account)}/portfolio/${path}` };
  },
  orderBook: (account, { clientId }) => {
    const isDealer = isOn(account.isDealer) || isOn(account.isDealerClient);
    const path = isDealer ? 'orders/dealerorderbook' : `orders?clientID=${text(clientId)}`;
    return { method: 'get', url: `${tradingAddress(account)}/${path}` };
  },
  tradeBook: (account, { clientId }) => {
    const path = isOn(account.isDealerClient)
      ? 'dealertradebook'
      : `${isOn(account.isDealer) ? 'dealertradebook' : 'trades'}?clientID=${text(clientId)}`;
    return { method: 'get', url: `${tradingAddress(account)}/orders/${path}` };
  },
  balance: (account, { userId }) => ({
    method: 'get',
    url: `${tradingAddress(account)}/user/balance?clientID=${text(userId)}`,
  }),
};

/** Whether the account trades for a client whom the session does not name. */
const mustNameClient = ({ isInvestorClient }: BrokerAccount): boolean =>
  isInvestorClient != null && !isOn(isInvestorClient);

/** Every XTS call answers in this form. */
type XtsReply = LoginReply & {
  type?: 'success' | 'error';
  description?: string;
  result?: { token?: string; uniqueKey?: string; connectionString?: string; accessToken?: string };
};

export interface HostLookupResult {
  /** Must accompany the session request; empty when the lookup gave none. */
  uniqueKey: string;
  /** Where the account trades. */
  connectionString: string;
  MarketUrl?: string;
  /** Why the lookup has told nothing. */
  failure?: unknown;
}

/**
 * Asks the broker's lookup service where the account trades, because most XTS brokers do not publish that. An account
 * that names the trading address itself gets no usable answer, and keeps its address.
 */
export const xtsHostLookup = async (account: AccountToLogIn): Promise<HostLookupResult> => {
  const { InteractiveUrl = '', MarketUrl, proxyConfig } = account;
  const { hostLookupPassword, HOST_LOOKUP_V2_HOSTS = [] } = deployment().gateway;
  const isNewer = HOST_LOOKUP_V2_HOSTS.some((host) => InteractiveUrl.includes(host));
  const data = {
    AccessPassword: hostLookupPassword,
    version: isNewer ? 'interactive_1.0.2' : 'interactive_1.0.1',
  };
  try {
    const reply = await callAPI<XtsReply>({ url: InteractiveUrl, data, proxyConfig, timeout: LOGIN_TIMEOUT });
    const { uniqueKey, connectionString } = reply.result ?? {};
    return {
      uniqueKey: uniqueKey || '',
      connectionString: connectionString || InteractiveUrl,
      MarketUrl,
    };
  } catch (failure) {
    return { uniqueKey: '', connectionString: InteractiveUrl, MarketUrl, failure };
  }
};

/** Opens the session for prices. The account can trade without it. */
export const xtsMarketLogin = async (account: AccountToLogIn): Promise<XtsReply | undefined> => {
  const { MarketUrl, MarketApiKey, MarketSecretKey, proxyConfig } = account;
  const data = { appKey: MarketApiKey, secretKey: MarketSecretKey, source: 'WebAPI' };
  try {
    const url = `${MarketUrl}/auth/login`;
    const reply = await callAPI<XtsReply | string>({ url, data, proxyConfig, timeout: LOGIN_TIMEOUT });
    if (typeof reply === 'string') throw new Error('A page answered in place of the price server.');
    if (reply.type === 'success') reply.token_Data = { market_token: reply.result?.token };
    return reply;
  } catch (failure) {
    console.error('The XTS market login failed:', maskSecrets(failure));
    return undefined;
  }
};

/** Opens the session for orders. */
export const xtsInteractiveLogin = async (
  account: AccountToLogIn,
  { uniqueKey, connectionString, failure }: HostLookupResult,
): Promise<XtsReply> => {
  const { InteractiveApiKey, InteractiveSecretKey, accessToken, proxyConfig } = account;
  const reply = await callAPI<XtsReply>({
    url: `${connectionString}/user/session`,
    data: {
      appKey: InteractiveApiKey,
      secretKey: InteractiveSecretKey,
      source: 'WebAPI',
      ...(uniqueKey && { uniqueKey }),
      ...(accessToken && { accessToken }),
    },
    proxyConfig,
    timeout: LOGIN_TIMEOUT,
  }).catch((refusal) => {
    // Where the lookup was too busy, or not reached, its own address was asked for the session, and opens none. Only an
    // account that names its trading address itself hears the broker there, in the form of every XTS answer. The lookup
    // may use that form as well, to say that it knows no such request.
    const { statusCode, errorData } = catchErrors(refusal);
    const isOfOther = statusCode === 404 || (statusCode !== undefined && errorData?.type !== 'error');
    throw isOfOther && failure && !isRefusal(failure) ? failure : refusal;
  });
  if (reply.type === 'success') {
    reply.token_Data = {
      interactive_url: connectionString,
      interactive_token: reply.result?.token,
      sid: accessToken,
    };
  }
  return reply;
};

/** Turns a one-time code into the access token that some brokers want with the session request. */
export const verifyXtsCode = async (account: AccountToLogIn, pin: string): Promise<string | undefined> => {
  const { InteractiveUrl, marketUserId, InteractiveApiKey, password, proxyConfig } = account;
  const reply = await callAPI<XtsReply>({
    url: `${InteractiveUrl}/auth/verifytotp`,
    data: { source: 'TWSAPI', userID: marketUserId, appKey: InteractiveApiKey, password, pin },
    proxyConfig,
    timeout: LOGIN_TIMEOUT,
  });
  return reply.result?.accessToken;
};

/** Looks up the trading address and opens a session there, for a pair of keys that belongs to no account yet. */
export const authenticateInteractiveXts = async ({
  url,
  appKey,
  secretKey,
}: Parameters<GatewayRequests['authenticateInteractiveXts']>[0]) => {
  const AccessPassword = deployment().gateway.hostLookupPassword;
  const lookup = await callAPI<XtsReply>({ url, data: { AccessPassword, version: 'interactive_1.0.1' } });
  const { uniqueKey, connectionString } = lookup.result ?? {};
  if (!uniqueKey || !connectionString) throw new Error('Invalid response from Host Lookup API.');
  const data = await callAPI({
    url: `${connectionString}/user/session`,
    data: { appKey, secretKey, source: 'WebAPI', uniqueKey },
  });
  return { connectionString, data };
};
