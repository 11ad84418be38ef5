import { ATM_TRACKED_SYMBOLS, InstrumentIntervals, readSymbol, type TradingSymbol } from '../../model';
import { nearestStrike } from '../nearestStrike';
import type { AtmValues, AtmValuesEntry, InstrumentId } from '../records';
import { isAtmOld } from './atmMove';

/** Last prices, by instrument id at the primary broker. */
type QuoteOf = (id: InstrumentId | undefined) => number | undefined;

/** The call and the put of one strike, with their ids where the primary broker lists them. */
export interface StrikeLegs {
  ce: { tradingSymbol: TradingSymbol; instrumentId: InstrumentId | undefined };
  pe: { tradingSymbol: TradingSymbol; instrumentId: InstrumentId | undefined };
}

/** A strike whose call and put are to be found at the primary broker. */
export interface WantedStrike {
  underlying: string;
  expiryDate: string;
  strike: number;
}

/** The entry after the spot has come nearer to another strike. All that depends on the old strike is unknown again. */
export const enterStrike = (
  entry: AtmValuesEntry | undefined,
  spot: { instrumentId: InstrumentId; spotPrice: number },
  { expiryDate, strike }: WantedStrike,
  { ce, pe }: StrikeLegs,
): AtmValuesEntry => ({
  ...entry,
  ...spot,
  initial_atm_Price: strike,
  expiryDate,
  ceInitialTradingSymbol: ce.tradingSymbol,
  peInitialTradingSymbol: pe.tradingSymbol,
  ceInitialInstrumentId: ce.instrumentId || '',
  peInitialInstrumentId: pe.instrumentId || '',
  ceInitialQuote: undefined,
  peInitialQuote: undefined,
  InitialAtmValue: undefined,
  syntheticFuturesPrice: undefined,
  atmPrice: undefined,
});

/**
 * Whether an ATM strike has settled. `strike` is undefined while one of its legs is not found or has no price, and `isOld`
 * tells that its legs are still those of before a gap.
 */
type HasSettled = (underlying: string, strike: number | undefined, isOld: boolean) => boolean;

/**
 * The picture with the present prices of its legs, and the ATM strikes whose legs it does not have yet. An
 * unchanged picture, and an unchanged entry in it, are the same objects as before.
 */
export const followQuotes = (
  values: AtmValues,
  quoteOf: QuoteOf,
  hasSettled: HasSettled,
): { values: AtmValues; wanted: WantedStrike[] } => {
  const changed: AtmValues = {};
  const wanted: WantedStrike[] = [];
  for (const underlying of ATM_TRACKED_SYMBOLS) {
    const entry = values[underlying];
    if (!entry) continue;
    const initial = followInitialLegs(underlying, entry, quoteOf);
    const next = followAtmLegs(underlying, initial, quoteOf, hasSettled);
    if (next === entry) continue;
    changed[underlying] = next;
    if (initial !== entry && next.atmPrice && !hasLegsAt(next, next.atmPrice)) {
      wanted.push({ underlying, expiryDate: next.expiryDate ?? '', strike: next.atmPrice });
    }
  }
  return { values: Object.keys(changed).length > 0 ? { ...values, ...changed } : values, wanted };
};

const followInitialLegs = (underlying: string, entry: AtmValuesEntry, quoteOf: QuoteOf): AtmValuesEntry => {
  const call = quoteOf(entry.ceInitialInstrumentId);
  const put = quoteOf(entry.peInitialInstrumentId);
  if (entry.ceInitialQuote === call && entry.peInitialQuote === put) return entry;

  const next = { ...entry, ceInitialQuote: call, peInitialQuote: put };
  if (call === undefined || put === undefined) {
    return { ...next, InitialAtmValue: undefined, syntheticFuturesPrice: undefined };
  }
  const syntheticFuturesPrice = (entry.initial_atm_Price ?? 0) + call - put;
  return {
    ...next,
    InitialAtmValue: call + put,
    syntheticFuturesPrice,
    atmPrice: nearestStrike(syntheticFuturesPrice, InstrumentIntervals[underlying]),
  };
};

const strikeOf = (symbol: TradingSymbol | undefined): number | undefined =>
  symbol === undefined ? undefined : readSymbol(symbol).strike;

const followAtmLegs = (
  underlying: string,
  entry: AtmValuesEntry,
  quoteOf: QuoteOf,
  hasSettled: HasSettled,
): AtmValuesEntry => {
  const ceQuote = quoteOf(entry.ceInstrumentId);
  const peQuote = quoteOf(entry.peInstrumentId);
  const strike = strikeOf(entry.ceTradingSymbol);
  const isPair = ceQuote !== undefined && peQuote !== undefined && strike === strikeOf(entry.peTradingSymbol);
  // After a jump the legs are those of the old strike until the new ones are found.
  const known = isPair && strike === entry.atmPrice ? entry.atmPrice : undefined;
  const isComparable = hasSettled(underlying, known, isAtmOld(strike, entry.spotPrice, underlying));
  const atmValue = isPair && isComparable ? ceQuote + peQuote : undefined;
  if (entry.ceQuote === ceQuote && entry.peQuote === peQuote && entry.atmValue === atmValue) return entry;
  return { ...entry, ceQuote, peQuote, atmValue };
};

const hasLegsAt = ({ ceInstrumentId, ceTradingSymbol }: AtmValuesEntry, strike: number): boolean =>
  Boolean(ceInstrumentId) && strikeOf(ceTradingSymbol) === strike;

/** The entry with the legs that were found for its ATM strike; a side that was not found stays as it was. */
export const takeAtmLegs = (entry: AtmValuesEntry, { ce, pe }: StrikeLegs): AtmValuesEntry => ({
  ...entry,
  ...(ce.instrumentId && { ceInstrumentId: ce.instrumentId, ceTradingSymbol: ce.tradingSymbol }),
  ...(pe.instrumentId && { peInstrumentId: pe.instrumentId, peTradingSymbol: pe.tradingSymbol }),
});
