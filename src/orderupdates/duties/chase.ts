import { quoteKey } from '../../marketdata';
import { DEFAULT_TICK_SIZE, primaryBrokerKey, readOrderTag, setting, userSettingsKey } from '../../model';
import { getExchangeId } from '../../model/page';
import { removeEntry } from '../cacheWrites';
import { chaseCountKey } from '../keys';
import { changeOrder, type OrderDesk, readOrders, withdrawOrder } from './changes';
import type { ReportedOrder } from './format';

/** How far beyond the market a chased order goes. */
const LEAD = 0.1;

const toPaise = (price: number): number => Number(price.toFixed(2));

/** The next limit price of a chased order: beyond the last price, or beyond its own if that is further. */
export const chasePrice = (
  { side, limitPrice }: Pick<ReportedOrder, 'side' | 'limitPrice'>,
  lastPrice: number,
): number => {
  const isSell = side === 'SELL';
  const isAhead = lastPrice > 0 && (isSell ? lastPrice < limitPrice : lastPrice > limitPrice);
  const price = toPaise((isAhead ? lastPrice : limitPrice) * (isSell ? 1 - LEAD : 1 + LEAD));
  return toPaise(Math.round(price / DEFAULT_TICK_SIZE) * DEFAULT_TICK_SIZE);
};

/** Orders of the program; one that waits for its stop price has no hurry. */
const isChased = (order: ReportedOrder): boolean => {
  const { isOwn, isStopLoss } = readOrderTag(order.tag);
  return order.state === 'open' && isOwn && !isStopLoss;
};

/**
 * Moves the open orders of the program towards the market, where the user has chosen that order type. Runs with
 * every change of the order book; an order that has been moved often enough is cancelled.
 */
export const chaseMarketLimitOrders = (orderBook: unknown, desk: OrderDesk): void => {
  const settings = desk.cache.getQueryData(userSettingsKey);
  if (setting(settings, 'open_order_type') !== 'Market Limit') return;
  const mostMoves = setting(settings, 'market_limit_modify_count');
  for (const order of readOrders(desk.format, orderBook).filter(isChased)) void chase(order, mostMoves, desk);
};

const chase = async (order: ReportedOrder, mostMoves: number, desk: OrderDesk): Promise<void> => {
  const { cache } = desk;
  const move = cache.getQueryData(chaseCountKey(order.id)) ?? 1;
  if (move > mostMoves) {
    removeEntry(cache, chaseCountKey(order.id));
    return withdrawOrder(desk, order);
  }
  cache.setQueryData(chaseCountKey(order.id), move + 1);
  const feedId = await getExchangeId(order.tradingSymbol, cache.getQueryData(primaryBrokerKey)?.brokerName);
  const lastPrice = Number(cache.getQueryData(quoteKey(feedId ?? 0))) || 0;
  changeOrder(desk, order, { modifiedLimitPrice: chasePrice(order, lastPrice) });
};
