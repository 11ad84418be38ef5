import { type BrokerAccount, deployment, shortenOrderTag } from '../../model';
import { lackOfAnswer, postLogin, type RefusedLogin } from '../loginCall';
import { isSuccess, statusMessage } from '../requestCore';
import { log, outside } from '../surroundings';
import type { AccountToLogIn, BrokerAdapter, LoginReply } from './adapter';
import { isAtBse, limitOrMarket, text } from './fields';

export const angelOne: BrokerAdapter = {
  orderBody: (order) => ({
    variety: 'NORMAL',
    tradingsymbol: text(order.tradingSymbol),
    symboltoken: text(order.exchangeInstrumentID),
    transactiontype: order.orderSide.toUpperCase(),
    exchange: order.exchangeSegment === 'NSEFO' ? 'NFO' : 'BFO',
    ordertype: limitOrMarket(order.limitPrice),
    producttype: 'CARRYFORWARD',
    duration: 'DAY',
    price: text(order.limitPrice, '0'),
    quantity: text(order.orderQuantity, '0'),
    ordertag: shortenOrderTag(order.orderUniqueIdentifier),
  }),
  placeOrder: (account) => ({
    url: address('/order/v1/placeOrder'),
    ...apiKey(account),
    refusal,
  }),

  modifyBody: (change) => ({
    variety: 'NORMAL',
    tradingsymbol: text(change.tradingSymbol),
    orderid: text(change.appOrderID),
    symboltoken: text(change.instrument_token),
    exchange: isAtBse(change) ? 'BFO' : 'NFO',
    ordertype: change.modifiedOrderType,
    producttype: 'CARRYFORWARD',
    duration: 'DAY',
    price: text(change.modifiedLimitPrice, '0'),
    quantity: text(change.modifiedOrderQuantity, '0'),
    ordertag: text(change.orderUniqueIdentifier),
  }),
  modifyOrder: (account) => ({ url: address('/order/v1/modifyOrder'), ...apiKey(account), refusal }),
  cancelOrder: (account, orderId) => ({
    url: address('/order/v1/cancelOrder'),
    ...apiKey(account),
    body: { orderid: String(orderId), variety: 'NORMAL' },
    refusal,
  }),

  positions: (account) => ({ method: 'get', url: address('/order/v1/getPosition'), ...apiKey(account) }),
  orderBook: (account) => ({
    method: 'get',
    url: address('/order/v1/getOrderBook'),
    ...apiKey(account),
    refusal: (reply) => {
      const { status, message } = (reply || {}) as AngelOneReply;
      return status === false ? text(message) : undefined;
    },
  }),
  tradeBook: (account) => ({ method: 'get', url: address('/order/v1/getTradeBook'), ...apiKey(account) }),
  balance: (account) => ({ method: 'get', url: address('/user/v1/getRMS'), ...apiKey(account) }),
};

interface AngelOneReply {
  status?: boolean;
  success?: boolean;
  message?: string;
}

const refusal = (reply: unknown): string | undefined => {
  const { status, success, message } = (reply || {}) as AngelOneReply;
  return status === false || success === false ? text(message) : undefined;
};

const address = (path: string): string => `${deployment().gateway.angleOne_url}${path}`;

const apiKey = (account: BrokerAccount) => ({ sid: account.InteractiveApiKey });

const NO_ADDRESS = '127.0.0.1';

/** The addresses that a login names. Without an answer from the echo service, 127.0.0.1 stands for the public one. */
const getClientNetworkInfo = async () => {
  const info = { PublicIP: NO_ADDRESS, LocalIP: NO_ADDRESS, MACAddress: '00:00:00:00:00:00' };
  try {
    const url = `${deployment().gateway.ipEchoUrl}?format=text`;
    const reply = await outside().http.send({ method: 'get', url, headers: {}, timeout: 5_000 });
    if (!isSuccess(reply)) throw new Error(statusMessage(reply));
    info.PublicIP = reply.body.trim() || NO_ADDRESS;
  } catch (failure) {
    log('error', 'AngleOne: Failed to fetch Public IP', { error: failure });
  }
  return info;
};

/** Logs in with password and code. */
export const angelOneLogin = (account: AccountToLogIn): Promise<LoginReply> =>
  openSession(account, {
    path: '/user/v1/loginByPassword',
    body: { clientcode: account.interactiveUserId, password: account.password, totp: account.totp },
    refused: 'Login failed at AngleOne',
    failed: 'An error occurred',
  });

/** Renews the session that the account has. */
export const angelOneRefreshToken = (account: AccountToLogIn): Promise<LoginReply> =>
  openSession(account, {
    path: '/jwt/v1/generateTokens',
    body: { refreshToken: account.token?.sid },
    headers: { Authorization: `Bearer ${account.token?.interactive_token}` },
    refused: 'Token refresh failed at AngleOne',
    failed: 'An error occurred during token refresh',
  });

interface SessionRequest {
  path: string;
  body: object;
  headers?: Record<string, string>;
  /** What the user is told when the broker gives no reason: after its refusal, and after a failed call. */
  refused: string;
  failed: string;
}

type SessionReply = LoginReply &
  AngelOneReply & { data?: { jwtToken?: string; refreshToken?: string; feedToken?: string } };

const openSession = async (account: AccountToLogIn, request: SessionRequest): Promise<LoginReply> => {
  const { PublicIP, LocalIP, MACAddress } = await getClientNetworkInfo();
  const headers = {
    'Content-Type': 'application/json',
    'X-UserType': 'USER',
    'X-SourceID': 'WEB',
    'X-PrivateKey': account.InteractiveApiKey,
    'X-ClientLocalIP': LocalIP,
    'X-ClientPublicIP': PublicIP,
    'X-MACAddress': MACAddress,
    ...request.headers,
  };
  const url = `${deployment().gateway.angelOneLoginUrl}/rest/auth/angelbroking${request.path}`;
  try {
    const reply = await postLogin<SessionReply>(account, url, headers, JSON.stringify(request.body));
    if (refusal(reply) !== undefined) return { isError: true, error: reply.message || request.refused };
    if (reply.status === true) {
      reply.token_Data = {
        interactive_token: reply.data?.jwtToken,
        sid: reply.data?.refreshToken,
        market_token: reply.data?.feedToken,
      };
    }
    return reply;
  } catch (failure) {
    const { status, reply, message } = failure as Partial<RefusedLogin>;
    if (status === 404) return { isError: true, error: 'Interactive Data Resource not found (404)' };
    return {
      isError: true,
      error: (reply as AngelOneReply | undefined)?.message || message || request.failed,
      ...lackOfAnswer(failure),
    };
  }
};
