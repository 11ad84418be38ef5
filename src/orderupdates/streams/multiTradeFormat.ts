import { BrokersAlias, readSymbol } from '../../model';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { Fill, ReportedOrder, StreamFormat } from '../duties/format';
import { adding, averageOf, orNone, plainChange, plainOrder, replacing, sidesOf } from './rows';

/** `parent_order_id` stays with an order, `exchange_order_id` finds its row, `order_id` changes and cancels it. */
const readOrder = (row: BrokerRow): ReportedOrder => {
  const order = plainOrder(BrokersAlias.MULTITRADE, row);
  return {
    ...order,
    id: textIn(row.parent_order_id ?? row.order_id),
    isCarried: true,
    shownSymbol: order.tradingSymbol || order.shownSymbol,
  };
};

const fillId = (row: BrokerRow): string => textIn(row.trade_id).replace(/^0+/, '');

/** At this broker "CNC" is the product that is carried overnight. The positions show no other product. */
const readFill = (row: BrokerRow): Fill => ({
  ...readOrder(row),
  id: fillId(row) || JSON.stringify(row),
  price: numberIn(row.average_price),
  ...((row.product ?? 'CNC') !== 'CNC' && { unpatched: row.product === 'NRML' ? 'unread' : 'read' }),
});

const newPosition = ({ row, tag, tradingSymbol }: Fill): BrokerRow => {
  const {
    underlying: symbol,
    expiry: expiry_date,
    type: option_type = '',
    strike,
  } = readSymbol(tradingSymbol);
  return {
    ...{ symbol, expiry_date, option_type, strike_price: strike ? String(strike) : '' },
    ...{ order_id: '0', multiplier: '1', net_amount: '0', net_avg: '0' },
    ...{ client_id: '', member_id: '', manager_id: '' },
    ...{ exchange: row.Exchange, security_id: textIn(row.instrument_token), script_id: tag },
    ...{ security_type: 'OPTIDX', user_id: 'BRS', product: 'CNC', open_close: 'NONE' },
  };
};

const positionAfter = (fill: Fill, position: BrokerRow | undefined): BrokerRow => {
  const added = sidesOf(fill);
  const [boughtBefore, soldBefore] = [numberIn(position?.buy_qty), numberIn(position?.sell_qty)];
  const [bought, sold] = [boughtBefore + added.bought, soldBefore + added.sold];
  const buyAmount = boughtBefore * numberIn(position?.buy_avg) + added.buyAmount;
  const sellAmount = soldBefore * numberIn(position?.sell_avg) + added.sellAmount;
  return {
    ...(position ?? newPosition(fill)),
    buy_qty: String(bought),
    buy_amount: String(buyAmount),
    buy_avg: String(averageOf(buyAmount, bought)),
    sell_qty: String(sold),
    sell_amount: String(sellAmount),
    sell_avg: String(averageOf(sellAmount, sold)),
    net_qty: String(bought - sold),
  };
};

export const multiTradeFormat: StreamFormat = {
  readOrder,
  changeOf: plainChange,

  orderBook: rowsAt('data'),
  tradeBook: rowsAt('data'),
  tradeFields: { orderId: 'order_id', quantity: 'quantity' },
  withOrder: (orders, { row, shownSymbol }) =>
    replacing(orders, 'exchange_order_id', { ...row, average_price: row.price, tradingsymbol: shownSymbol }),
  fills: {
    read: readFill,
    idOf: fillId,
    positions: orNone(rowsAt('data')),
    isPositionOf: (position, { instrumentId }) => Number(position.security_id) === instrumentId,
    positionAfter,
    withTrade: (trades, { row }) => adding(trades, 'trade_id', row),
  },

  duties: {
    copies: 'orders',
    ownsByPrefix: true,
    retries: 'all',
    selfTradeWords: ['due to smpf', 'self'],
    tellsEveryRejection: 'throttled',
    tellsCancellations: 'throttled',
    ignoresEndedOrders: true,
    followsUp: 'priceRules',
  },
  logging: { name: 'multitrade', brokerType: 'multitrade' },
  refetchDelays: { orderBook: 600, tradeBook: 600, positions: 600, balance: 3000 },
  refetchesAfter: {
    order: ['orderBook', 'tradeBook'],
    copy: ['orderBook', 'tradeBook'],
    fill: ['positions', 'balance'],
  },
};
