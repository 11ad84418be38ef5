import { BrokersAlias, getInstrumentDetails, readSymbol } from '../../model';
import { loadedInstruments } from '../../model/page';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { Fill, ReportedOrder, StreamFormat } from '../duties/format';
import { greekSymbol } from '../positions/greek';
import { adding, listedOption, orNone, replacing, restOf, sideIn, sidesOf, stateIn } from './rows';

const types: Partial<Record<string, string>> = { 1: 'LIMIT', 2: 'MARKET', 3: 'SL', 4: 'SLM' };

const lotSizeOf = (tradingSymbol: string): number => {
  const { underlying, expiry } = readSymbol(tradingSymbol);
  return getInstrumentDetails(loadedInstruments()?.indexContractExpirations, underlying, expiry).LotSize;
};

/** The order book does not tell how much of a cancelled order filled: one lot at least if it has an average price. */
const unfilledIn = (row: BrokerRow, tradingSymbol: string): number => {
  const state = stateIn(row.order_status);
  const isPartUntold =
    state === 'cancelled' && numberIn(row.pending_qty) === 0 && numberIn(row.AvgTrdPrice) > 0;
  const unfilled = restOf(state, { quantity: row.qty, rest: row.pending_qty });
  return isPartUntold ? Math.max(0, unfilled - lotSizeOf(tradingSymbol)) : unfilled;
};

const readOrder = (row: BrokerRow): ReportedOrder => {
  const state = stateIn(row.order_status);
  const tradingSymbol = greekSymbol(textIn(row.symbol));
  return {
    row,
    id: textIn(row.gorderid),
    changeId: textIn(row.gorderid),
    tag: textIn(row.userTag || row.tag),
    status: textIn(row.order_status),
    state,
    reason: textIn(row.reason || row.remarks),
    isCarried: true,
    tradingSymbol,
    shownSymbol: state === 'cancelled' ? textIn(row.tradeSymbol) : tradingSymbol,
    instrumentId:
      Number(row.exch_token) || listedOption(BrokersAlias.GREEK, { symbol: tradingSymbol }).instrumentId || 0,
    brokerSymbol: textIn(row.symbol),
    side: sideIn(row.side),
    quantity: numberIn(row.qty),
    unfilled: unfilledIn(row, tradingSymbol),
    limitPrice: numberIn(row.price),
    averagePrice: numberIn(row.AvgTrdPrice),
    stopPrice: numberIn(row.trigger_price),
    type: types[textIn(row.order_type)] ?? textIn(row.order_type),
    placedAt: textIn(row.LogTime),
  };
};

const fillId = (row: BrokerRow): string => textIn(row.tradeid).replace(/^0+/, '');

const readFill = (row: BrokerRow): Fill => {
  const order = readOrder(row);
  const id = fillId(row) || JSON.stringify(row);
  return {
    ...order,
    id,
    quantity: numberIn(row.traded_qty),
    price: numberIn(row.traded_price),
    ...(row.product === 0 && { unpatched: 'read' }),
    copy: {
      orderId: textIn(row.eorderid) || id,
      orderQuantity: order.quantity,
      // `qty` may be that of the whole order.
      quantity: numberIn(row.traded_qty ?? row.qty),
      price: order.limitPrice || order.averagePrice,
      isDue: order.state === 'filled',
    },
  };
};

/** A fill tells how much its order had traded by then, and the trade book's row how much it has traded by now. */
const holdsPart = (listed: BrokerRow, { row }: Fill): boolean => {
  const rest = ({ pending_qty }: BrokerRow) => numberIn(pending_qty);
  const filled = (each: BrokerRow) => numberIn(each.qty) - rest(each);
  const isSameOrder = Boolean(row.eorderid) && textIn(listed.eorderid) === textIn(row.eorderid);
  return isSameOrder && 'pending_qty' in listed && rest(row) >= rest(listed) && filled(row) <= filled(listed);
};

const newPosition = ({ row }: Fill): BrokerRow => ({
  ...{ BSEToken: 0, NSEToken: 0, PAmt: 0, close: 0, isin: '', price_multiplier: 1, preNetQty: 0 },
  ProductType: row.product,
  account: row.GreekClientId,
  ltp: row.traded_price,
  expiry_date: row.expiryDate,
  instrument: row.instrument,
  lotQty: row.regular_lot,
  multiplier: row.multiplier,
  option_type: row.optionType,
  strike_price: row.strikePrice,
  sqoffToken: row.token || row.gtoken,
  token: row.token || row.gtoken,
  tradeSymbol: row.tradeSymbol,
  tickSize: row.tickSize,
  description: row.symbol,
});

const positionAfter = (fill: Fill, position: BrokerRow | undefined): BrokerRow => {
  const { bought, sold, buyAmount, sellAmount } = sidesOf(fill);
  return {
    ...(position ?? newPosition(fill)),
    buyQty: numberIn(position?.buyQty) + bought,
    buyAmt: numberIn(position?.buyAmt) + buyAmount,
    sellQty: numberIn(position?.sellQty) + sold,
    sellAmt: numberIn(position?.sellAmt) + sellAmount,
  };
};

export const greekFormat: StreamFormat = {
  readOrder,
  changeOf: ({ row, id, tag, tradingSymbol, unfilled, limitPrice, stopPrice }) => ({
    appOrderID: id,
    instrument_token: textIn(row.token),
    tradingSymbol: textIn(row.symbol),
    transactionType: textIn(row.side),
    modifiedProductType: textIn(row.product),
    modifiedOrderType: textIn(row.order_type),
    modifiedOrderQuantity: unfilled,
    lotSize: lotSizeOf(tradingSymbol),
    modifiedLimitPrice: limitPrice,
    modifiedTimeInForce: textIn(row.validity),
    orderUniqueIdentifier: tag,
    modifiedStopPrice: stopPrice,
    modifiedDisclosedQuantity: 0,
  }),

  orderBook: rowsAt('data'),
  tradeBook: rowsAt('data'),
  withOrder: (orders, { row, tradingSymbol, instrumentId }) =>
    replacing(orders, 'gorderid', {
      ...row,
      symbol: tradingSymbol,
      exch_token: row.exch_token || instrumentId,
    }),
  fills: {
    read: readFill,
    idOf: fillId,
    wholeOrderOf: (row) =>
      !row.tradeid && stateIn(row.order_status) === 'filled' ? textIn(row.eorderid) : '',
    holdsPart,
    positions: orNone(rowsAt('data')),
    isPositionOf: (position, { row }) => Number(position.token) === Number(row.gtoken || row.token),
    positionAfter,
    withTrade: (trades, { row }) => adding(trades, 'eorderid', row),
  },

  duties: {
    copies: 'fills',
    ownsByPrefix: true,
    retries: 'all',
    selfTradeWords: ['due to smpf', 'selftrade'],
    tellsEveryRejection: 'throttled',
    tellsCancellations: 'throttled',
    ignoresEndedOrders: true,
    followsUp: 'priceRules',
  },
  logging: { name: 'Greek', brokerType: 'Greek', positionLine: ({ row }) => ['updatedPosition', row] },
  refetchDelays: { orderBook: 2000, tradeBook: 2000, positions: 2300, balance: 5000 },
  refetchesAfter: {
    order: ['orderBook', 'tradeBook'],
    copy: ['orderBook', 'tradeBook'],
    fill: ['positions', 'balance'],
  },
};
