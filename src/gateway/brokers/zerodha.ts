import { BrokersAlias, deployment, shortenOrderTag } from '../../model';
import { callAPI } from '../requestCore';
import type { AccountToLogIn, BrokerAdapter, LoginReply } from './adapter';
import { LOGIN_TIMEOUT, limitOrMarket, text } from './fields';

export const zerodha: BrokerAdapter = {
  orderBody: (order) => ({
    tradingsymbol: text(order.tradingSymbol),
    exchange: order.exchangeSegment === 'NSEFO' ? 'NFO' : 'BFO',
    transaction_type: order.orderSide.toUpperCase(),
    order_type: limitOrMarket(order.limitPrice),
    quantity: Number(order.orderQuantity) || 0,
    product: 'NRML',
    validity: 'DAY',
    price: Number(order.limitPrice) || 0,
    tag: shortenOrderTag(order.orderUniqueIdentifier),
    ...marketProtection(limitOrMarket(order.limitPrice)),
  }),
  placeOrder: () => ({ url: address('/orders/regular') }),

  modifyBody: (change) => ({
    order_type: change.modifiedOrderType,
    quantity: Number(change.modifiedOrderQuantity) || 0,
    validity: 'DAY',
    price: Number(change.modifiedLimitPrice) || 0,
    ...marketProtection(change.modifiedOrderType),
  }),
  modifyOrder: (_account, { appOrderID }) => ({
    method: 'put',
    url: address(`/orders/regular/${appOrderID}`),
  }),
  cancelOrder: (_account, orderId) => ({
    method: 'delete',
    url: address(`/orders/regular/${orderId}`),
    body: {},
  }),

  positions: () => ({ method: 'get', url: address('/portfolio/positions') }),
  orderBook: () => ({ method: 'get', url: address('/orders') }),
  tradeBook: () => ({ method: 'get', url: address('/trades') }),
  balance: () => ({ method: 'get', url: address('/user/margins') }),
};

/** The broker refuses a market order without this field; -1 lets the broker choose the price band. */
const marketProtection = (orderType: string) => (orderType === 'MARKET' ? { market_protection: -1 } : {});

const address = (path: string): string => `${deployment().gateway.zerodha_url}${path}`;

/** Exchanges the request token from the broker's login page for a session. */
export const zerodhaSessionToken = async (account: AccountToLogIn): Promise<LoginReply> => {
  const { InteractiveApiKey, checksum, request_token, proxyConfig } = account;
  const reply = await callAPI<
    LoginReply & { status?: string; data?: { access_token?: string; public_token?: string } }
  >({
    url: address('/session/token'),
    data: { api_key: InteractiveApiKey, checksum, request_token },
    brokerName: BrokersAlias.Zerodha,
    authToken: InteractiveApiKey,
    proxyConfig,
    timeout: LOGIN_TIMEOUT,
  });
  if (reply.status === 'success') {
    reply.token_Data = {
      interactive_token: `token ${InteractiveApiKey}:${reply.data?.access_token}`,
      market_token: reply.data?.public_token,
    };
  }
  return reply;
};
