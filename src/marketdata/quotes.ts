import type { Query, QueryClient } from '@tanstack/react-query';
import { now, perPage, tradingHours, utcDay } from '../model';
import { quoteKey } from './keys';
import type { InstrumentId } from './records';

/** The entries of last prices: looking one up by its key costs more than writing it. */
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

/** Whether the market has made the price today. */
const isOfToday = ({ state: { dataUpdatedAt: madeAt } }: Query<number>): boolean =>
  utcDay(madeAt) === utcDay() && tradingHours(madeAt) !== 'before';

/** So long after the opening brokers may still repeat the price at which an option has closed. */
const FIRST_TRADES_MS = 15_000;

/** An option may stand all day where it has closed, and its levels act there, too. */
const mayBeFirstOfToday = (entry: Query<number>): boolean =>
  !isOfToday(entry) && tradingHours(now() - FIRST_TRADES_MS) === 'within';

/** Writes a last price where every screen, rule and order reads it, and answers whether it is a new one. */
export const writeQuote = (cache: QueryClient, id: InstrumentId, price: number): boolean => {
  if (!isPrice(price)) return false;
  const entry = entryOf(cache, id);
  if (entry.state.data === price && !mayBeFirstOfToday(entry)) return false;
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
 * The last price, if the market has made it today. Levels act by no other: until the first trade of the day an option stands
 * where it has closed, or where the page has last seen it.
 */
export const readQuoteOfToday = (cache: QueryClient, id: InstrumentId): number | undefined => {
  const entry = entryOf(cache, id);
  return isOfToday(entry) ? entry.state.data : undefined;
};
