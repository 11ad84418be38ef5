import { readSymbol } from '../../model';
import { numberIn, rowsAt, textIn } from '../brokerRows';
import { isListed, type PositionsFormat } from './format';

export const xts: PositionsFormat = {
  ...rowsAt('result', 'positionList'),
  isTraded: (row) => {
    const { underlying, strike } = readSymbol(textIn(row.TradingSymbol));
    return (
      row.ProductType === 'NRML' &&
      strike > 0 &&
      isListed(underlying) &&
      (row.ExchangeSegment === 'NSEFO' || row.ExchangeSegment === 'BSEFO')
    );
  },
  read: (row) => ({
    tradingSymbol: textIn(row.TradingSymbol),
    instrumentId: Number(row.ExchangeInstrumentId),
    exchangeSegment: textIn(row.ExchangeSegment),
    closedBuyQuantity: numberIn(row.OpenBuyQuantity),
    closedSellQuantity: numberIn(row.OpenSellQuantity),
    netQuantity: numberIn(row.Quantity),
    avgBuyPrice: numberIn(row.BuyAveragePrice),
    avgSellPrice: numberIn(row.SellAveragePrice),
  }),
};
