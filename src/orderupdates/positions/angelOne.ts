import { formatAngleOneSymbol } from '../../model';
import { numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

export const angelOne: PositionsFormat = {
  ...rowsAt('data'),
  isTraded: (row) =>
    isListed(row.symbolname) &&
    (row.exchange === 'NFO' || row.exchange === 'BFO') &&
    row.instrumenttype === 'OPTIDX' &&
    row.producttype === 'CARRYFORWARD',
  read: (row) => ({
    tradingSymbol: formatAngleOneSymbol({
      name: textIn(row.symbolname),
      expiry: textIn(row.expirydate),
      symbol: textIn(row.tradingsymbol),
      strike: textIn(row.strikeprice),
      isPosition: true,
    }),
    instrumentId: Number(row.symboltoken),
    exchangeSegment: textIn(row.exchange),
    closedBuyQuantity: numberIn(row.buyqty) + numberIn(row.cfbuyqty),
    closedSellQuantity: numberIn(row.sellqty) + numberIn(row.cfsellqty),
    netQuantity: numberIn(row.netqty),
    carriedQuantity: numberIn(row.cfbuyqty) - numberIn(row.cfsellqty),
    avgBuyPrice: numberIn(row.totalbuyavgprice),
    avgSellPrice: numberIn(row.totalsellavgprice),
  }),
};
