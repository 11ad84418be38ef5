import { type QueryClient, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { remainingSubscriptionsEntry, subscriptionNoticeEntry } from '../../gateway/storedKeys';
import { chunkArray, MAX_CHUNK_SIZE, within } from '../../model';
import { getStoredValue, useInstrumentStoreContext } from '../../model/page';
import { fetchedQuoteKey, quotesMutationKey, subscriptionLimitKey } from '../keys';
import { beforeAskedPrices, registerCatchUp, waitingPrices } from '../line/priceLine';
import { useContractQuote } from '../priceHooks';
import { readQuote, writeQuote } from '../quotes';
import type { MarketTick, XtsInstrumentRef } from '../records';
import { tellRules } from '../tickHandler';
import { sentInstruments, useInstrumentTokenStoreContext } from '../tokenStore';
import { forgetUnsent } from '../unsentQuotes';
import { mergeRefs, refOfInstrument, refOfSymbol } from './instrumentRefs';
import { quotesFromXts, readQuotes, type XtsMarketAccess } from './marketApi';
import { useXtsMarketAccess } from './session';

export const ASKED_PRICE_LIFE = 2000;
/** How long the first prices after a lost line wait for the others. */
const RENEWAL_PATIENCE = 1000;

/** Last prices as the server tells them; 0 for what has not traded. */
const askForQuotes = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
): Promise<MarketTick[]> => {
  const { data } = await quotesFromXts(access, instruments);
  return readQuotes(data).map(({ ExchangeInstrumentID, LastTradedPrice }) => ({
    ExchangeInstrumentID,
    LastTradedPrice: Number(LastTradedPrice) || 0,
  }));
};

let asks = 0;
/** By instrument: the last price that was asked for, and when, counted in requests. */
const answers = new Map<number, { ask: number; price: number }>();

/**
 * Asks for the prices that the feed is about to send. The rules see them here, because they are no news when the feed
 * brings them. A price that the feed or a later request has brought meanwhile may be newer, and stays.
 */
export const fetchQuotes = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
  cache: QueryClient,
): Promise<MarketTick[]> => {
  const ask = ++asks;
  const before = new Map(instruments.map(({ exchangeInstrumentID: id }) => [id, readQuote(cache, id)]));
  const quotes = await askForQuotes(access, instruments);
  await beforeAskedPrices();
  const isNews = ({ ExchangeInstrumentID, LastTradedPrice: price }: MarketTick) => {
    const id = Number(ExchangeInstrumentID);
    const [present, answer] = [readQuote(cache, id), answers.get(id)];
    const isOfEarlierAsk = answer !== undefined && answer.ask < ask && answer.price === present;
    if (waitingPrices.has(id) || !(present === before.get(id) || isOfEarlierAsk)) return false;
    answers.set(id, { ask, price });
    return writeQuote(cache, id, price);
  };
  tellRules(quotes.filter(isNews));
  return quotes;
};

/** Asks for any number of prices and hands them on together. */
const renewQuotes = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
  cache: QueryClient,
): Promise<void> => {
  const ask = ++asks;
  const requests = chunkArray(instruments, MAX_CHUNK_SIZE).map((chunk) =>
    askForQuotes(access, chunk).catch(() => []),
  );
  const quotes = (await within(RENEWAL_PATIENCE, Promise.all(requests))).flat();
  const isNews = ({ ExchangeInstrumentID, LastTradedPrice: price }: MarketTick) => {
    const id = Number(ExchangeInstrumentID);
    answers.set(id, { ask, price });
    return writeQuote(cache, id, price);
  };
  tellRules(quotes.filter(isNews));
};

/**
 * After a lost line, has all prices asked for before any of them counts. The new subscriptions bring them one part after
 * the other, and an MTM of old and new prices would pass levels that the market has not reached.
 */
export const useQuoteRenewal = (): void => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  const { current } = useInstrumentTokenStoreContext();
  const renew = useEffectEvent(() => {
    const { instrumentsToSubscribe, reSubscribe } = current();
    const wanted = mergeRefs(instrumentsToSubscribe.map(refOfSymbol), reSubscribe);
    // Where the session has no room, an option has a price only while it is asked for every second. Any other would keep
    // this one all day.
    const sent = new Set(sentInstruments(current()).map(Number));
    const instruments = wanted.filter(
      ({ exchangeInstrumentID: id }) => sent.has(id) || readQuote(cache, id) !== undefined,
    );
    return renewQuotes(access, instruments, cache);
  });
  useEffect(() => registerCatchUp('prices', () => renew()), []);
};

/** Also shows the notice of a scarce subscription limit, until the user has put it away. */
const fetchSubscribedInstrumentQuotes = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
  cache: QueryClient,
): Promise<void> => {
  await fetchQuotes(access, instruments, cache);
  if (!getStoredValue(subscriptionNoticeEntry)) return;
  const remaining = getStoredValue(remainingSubscriptionsEntry);
  const remainingLimit = remaining === null ? null : String(remaining);
  cache.setQueryData(subscriptionLimitKey, { remainingLimit, notify: true });
};

/** Quotes a list of instruments. */
export const useSubscribedInstrumentQuotes = () => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  return useMutation({
    mutationKey: quotesMutationKey,
    mutationFn: (instruments: XtsInstrumentRef[]) =>
      fetchSubscribedInstrumentQuotes(access, instruments, cache),
    retry: false,
  });
};

/**
 * Quotes one option of the selected underlying, for rules that look for a strike by its price. Unless the feed sends
 * the option, its price is kept for a moment only.
 */
export const useContractQuotes = () => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  const { instrumentName } = useInstrumentStoreContext();
  const { current } = useInstrumentTokenStoreContext();
  return useMutation({
    mutationKey: quotesMutationKey,
    mutationFn: async (instrumentId: number) => {
      const [quote] = await askForQuotes(access, [refOfInstrument(instrumentId, instrumentName)]);
      if (quote) writeQuote(cache, instrumentId, quote.LastTradedPrice);
      setTimeout(() => forgetUnsent(cache, sentInstruments(current()), [instrumentId]), ASKED_PRICE_LIFE);
    },
    retry: 2,
  });
};

/**
 * An instrument's last price, asked for once so that it is there before the first tick. It is 0 when the
 * instrument has not traded, and undefined until that is known.
 */
export const useFetchedInstrumentQuote = (
  instrumentId: number | undefined,
  underlying: string,
): { quote: number | undefined; isLoading: boolean } => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  const { refused } = useInstrumentTokenStoreContext();
  const { data: quote } = useContractQuote(instrumentId ?? 0);
  const { data: fetched, isLoading } = useQuery({
    // This is not the quote's own entry, because whoever follows that one keeps it from being fetched.
    queryKey: fetchedQuoteKey(instrumentId ?? 0),
    queryFn: async () => {
      const [quote] = await fetchQuotes(access, [refOfInstrument(instrumentId!, underlying)], cache);
      return quote?.LastTradedPrice ?? 0;
    },
    enabled: Boolean(instrumentId && underlying && access.token && access.marketUrl),
    retry: false,
    // What the feed sends is not asked for anew: if the feed has fallen silent, it would stand alone among old prices.
    staleTime: refused.includes(instrumentId ?? 0) ? 0 : Number.POSITIVE_INFINITY,
    // The answer is not kept, because hours later it would pass for the present price of this strike.
    gcTime: 0,
  });
  return { quote: quote ?? fetched, isLoading: isLoading && quote === undefined };
};
