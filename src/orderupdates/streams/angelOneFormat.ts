import { BrokersAlias } from '../../model';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { Fill, ReportedOrder, StreamFormat } from '../duties/format';
import {
  averageOf,
  completionOf,
  listedOption,
  orNone,
  replacing,
  restOf,
  sideIn,
  sidesOf,
  stateIn,
} from './rows';

const newPosition = ({ row }: Fill): BrokerRow => {
  const {
    symboltoken,
    instrumenttype,
    exchange,
    producttype,
    tradingsymbol,
    optiontype,
    expirydate,
    lotsize,
  } = row;
  return {
    ...{ symboltoken, instrumenttype, exchange, producttype, tradingsymbol, optiontype, expirydate, lotsize },
    symbolname: textIn(tradingsymbol).match(/^[A-Za-z]*/)?.[0],
    strikeprice: textIn(row.strikeprice),
    ...{ priceden: '1.00', pricenum: '1.00', genden: '1.00', gennum: '1.00', precision: '2' },
    ...{ multiplier: '-1', boardlotsize: '1', symbolgroup: 'XX', avgnetprice: '0.0', netprice: '0.0' },
    ...{ cfbuyqty: '0', cfbuyamount: '0.0', cfbuyavgprice: '0.0' },
    ...{ cfsellqty: '0', cfsellamount: '0.0', cfsellavgprice: '0.0' },
    ...{ buyqty: '0', buyamount: '0.0', buyavgprice: '0.0', totalbuyvalue: '0.0', totalbuyavgprice: '0.0' },
    ...{
      sellqty: '0',
      sellamount: '0.0',
      sellavgprice: '0.0',
      totalsellvalue: '0.0',
      totalsellavgprice: '0.0',
    },
    ...{ pnl: '0.00', realised: '0.00', unrealised: '0.00', ltp: '0.0', close: '0.0' },
  };
};

/** One side of a position after the fill: today's trades, and the same with what was carried in. */
const sideAfter = (side: 'buy' | 'sell', position: BrokerRow, quantity: number, amount: number) => {
  const today = numberIn(position[`${side}qty`]) + quantity;
  const todaysAmount = numberIn(position[`${side}amount`]) + amount;
  const total = today + numberIn(position[`cf${side}qty`]);
  const value = todaysAmount + numberIn(position[`cf${side}amount`]);
  const fields = quantity > 0 && {
    [`${side}qty`]: String(today),
    [`${side}amount`]: todaysAmount.toFixed(2),
    [`${side}avgprice`]: averageOf(todaysAmount, today).toFixed(2),
    [`total${side}value`]: value.toFixed(2),
    [`total${side}avgprice`]: averageOf(value, total).toFixed(2),
  };
  return { todaysAmount, total, value, fields };
};

const positionAfter = (fill: Fill, position: BrokerRow | undefined): BrokerRow => {
  const before = position ?? newPosition(fill);
  const { bought, sold, buyAmount, sellAmount } = sidesOf(fill);
  const buys = sideAfter('buy', before, bought, buyAmount);
  const sells = sideAfter('sell', before, sold, sellAmount);
  const net = buys.total - sells.total;
  const lastPrice = numberIn(before.ltp);
  return {
    ...before,
    ...buys.fields,
    ...sells.fields,
    netqty: String(net),
    netvalue: (buys.todaysAmount - sells.todaysAmount).toFixed(2),
    ...(lastPrice !== 0 && { pnl: (net * lastPrice + sells.value - buys.value).toFixed(2) }),
  };
};

const readOrder = (row: BrokerRow): ReportedOrder => {
  const state = stateIn(row.orderstatus, row.status);
  return {
    row,
    id: textIn(row.orderid),
    changeId: textIn(row.orderid),
    tag: textIn(row.ordertag),
    status: textIn(row.orderstatus || row.status),
    state,
    reason: textIn(row.text),
    isCarried: row.producttype === 'CARRYFORWARD',
    ...listedOption(BrokersAlias.ANGLEONE, { id: row.symboltoken }),
    shownSymbol: textIn(row.tradingsymbol),
    brokerSymbol: textIn(row.tradingsymbol),
    side: sideIn(row.transactiontype),
    quantity: numberIn(row.quantity),
    unfilled: restOf(state, {
      quantity: row.quantity,
      filled: row.filledshares,
      rest: row.unfilledshares ?? row.unFldSz,
    }),
    limitPrice: numberIn(row.price),
    averagePrice: numberIn(row.averageprice),
    stopPrice: numberIn(row.triggerprice),
    type: textIn(row.ordertype),
    placedAt: textIn(row.exchtime),
  };
};

export const angelOneFormat: StreamFormat = {
  readOrder,
  changeOf: ({ row, id, tag, quantity, limitPrice }) => ({
    appOrderID: id,
    instrument_token: textIn(row.symboltoken),
    tradingSymbol: textIn(row.tradingsymbol),
    transactionType: textIn(row.transactiontype),
    modifiedProductType: textIn(row.producttype),
    modifiedOrderType: textIn(row.ordertype),
    modifiedOrderQuantity: quantity,
    modifiedLimitPrice: limitPrice,
    modifiedTimeInForce: textIn(row.duration),
    orderUniqueIdentifier: tag,
    modifiedStopPrice: numberIn(row.stoploss),
    modifiedDisclosedQuantity: 0,
  }),

  orderBook: rowsAt('data'),
  tradeBook: rowsAt('data'),
  tradeFields: { orderId: 'orderid', quantity: 'fillsize' },
  withOrder: (orders, { row }) =>
    replacing(orders, 'orderid', { ...row, average_price: textIn(row.averageprice) }),
  fills: {
    within: completionOf,
    positions: orNone(rowsAt('data')),
    isPositionOf: (position, { instrumentId }) => Number(position.symboltoken) === instrumentId,
    positionAfter,
  },

  duties: {
    tellsEveryRejection: 'unthrottled',
    tellsCancellations: 'unthrottled',
    rearmsPriceRules: true,
    chasesPartFills: true,
  },
  logging: { name: 'AngleOne', brokerType: 'AngleOne' },
  refetchDelays: { orderBook: 500, positions: 500, tradeBook: 500, balance: 5000 },
  refetchesAfter: { order: ['orderBook', 'positions', 'tradeBook', 'balance'] },
};
