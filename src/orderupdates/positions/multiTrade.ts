import { numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

export const multiTrade: PositionsFormat = {
  ...rowsAt('data'),
  isTraded: (row) =>
    row.product === 'CNC' && isListed(row.symbol) && (row.exchange === 'NSEFO' || row.exchange === 'BSEFO'),
  read: (row) => ({
    tradingSymbol: [row.symbol, row.expiry_date, row.option_type, Math.round(Number(row.strike_price))].join(
      ' ',
    ),
    instrumentId: Number(row.security_id),
    exchangeSegment: textIn(row.exchange),
    closedBuyQuantity: numberIn(row.buy_qty),
    closedSellQuantity: numberIn(row.sell_qty),
    netQuantity: numberIn(row.net_qty),
    avgBuyPrice: numberIn(row.buy_avg),
    avgSellPrice: numberIn(row.sell_avg),
  }),
};
