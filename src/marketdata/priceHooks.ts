import { useCacheEntry } from '../model/page';
import { equilibriumPriceKey, openInterestKey, quoteKey } from './keys';
import type { InstrumentId } from './records';

/** The last price. */
export const useContractQuote = (instrumentId: InstrumentId) => useCacheEntry(quoteKey(instrumentId));

/** Open interest, by the option's trading symbol. */
export const useContractOI = (tradingSymbol: string) => useCacheEntry(openInterestKey(tradingSymbol));

/** The equilibrium price of the closing session, by underlying. */
export const useContractIEP = (underlying: string) => useCacheEntry(equilibriumPriceKey(underlying));
