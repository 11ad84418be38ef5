import type { InstrumentId } from '../model/records';

export type { InstrumentId };

/** One price, in the one shape that every feed hands on. */
export interface MarketTick {
  ExchangeInstrumentID: InstrumentId;
  /** Rupees. */
  LastTradedPrice: number;
}

/** Prices on their way to the page: the latest of each instrument since the batch before. */
export type PriceBatch = [id: InstrumentId, price: number][];

/** An instrument as the XTS market API names it. */
export interface XtsInstrumentRef {
  exchangeSegment: number;
  exchangeInstrumentID: number;
}

/** An instrument that some part of the program wants priced. */
export interface InstrumentToSubscribe {
  instrumentId: InstrumentId;
  /** The app's own option symbol. */
  tradingSymbol: string;
}

/** Every XTS server answers in this envelope. */
interface XtsReply<Result> {
  type?: string;
  code?: string;
  description?: string;
  result?: Result;
}

export type XtsMarketLoginReply = XtsReply<{ token?: string; userID?: string }>;

export type XtsSubscriptionReply = XtsReply<{
  quotesList?: { exchangeInstrumentID: number }[];
  Remaining_Subscription_Count?: number;
}>;

/** Each quote is a JSON text that holds at least a `MarketTick`. */
export type XtsQuotesReply = XtsReply<{ listQuotes?: string[] }>;

/** Says that the XTS account has come close to the number of instruments that it may subscribe. */
export interface SubscriptionLimitNotice {
  remainingLimit: string | null;
  notify: true;
}

/** What is known about an underlying's ATM strikes. Prices are rupees; a field is absent until it is known. */
export interface AtmValuesEntry {
  /** The underlying itself at the primary broker. */
  instrumentId?: InstrumentId;
  spotPrice?: number;
  /** The strike nearest the spot. */
  initial_atm_Price?: number;
  /** The nearest expiry, DDMONYYYY. */
  expiryDate?: string;
  ceInitialTradingSymbol?: string;
  peInitialTradingSymbol?: string;
  /** Empty text when the broker does not list the option. */
  ceInitialInstrumentId?: InstrumentId;
  peInitialInstrumentId?: InstrumentId;
  ceInitialQuote?: number;
  peInitialQuote?: number;
  /** Call and put at the strike nearest the spot together. */
  InitialAtmValue?: number;
  /** The strike nearest the spot, plus its call less its put. */
  syntheticFuturesPrice?: number;
  /** The ATM strike: the one nearest the synthetic future. */
  atmPrice?: number;
  ceInstrumentId?: InstrumentId;
  peInstrumentId?: InstrumentId;
  ceTradingSymbol?: string;
  peTradingSymbol?: string;
  ceQuote?: number;
  peQuote?: number;
  /** The ATM straddle: call and put at the ATM strike together. */
  atmValue?: number;
}

/** By underlying. */
export type AtmValues = Record<string, AtmValuesEntry | undefined>;

/** The public price feed's daily record of an index or stock. Its prices come as numbers or as numeric text. */
export interface OhlcRecord {
  data?: {
    HIGH?: number | string;
    LOW?: number | string;
    /** Used where `HIGH` and `LOW` are empty. */
    HP?: number | string;
    LP?: number | string;
    priceprevclose?: number | string;
    [field: string]: unknown;
  };
  [field: string]: unknown;
}

/** An option's open interest, as the server feed sends it. */
export interface OpenInterestRecord {
  oi?: number;
  [field: string]: unknown;
}

/** An index's indicative equilibrium price of the closing session, as the server feed sends it. */
export interface EquilibriumPriceRecord {
  iep?: number;
  [field: string]: unknown;
}

/** What the main process needs to open the XTS market socket; crosses the channel as JSON text. */
export interface XtsMarketSocketRequest {
  marketUrl: string;
  /** The query of the handshake. */
  data: { token: string; userID: string; publishFormat: 'JSON'; broadcastMode: 'Full' };
  /** The primary account, which says in which layout its server packs prices. */
  broker: { isBinaryUpdated?: unknown; isBinaryV4?: unknown };
}
