import type { PositionsStoryRow } from '../../model';

/** A position of an account whose broker is the feed's own. */
export const positionOf = (
  tradingSymbol: string,
  netQuantity: number,
  fields: Partial<PositionsStoryRow> = {},
): PositionsStoryRow => {
  const [instrument = '', expiry = '', derivativeType, strikePrice = ''] = tradingSymbol.split(' ');
  return {
    instrument,
    expiry,
    derivativeType: derivativeType as 'CE' | 'PE',
    strikePrice,
    tradingSymbol,
    instrumentId: Number(strikePrice),
    marketFeedId: Number(strikePrice),
    netQuantity,
    closedBuyQuantity: Math.max(netQuantity, 0),
    closedSellQuantity: Math.max(-netQuantity, 0),
    avgBuyPrice: netQuantity > 0 ? 100 : 0,
    avgSellPrice: netQuantity < 0 ? 100 : 0,
    openTradePrice: 100,
    realizedMtm: 0,
    exchangeSegment: 'NSEFO',
    moveAwayTradingSymbol: '',
    moveAwayInstrumentId: 0,
    closeAwayTradingSymbol: '',
    closeAwayInstrumentId: 0,
    moveToStrikes: [],
    ...fields,
  };
};
