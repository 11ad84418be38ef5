import { deployment, shortenOrderTag } from '../../model';
import type { BrokerAdapter } from './adapter';
import { limitOrMarket } from './fields';

/** Upstox has one address for orders and another for everything else. Its login ends at the account service. */
export const upstox: BrokerAdapter = {
  orderBody: (order) => ({
    quantity: order.orderQuantity,
    product: 'D',
    validity: 'DAY',
    price: order.limitPrice,
    tag: shortenOrderTag(order.orderUniqueIdentifier),
    instrument_token: order.exchangeInstrumentID,
    order_type: limitOrMarket(order.limitPrice),
    transaction_type: order.orderSide,
    disclosed_quantity: 0,
    trigger_price: 0,
    is_amo: false,
  }),
  placeOrder: () => ({ url: orders('/order/place') }),

  modifyBody: (change) => ({
    quantity: change.modifiedOrderQuantity,
    validity: 'DAY',
    price: change.modifiedLimitPrice,
    order_id: change.appOrderID,
    order_type: change.modifiedOrderType,
    trigger_price: 0,
  }),
  modifyOrder: () => ({ method: 'put', url: orders('/order/modify') }),
  cancelOrder: (_account, orderId) => ({
    method: 'delete',
    url: orders(`/order/cancel?order_id=${orderId}`),
    body: { order_id: String(orderId) },
  }),
  cancelAllOrders: () => ({ method: 'delete', url: portfolio('/order/multi/cancel'), body: {} }),

  positions: () => ({ method: 'get', url: portfolio('/portfolio/short-term-positions') }),
  orderBook: () => ({ method: 'get', url: portfolio('/order/retrieve-all') }),
  tradeBook: () => ({ method: 'get', url: portfolio('/order/trades/get-trades-for-day') }),
  balance: () => ({ method: 'get', url: portfolio('/user/get-funds-and-margin') }),
};

const orders = (path: string): string => `${deployment().gateway.upstox_hft_url}${path}`;
const portfolio = (path: string): string => `${deployment().gateway.upstox_pos_url}${path}`;
