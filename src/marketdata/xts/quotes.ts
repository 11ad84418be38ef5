import { type QueryClient, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { remainingSubscriptionsEntry, subscriptionNoticeEntry } from '../../gateway/storedKeys';
import { getStoredValue, useInstrumentStoreContext } from '../../model/page';
import { fetchedQuoteKey, quotesMutationKey, subscriptionLimitKey } from '../keys';
import { useContractQuote } from '../priceHooks';
import { readQuote, writeQuote } from '../quotes';
import type { XtsInstrumentRef, XtsQuotesReply } from '../records';
import { refOfInstrument } from './instrumentRefs';
import { quotesFromXts, readQuotes, type XtsMarketAccess } from './marketApi';
import { useXtsMarketAccess } from './session';

/** Asks for last prices and writes them into the quote cache, but over none that has come meanwhile: that may be newer. */
const fetchQuotes = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
  cache: QueryClient,
): Promise<{ data: XtsQuotesReply }> => {
  const before = new Map(instruments.map(({ exchangeInstrumentID: id }) => [id, readQuote(cache, id)]));
  const reply = await quotesFromXts(access, instruments);
  for (const { ExchangeInstrumentID: id, LastTradedPrice } of readQuotes(reply.data)) {
    if (readQuote(cache, id) === before.get(id)) writeQuote(cache, id, Number(LastTradedPrice));
  }
  return reply;
};

const fetchContractQuotes = (
  access: XtsMarketAccess,
  instrumentId: number,
  cache: QueryClient,
  underlying: string,
) => fetchQuotes(access, [refOfInstrument(instrumentId, underlying)], cache);

/** Raises the notice of a scarce subscription limit as well, for as long as the user has not put it away. */
const fetchSubscribedInstrumentQuotes = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
  cache: QueryClient,
) => {
  const reply = await fetchQuotes(access, instruments, cache);
  if (getStoredValue(subscriptionNoticeEntry)) {
    const remaining = getStoredValue(remainingSubscriptionsEntry);
    const remainingLimit = remaining === null ? null : String(remaining);
    cache.setQueryData(subscriptionLimitKey, { remainingLimit, notify: true });
  }
  return reply;
};

/** The last price of one instrument; nothing while it has not traded. */
const fetchInstrumentLtp = async (
  access: XtsMarketAccess,
  instrumentId: number,
  underlying: string,
): Promise<number | undefined> => {
  const { data } = await quotesFromXts(access, [refOfInstrument(instrumentId, underlying)]);
  return Number(readQuotes(data)[0]?.LastTradedPrice) || undefined;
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

/** Quotes one option of the selected underlying, for rules that look for a strike by its price. */
export const useContractQuotes = () => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  const { instrumentName } = useInstrumentStoreContext();
  return useMutation({
    mutationKey: quotesMutationKey,
    mutationFn: (instrumentId: number) => fetchContractQuotes(access, instrumentId, cache, instrumentName),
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
  const { data: quote } = useContractQuote(instrumentId ?? 0);
  const { data: fetched, isLoading } = useQuery({
    // Not the quote's own entry: whoever follows that one keeps it from being fetched.
    queryKey: fetchedQuoteKey(instrumentId ?? 0),
    queryFn: async () => {
      const before = readQuote(cache, instrumentId!);
      const price = await fetchInstrumentLtp(access, instrumentId!, underlying);
      if (price && readQuote(cache, instrumentId!) === before) writeQuote(cache, instrumentId!, price);
      return price ?? 0;
    },
    enabled: Boolean(instrumentId && underlying && access.token && access.marketUrl),
    retry: false,
    staleTime: 0,
  });
  return { quote: quote ?? fetched, isLoading: isLoading && quote === undefined };
};
