import type { Query, QueryClient } from '@tanstack/react-query';
import { now, perPage, tradingHours, utcDay } from '../model';
import { quoteKey } from './keys';
import { areFirstTradesOver, FIRST_TRADES_MS, isMarketOpen } from './priceMoves';
import type { InstrumentId } from './records';

/** The cache entries of last prices, because looking one up by its key costs more than writing it. */
const entriesOn = perPage(() => new Map<InstrumentId, Query<number>>());

const entryOf = (cache: QueryClient, id: InstrumentId): Query<number> => {
  const known = entriesOn(cache);
  const queries = cache.getQueryCache();
  let entry = known.get(id);
  if (!entry || queries.get(entry.queryHash) !== entry) {
    entry = queries.build<number>(cache, { queryKey: quoteKey(id) });
    known.set(id, entry);
  }
  return entry;
};

/** A price of 0 is none: it would turn the next protected limit order into a market order. */
export const isPrice = (price: number): boolean => Number.isFinite(price) && price > 0;

/** Writes a last price where every screen, rule and order reads it, and answers whether it is a new one. */
export const writeQuote = (cache: QueryClient, id: InstrumentId, price: number): boolean => {
  if (!isPrice(price)) return false;
  const entry = entryOf(cache, id);
  if (entry.state.data === price) return false;
  entry.setData(price, { manual: true, updatedAt: now() });
  return true;
};

/** The instruments whose price has ever been written or asked for. */
export const quotedInstruments = (cache: QueryClient): InstrumentId[] => [...entriesOn(cache).keys()];

/** For an instrument whose price nobody sends any more: hours later it would pass for the present one. */
export const forgetQuote = (cache: QueryClient, id: InstrumentId): void => {
  const entry = entryOf(cache, id);
  if (entry.state.data !== undefined) entry.setState({ data: undefined, status: 'pending' });
};

/** The last price, for code that asks for hundreds of them many times a second. */
export const readQuote = (cache: QueryClient, id: InstrumentId): number | undefined =>
  entryOf(cache, id).state.data;

/**
 * The last price, if it is one of today: levels act by no other. Until its first trade of the day, an option shows an
 * earlier close, or what the page has last seen. A price that stands still after that is the present one, even all day.
 */
export const readQuoteOfToday = (cache: QueryClient, id: InstrumentId): number | undefined => {
  const { data, dataUpdatedAt, dataUpdateCount } = entryOf(cache, id).state;
  if (areFirstTradesOver()) return data;
  // The first price that a page hears of an option in the opening seconds may still be that of the day before.
  const madeAt = dataUpdateCount > 1 ? dataUpdatedAt : dataUpdatedAt - FIRST_TRADES_MS;
  return utcDay(madeAt) === utcDay() && tradingHours(madeAt) !== 'before' ? data : undefined;
};

/** The last price, for sums over several options: while the market is open, none of the day before. */
export const readPresentQuote = (cache: QueryClient, id: InstrumentId): number | undefined =>
  readQuoteOfToday(cache, id) ?? (isMarketOpen() ? undefined : readQuote(cache, id));
