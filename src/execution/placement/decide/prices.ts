import { DEFAULT_TICK_SIZE, inPaise, setting, type UserSettings } from '../../../model';
import type { OrderTicket } from '../../records';

interface OrderPrice {
  orderType: 'LIMIT' | 'MARKET';
  /** 0 for a market order. */
  limitPrice: number;
}

type PriceWish = Pick<OrderTicket, 'orderType' | 'limitPrice' | 'orderSide'>;

const MARKET: OrderPrice = { orderType: 'MARKET', limitPrice: 0 };

/** Percent beyond the last price at which "Market Limit" orders go out. */
const MARKET_LIMIT_PERCENT = 10;

/** Never 0, which would turn a limit order into a market order. */
const roundToTick = (price: number) =>
  Math.max(DEFAULT_TICK_SIZE, inPaise(Math.round(price / DEFAULT_TICK_SIZE) * DEFAULT_TICK_SIZE));

/**
 * The limit price that many percent beyond the last one. Below one rupee a percentage is less than a tick or
 * two, so a buy goes a fixed distance up, and a sell takes whatever is bid.
 */
const percentagePrice = (
  quote: number,
  percent: number,
  side: PriceWish['orderSide'],
  firstStep = 0.25,
): number => {
  const price = quote * (side === 'BUY' ? 1 + percent / 100 : 1 - percent / 100);
  if (price >= 1) return roundToTick(price);
  if (price < quote) return DEFAULT_TICK_SIZE;
  if (price < firstStep) return inPaise(quote + 0.1);
  if (price < 0.45) return inPaise(quote + 0.15);
  if (price < 0.6) return inPaise(quote + 0.2);
  if (price < 0.8) return inPaise(quote + 0.25);
  return inPaise(quote + 0.3);
};

/**
 * Type and price of an order against the last price of its instrument, 0 when there is none.
 * `marketLimitStep` is the price up to which "Market Limit" buys go the shortest distance.
 */
export const computeOrderPrice = (
  quote: number,
  { orderType, limitPrice = 0, orderSide }: PriceWish,
  settings: UserSettings,
  marketLimitStep?: number,
): OrderPrice => {
  const limit = (price: number): OrderPrice => ({ orderType: 'LIMIT', limitPrice: price });

  if (orderType === 'Limit' && limitPrice !== 0) return limit(roundToTick(limitPrice));
  if (quote === 0 || orderType === 'Market') return MARKET;
  if (orderType === 'Market Protection' && limitPrice !== 0)
    return limit(percentagePrice(quote, limitPrice, orderSide));

  const openOrderType = setting(settings, 'open_order_type');
  const protection = setting(settings, 'limit_price');
  if (openOrderType === 'Market Protection' && protection) {
    return limit(percentagePrice(quote, protection, orderSide));
  }
  if (openOrderType === 'Market Limit') {
    return limit(percentagePrice(quote, MARKET_LIMIT_PERCENT, orderSide, marketLimitStep));
  }
  return MARKET;
};
