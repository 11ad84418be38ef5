import { type BrokerAccount, deployment, now, shortenOrderTag } from '../../model';
import type { BrokerAdapter } from './adapter';
import { text } from './fields';

/** Paper orders stand at the account service. There is nothing to log in to, and only an order book to read. */
export const paperTrade: BrokerAdapter = {
  orderBody: (order) => {
    const isLimit = order.orderType === 'LIMIT';
    return {
      instrument_token: text(order.exchangeInstrumentID),
      exchange: order.exchangeSegment,
      transaction_type: order.orderSide,
      quantity: text(order.orderQuantity),
      validity: 'DAY',
      order_type: isLimit ? 'LIMIT' : 'MARKET',
      price: text(order.limitPrice),
      average_price: text(order.limitPrice),
      pending_quantity: 0,
      order_timestamp: new Date(now()).toISOString(),
      product: order.productType,
      tag: shortenOrderTag(order.orderUniqueIdentifier),
      tradingsymbol: order.tradingSymbol,
      status: isLimit ? 'New' : 'Execute',
      order_id: order.order_id,
    };
  },
  placeOrder: (account) => ({ url: address('/orders/create'), ...userToken(account) }),

  cancelOrder: (account, orderId) => ({
    url: address('/orders/create'),
    ...userToken(account),
    body: { order_id: orderId, status: 'Cancelled' },
  }),
  cancelListedOrder: (account, orderId) => paperTrade.cancelOrder(account, Number(orderId)),

  orderBook: (account) => ({ method: 'get', url: address('/orders/get'), ...userToken(account) }),
};

const address = (path: string): string => `${deployment().account.python_server_url}${path}`;

const userToken = (account: BrokerAccount) => ({
  authToken: text(account.token?.access_token),
  isBearer: true,
});
