import { numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

export const zerodha: PositionsFormat = {
  ...rowsAt('data', 'net'),
  isTraded: (row) => (row.exchange === 'NFO' || row.exchange === 'BFO') && row.product === 'NRML',
  read: (row, { zerodhaInstruments }) => {
    const instrument = zerodhaInstruments.byId(Number(row.instrument_token));
    const type = instrument?.instrument_type;
    if (!instrument || !isListed(instrument.name) || (type !== 'CE' && type !== 'PE')) return undefined;
    return {
      tradingSymbol: zerodhaInstruments.symbolOf(instrument),
      instrumentId: zerodhaInstruments.idOf(instrument),
      exchangeSegment: textIn(row.exchange),
      closedBuyQuantity: numberIn(row.buy_quantity),
      closedSellQuantity: numberIn(row.sell_quantity),
      netQuantity: numberIn(row.quantity),
      carriedQuantity: numberIn(row.overnight_quantity),
      avgBuyPrice: numberIn(row.buy_price),
      avgSellPrice: numberIn(row.sell_price),
    };
  },
};
