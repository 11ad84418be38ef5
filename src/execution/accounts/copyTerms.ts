import {
  atStrike,
  type BrokerAccount,
  InstrumentIntervals,
  readSymbol,
  roundToLot,
  type TradingSymbol,
} from '../../model';

/** How a family account follows the primary. */
export type CopyTerms = Pick<
  BrokerAccount,
  'multiplier' | 'nifty_multiplier' | 'sensex_multiplier' | 'copy_to'
>;

/** How much of the primary's quantity the account takes; 0 when none is set. */
export const multiplierOf = (terms: CopyTerms, underlying: string): number => {
  const own = { NIFTY: terms.nifty_multiplier, SENSEX: terms.sensex_multiplier }[underlying];
  return Number(own) || Number(terms.multiplier) || 0;
};

/**
 * An account's share in whole lots. Orders are sized by it, and a reconcile expects it: with a rounding of its own each would
 * undo what the other has traded.
 */
export const shareInLots = (rounding: 'upper' | 'lower', units: number, lotSize: number): number =>
  roundToLot(rounding, units, lotSize);

/** The option that the account trades for one of the primary's: as many strikes further out as it is set to. */
export const shiftedSymbol = (terms: CopyTerms, tradingSymbol: TradingSymbol): TradingSymbol => {
  const shift = Number(terms.copy_to);
  if (!shift) return tradingSymbol;
  const { underlying, type, strike } = readSymbol(tradingSymbol);
  const points = shift * (InstrumentIntervals[underlying] ?? 0);
  if (!points || !strike) return tradingSymbol;
  return atStrike(tradingSymbol, strike + (type === 'CE' ? points : -points));
};

/** The primary's option that the account trades as this one. */
export const symbolAtPrimary = (
  { copy_to }: Pick<CopyTerms, 'copy_to'>,
  tradingSymbol: TradingSymbol,
): TradingSymbol => shiftedSymbol({ copy_to: -Number(copy_to) }, tradingSymbol);
