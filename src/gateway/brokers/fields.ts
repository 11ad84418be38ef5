import type { BrokerAccount } from '../../model';
import type { ModifyOrderRequest } from '../records';

/** Most brokers take every value as text. */
export const text = (value: unknown, absent = ''): string => String(value ?? absent);

/** Whether an order at this price is a limit order. The price alone decides that. */
export const hasLimit = (price: number): boolean => price > 0;

export const limitOrMarket = (price: number): 'LIMIT' | 'MARKET' => (hasLimit(price) ? 'LIMIT' : 'MARKET');

/**
 * Whether an order that stands at a broker is at BSE. Order books write the segment in many ways. Where it does not
 * tell, the underlying at the start of the symbol decides.
 */
export const isAtBse = ({ exchangeSegment, tradingSymbol }: ModifyOrderRequest): boolean => {
  const segment = text(exchangeSegment).toUpperCase().replace('_', '');
  if (segment === 'BSEFO' || segment === 'BFO') return true;
  if (segment === 'NSEFO' || segment === 'NFO') return false;
  return /^(SENSEX|BANKEX)/i.test(text(tradingSymbol));
};

/** The side of an order that stands at a broker, as "B" or "S". A change must never guess it. */
export const sideOf = ({ transactionType }: ModifyOrderRequest): 'B' | 'S' => {
  const side = text(transactionType).toUpperCase();
  if (side === 'B' || side === 'BUY') return 'B';
  if (side === 'S' || side === 'SELL') return 'S';
  throw new Error('The side of the order is not known, so it was not changed.');
};

export const tradingAddress = (account: BrokerAccount): string => text(account.token?.interactive_url);

/** Milliseconds that a broker has to answer a login. */
export const LOGIN_TIMEOUT = 10_000;
