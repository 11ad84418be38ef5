import type { MarketTick } from '../records';

/** How the XTS market server names its price events. */
export const JSON_PRICE_EVENTS = ['1512-json-full', '1501-json-full'] as const;
export const BINARY_PRICE_EVENT = 'xts-binary-packet';

interface JsonPriceEvent {
  ExchangeInstrumentID?: number | string;
  /** Of event 1512. */
  LastTradedPrice?: number;
  /** Of event 1501. */
  Touchline?: { LastTradedPrice?: number };
}

/** The price in a JSON event, which comes as text or as an object; undefined when it holds none. */
export const tickOfJsonEvent = (data: unknown): MarketTick | undefined => {
  const event = (typeof data === 'string' ? JSON.parse(data) : data) as JsonPriceEvent | null;
  const price = event?.LastTradedPrice || event?.Touchline?.LastTradedPrice;
  if (!event?.ExchangeInstrumentID || !price) return undefined;
  return { ExchangeInstrumentID: Number(event.ExchangeInstrumentID), LastTradedPrice: price };
};

/** Where the market socket of an XTS server listens: on its own host, below the path of its market API. */
export const xtsMarketSocketAddress = (marketUrl: string): { origin: string; path: string } => {
  const { origin, pathname } = new URL(marketUrl);
  return { origin, path: `${pathname.replace(/\/$/, '')}/socket.io` };
};
