import { numberIn, rowsAt, textIn } from '../brokerRows';
import type { PositionsFormat } from './format';

export const upstox: PositionsFormat = {
  ...rowsAt('data'),
  read: (row, { upstoxInstruments }) => {
    const instrumentId = textIn(row.instrument_token);
    const instrument = upstoxInstruments.byId(instrumentId);
    if (!instrument) throw new Error(`Upstox lists no option ${instrumentId}.`);
    return {
      tradingSymbol: upstoxInstruments.symbolOf(instrument),
      instrumentId,
      exchangeSegment: textIn(row.exchange),
      closedBuyQuantity: numberIn(row.overnight_buy_quantity) + numberIn(row.day_buy_quantity),
      closedSellQuantity: numberIn(row.overnight_sell_quantity) + numberIn(row.day_sell_quantity),
      netQuantity: numberIn(row.quantity),
      avgBuyPrice: numberIn(row.buy_price),
      avgSellPrice: numberIn(row.sell_price),
    };
  },
};
