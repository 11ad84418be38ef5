import { BrokersAlias } from '../../model';
import { type BrokerRow, listIn, numberIn, type RowsPlace, rowsAt, textIn } from '../brokerRows';
import type { Fill, ReportedOrder, StreamFormat } from '../duties/format';
import { isPositionOf, positionAfter } from './kambalaPosition';
import { listedOption, orNone, restOf, sideIn, stateIn } from './rows';

const types: Partial<Record<string, string>> = { LMT: 'LIMIT', MKT: 'MARKET' };

/** The price for which a stop order waits. `rprc` may also hold a price in orders that wait for none. */
const triggerOf = ({ trgprc, rprc, prctyp, status, st_intrn }: BrokerRow): number => {
  const isStop = /^SL/i.test(textIn(prctyp)) || /trigger/i.test(`${status} ${st_intrn}`);
  return numberIn(trgprc) || (isStop ? numberIn(rprc) : 0);
};

const readOrder = (row: BrokerRow): ReportedOrder => {
  const option = listedOption(BrokersAlias.KAMBALA, { id: row.token, symbol: row.tsym });
  const name = textIn(row.cname || row.dname);
  // For an open order, `st_intrn` counts before `status`.
  const state = stateIn(row.st_intrn, row.status);
  const reason = textIn(row.rejreason).trim() || textIn(row.reason).trim();
  return {
    row,
    id: textIn(row.norenordno),
    changeId: textIn(row.norenordno),
    tag: textIn(row.remarks || row.userTag || row.tag),
    status: textIn(row.status),
    state,
    reason: reason || (state === 'rejected' ? 'Order rejected' : ''),
    isCarried: true,
    ...option,
    shownSymbol: name && name !== row.tsym ? name : option.tradingSymbol || textIn(row.tsym || row.token),
    brokerSymbol: textIn(row.cname || row.tsym),
    side: sideIn(row.trantype),
    quantity: numberIn(row.qty),
    unfilled: restOf(state, { quantity: row.qty, filled: row.fillshares, rest: row.pending_quantity }),
    limitPrice: numberIn(row.prc || row.price),
    averagePrice: numberIn(row.avgprc),
    stopPrice: triggerOf(row),
    type: types[textIn(row.prctyp)] ?? textIn(row.prctyp),
    placedAt: textIn(row.norentm),
  };
};

const fillId = (row: BrokerRow): string => textIn(row.flid);

const readFill = (row: BrokerRow): Fill => {
  const order = readOrder(row);
  const price = numberIn(row.flprc || row.avgprc || row.prc);
  return {
    ...order,
    // This row goes into the trade book with the fill's quantity. The order book keeps the quantity of the order.
    row: row.status === 'OPEN' ? { ...row, qty: row.flqty } : row,
    id: fillId(row),
    isCarried: ['NRML', 'M'].includes(textIn(row.s_prdt_ali || row.prd || row.pcode)),
    quantity: numberIn(row.flqty || row.fillshares || row.qty),
    price,
    copy: {
      orderId: order.id,
      orderQuantity: order.quantity,
      quantity: numberIn(row.flqty || (row.status === 'OPEN' ? 0 : row.qty)),
      price,
      isDue: true,
    },
  };
};

const wrapped = rowsAt('data');

/** An answer is the list of rows itself, or holds it as `data`. */
const book: RowsPlace = {
  rowsOf: (body) => listIn(body) ?? wrapped.rowsOf(body),
  withRows: (body, rows) => (wrapped.rowsOf(body) ? wrapped.withRows(body, rows) : rows),
};

/** Lays a message over the first row that it belongs to, or puts it in front if there is none. */
const merging = (rows: BrokerRow[], message: BrokerRow, isSame: (row: BrokerRow) => boolean): BrokerRow[] => {
  const place = rows.findIndex(isSame);
  return place < 0 ? [message, ...rows] : rows.with(place, { ...rows[place], ...message });
};

export const kambalaFormat: StreamFormat = {
  readOrder,
  changeOf: ({ row, id, tag, instrumentId, tradingSymbol, quantity, limitPrice }) => ({
    appOrderID: id,
    instrument_token: instrumentId,
    tradingSymbol: textIn(row.tsym) || tradingSymbol,
    transactionType: textIn(row.trantype),
    modifiedProductType: textIn(row.prd || row.s_prdt_ali || 'M'),
    modifiedOrderType: textIn(row.prctyp || 'LMT'),
    modifiedOrderQuantity: quantity,
    modifiedLimitPrice: limitPrice,
    modifiedTimeInForce: textIn(row.ret || 'DAY'),
    orderUniqueIdentifier: tag,
    modifiedStopPrice: numberIn(row.rprc),
    modifiedDisclosedQuantity: numberIn(row.dscqty),
    exchangeSegment: textIn(row.exch),
  }),

  orderBook: book,
  tradeBook: book,
  // Messages lack `st_intrn`. Without this, the row would keep its old one, which no longer fits its new status.
  withOrder: (orders, { row, id }) =>
    merging(orders, { st_intrn: row.status, ...row }, (each) => textIn(each.norenordno) === id),
  fills: {
    read: readFill,
    idOf: fillId,
    within: ({ row }) =>
      row.reporttype === 'Fill' && (row.status === 'COMPLETE' || row.status === 'OPEN')
        ? readFill(row)
        : undefined,
    positions: orNone(rowsAt()),
    isPositionOf,
    positionAfter,
    withTrade: (trades, { row, id }, isCopied) =>
      isCopied ? trades : merging(trades, row, (trade) => !trade.flid || fillId(trade) === id),
  },

  duties: {
    copies: 'fills',
    copiesStopOrders: true,
    retries: 'tagged',
    selfTradeWords: ['due to smpf', 'selftrade', 'self trade'],
    tellsEveryRejection: 'throttled',
    tellsCancellations: 'throttled',
    chasesPartFills: true,
  },
  logging: {
    name: 'kambala',
    brokerType: 'Kambala',
    timesOutsideOrders: true,
    positionLine: (_fill, position) => ['calculatedPositionFromTrade', position],
  },
  refetchDelays: { orderBook: 200, positions: 500, tradeBook: 500, balance: 500 },
  refetchesAfter: {
    order: ['orderBook', 'balance'],
    copy: ['tradeBook', 'balance'],
    fill: ['positions', 'tradeBook', 'balance'],
  },
};
