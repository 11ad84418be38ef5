import { isoToXtsTradingSymbolData } from '../instruments/symbols';
import type { InstrumentId, PositionsStoryRow } from '../records';

export interface OpenOption {
  instrumentName: string;
  strikePrice: string;
  instrumentId: InstrumentId;
  openTradePrice: number;
}

/** The open calls and puts of one contract; with `shortsOnly` only the sold ones. */
export const getOpenOptionPositions = (
  rows: readonly PositionsStoryRow[],
  underlying: string,
  expiry: string,
  shortsOnly = false,
): { cePositions: OpenOption[]; pePositions: OpenOption[] } => {
  const expiryWord = isoToXtsTradingSymbolData(expiry);
  const open = rows.filter(
    (row) =>
      (shortsOnly ? row.netQuantity < 0 : row.netQuantity !== 0) &&
      row.instrument === underlying &&
      row.expiry === expiryWord,
  );
  const ofType = (type: string): OpenOption[] =>
    open
      .filter((row) => row.derivativeType === type)
      .map(({ instrument, strikePrice, instrumentId, openTradePrice }) => ({
        instrumentName: instrument,
        strikePrice,
        instrumentId,
        openTradePrice,
      }));
  return { cePositions: ofType('CE'), pePositions: ofType('PE') };
};
