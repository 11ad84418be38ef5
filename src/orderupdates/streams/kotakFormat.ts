import { BrokersAlias, readOrderTag } from '../../model';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { StreamFormat } from '../duties/format';
import { listedOption, orNone, restOf, sideIn, stateIn } from './rows';

/** What has been traded in a day only grows, so a message that tells of less is older than the cached position. */
const isOvertaken = (message: BrokerRow, position: BrokerRow): boolean =>
  ['flBuyQty', 'flSellQty'].some((traded) => numberIn(message[traded]) < numberIn(position[traded]));

export const kotakFormat: StreamFormat = {
  readOrder: (row) => {
    const { tradingSymbol, instrumentId } = listedOption(BrokersAlias.KOTAK, { symbol: row.trdSym });
    const tag = textIn(row.strategyCode);
    const state = stateIn(row.stat, row.ordSt);
    return {
      row,
      id: textIn(row.nOrdNo),
      changeId: textIn(row.nOrdNo),
      tag,
      status: textIn(row.stat),
      state,
      // Two dashes stand for no reason.
      reason: textIn(row.rejRsn).replace(/^--$/, ''),
      isCarried: row.prod === 'NRML',
      // The program's orders come without `GuiOrdId`, and their tag does not always come back.
      isDoubtful: !row.GuiOrdId && !readOrderTag(tag).isOwn,
      tradingSymbol,
      shownSymbol: textIn(row.trdSym),
      brokerSymbol: textIn(row.trdSym),
      instrumentId: Number(row.tok) || instrumentId,
      side: sideIn(row.trnsTp),
      quantity: numberIn(row.qty),
      unfilled: restOf(state, { quantity: row.qty, filled: row.fldQty, rest: row.unFldSz }),
      limitPrice: numberIn(row.prc),
      averagePrice: numberIn(row.avgPrc),
      stopPrice: numberIn(row.trgPrc),
      type: textIn(row.prcTp),
      placedAt: textIn(row.ordDtTm),
    };
  },
  changeOf: ({ row, id, tag, instrumentId, unfilled, limitPrice, stopPrice }) => ({
    appOrderID: id,
    instrument_token: instrumentId,
    exchangeSegment: textIn(row.exch),
    tradingSymbol: textIn(row.trdSym),
    transactionType: textIn(row.trnsTp),
    modifiedProductType: textIn(row.prod),
    modifiedOrderType: textIn(row.prcTp),
    modifiedOrderQuantity: unfilled,
    modifiedLimitPrice: limitPrice,
    modifiedTimeInForce: textIn(row.vldt),
    orderUniqueIdentifier: tag,
    modifiedStopPrice: stopPrice,
    modifiedDisclosedQuantity: 0,
  }),

  orderBook: rowsAt('data'),
  tradeBook: rowsAt('data'),
  tradeFields: { orderId: 'nOrdNo', quantity: 'fldQty' },
  positionMessages: {
    positions: orNone(rowsAt('data')),
    isCarried: (row) => row.prod === 'NRML',
    withPosition: (positions, row) => {
      if (!row.tok) return positions;
      const isSame = (position: BrokerRow) => textIn(position.tok) === textIn(row.tok);
      if (!positions.some(isSame)) return [...positions, row];
      return positions.map((position) => {
        const told = { ...position, ...row };
        return isSame(position) && !isOvertaken(told, position) ? told : position;
      });
    },
  },

  duties: { copies: 'orders', retries: 'all', ignoresEndedOrders: true, rearmsPriceRules: true },
  logging: { name: 'Kotak', brokerType: 'kotak' },
  refetchDelays: { orderBook: 200, positions: 600, tradeBook: 600, balance: 3000 },
  refetchesAfter: {
    order: ['orderBook', 'balance'],
    copy: ['orderBook', 'balance'],
    fill: ['positions', 'tradeBook'],
    position: ['positions', 'tradeBook'],
  },
};
