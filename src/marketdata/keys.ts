import { cacheKey } from '../model/cache/cacheKey';
import type {
  AtmValues,
  EquilibriumPriceRecord,
  InstrumentId,
  OhlcRecord,
  OpenInterestRecord,
  SubscriptionLimitNotice,
  XtsMarketLoginReply,
} from './records';

/** The last traded price, by the instrument's id at the primary broker; absent until the first tick. */
export const quoteKey = (id: InstrumentId) => cacheKey<number>()('instruments', 'quotes', id);

/** What the server answered when it was asked for an instrument's price; 0 when there was none. */
export const fetchedQuoteKey = (id: InstrumentId) => cacheKey<number>()('instruments', 'fetchedQuote', id);

/** By the option's trading symbol. */
export const openInterestKey = (tradingSymbol: string) =>
  cacheKey<OpenInterestRecord>()('instruments', 'oi', tradingSymbol);

export const equilibriumPriceKey = (underlying: string) =>
  cacheKey<EquilibriumPriceRecord>()('feed', 'iep', underlying);

/** The day's high, low and previous close, by the underlying's id at the primary broker. */
export const ohlcKey = (id: InstrumentId) => cacheKey<OhlcRecord>()('OHLC', id);
/** The records of all underlyings at once, to fetch them anew. */
export const allOhlcKey = ['OHLC'] as const;

export const atmValuesKey = cacheKey<AtmValues>()('ATM', 'Values');

/** The synthetic future of the selected underlying: text with two decimals, or 0 while a leg has no price. */
export const syntheticFuturesPriceKey = cacheKey<string | 0>()('syntheticFuturesPrice');

/** The market session that the page opens for itself when the primary account is an XTS account. */
export const xtsMarketLoginKey = cacheKey<{ data: XtsMarketLoginReply }>()('auth', 'xts');

export const subscriptionLimitKey = cacheKey<SubscriptionLimitNotice>()('xts-subscription-notify');

/** The mutations of the feeds, for whoever watches them. */
export const quotesMutationKey = ['contracts', 'quotes'] as const;
export const subscribeMutationKey = ['instruments', 'subscribe'] as const;
export const subscribeContractsMutationKey = (ids: readonly number[]) =>
  ['contracts', 'subscribe', ...ids.map(String)] as const;
