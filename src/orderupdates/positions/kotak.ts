import { numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

export const kotak: PositionsFormat = {
  ...rowsAt('data'),
  isTraded: (row) =>
    row.prod === 'NRML' && isListed(row.sym) && (row.exSeg === 'nse_fo' || row.exSeg === 'bse_fo'),
  read: (row, { kotakInstruments }) => {
    const instrument = kotakInstruments.byBrokerSymbol(textIn(row.trdSym));
    if (!instrument) throw new Error(`Kotak lists no option ${row.trdSym}.`);
    const bought = numberIn(row.flBuyQty) + numberIn(row.cfBuyQty);
    const sold = numberIn(row.flSellQty) + numberIn(row.cfSellQty);
    return {
      tradingSymbol: kotakInstruments.symbolOf(instrument),
      instrumentId: kotakInstruments.idOf(instrument),
      exchangeSegment: textIn(row.exSeg),
      closedBuyQuantity: bought,
      closedSellQuantity: sold,
      netQuantity: bought - sold,
      carriedQuantity: numberIn(row.cfBuyQty) - numberIn(row.cfSellQty),
      avgBuyPrice: bought && (numberIn(row.buyAmt) + numberIn(row.cfBuyAmt)) / bought,
      avgSellPrice: sold && (numberIn(row.sellAmt) + numberIn(row.cfSellAmt)) / sold,
    };
  },
};
