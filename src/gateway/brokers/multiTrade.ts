import { BrokersAlias, shortenOrderTag } from '../../model';
import { callAPI } from '../requestCore';
import type { AccountToLogIn, BrokerAdapter, LoginReply } from './adapter';
import { LOGIN_TIMEOUT, limitOrMarket, text, tradingAddress } from './fields';

export const multiTrade: BrokerAdapter = {
  orderBody: (order) => ({
    tradingsecurity: text(order.exchangeInstrumentID),
    exchange: order.exchangeSegment,
    transaction_type: order.orderSide,
    quantity: text(order.orderQuantity),
    validity: 'DAY',
    order_type: limitOrMarket(order.limitPrice),
    price: text(order.limitPrice),
    product: 'CNC',
    tag: shortenOrderTag(order.orderUniqueIdentifier),
    status: 'Executed',
    userid: order.clientID,
  }),
  placeOrder: (account) => ({ url: `${tradingAddress(account)}/orders/regular` }),

  modifyBody: (change) => ({
    order_type: text(change.modifiedOrderType),
    quantity: change.modifiedOrderQuantity,
    price: text(change.modifiedLimitPrice, '0'),
    validity: 'DAY',
    trigger_price: '0',
  }),
  modifyOrder: (account, { appOrderID }) => ({
    method: 'put',
    url: `${tradingAddress(account)}/orders/regular/${appOrderID}`,
  }),
  cancelOrder: (account, orderId) => ({
    method: 'delete',
    url: `${tradingAddress(account)}/orders/regular/${orderId}`,
    body: {},
  }),

  positions: (account) => ({ method: 'get', url: `${tradingAddress(account)}/netposition` }),
  orderBook: (account) => ({ method: 'get', url: `${tradingAddress(account)}/orders` }),
  tradeBook: (account) => ({ method: 'get', url: `${tradingAddress(account)}/trades` }),
  balance: (account) => ({ method: 'get', url: `${tradingAddress(account)}/user/margins` }),
};

export const multiTradeLogin = async (account: AccountToLogIn): Promise<LoginReply> => {
  const { InteractiveUrl, InteractiveApiKey, InteractiveSecretKey, proxyConfig } = account;
  const reply = await callAPI<LoginReply & { status?: string; data?: { request_token?: string } }>({
    url: `${InteractiveUrl}/connect/login`,
    data: { api_key: InteractiveApiKey, api_secrets: InteractiveSecretKey },
    brokerName: BrokersAlias.MULTITRADE,
    proxyConfig,
    timeout: LOGIN_TIMEOUT,
  });
  if (reply.status === 'successful') {
    reply.token_Data = {
      interactive_url: InteractiveUrl,
      interactive_token: `${InteractiveApiKey}:${reply.data?.request_token}`,
    };
  }
  return reply;
};
