import type { QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { orderBookOf, sumOf } from '../../execution/page';
import { type BrokerAccount, type InstrumentId, type PositionsStoryRow, pause } from '../../model';
import { type ReportedOrder, readSlTarget } from '../../orderupdates/page';
import { isOpenStopOrder, ordersOf } from './openStopOrders';

/** By then the broker has filled what he can, and his book tells it. */
const FILLS_DUE_MS = 3000;

/** The broker's orders for a stop loss whose price has been passed. They count among the exits. */
interface TriggeredStop {
  level: unknown;
  orders: readonly ReportedOrder[];
  /** The order book that shows them so. */
  book: unknown;
  exits: ReturnType<typeof sumOf>;
  isPriceBack?: boolean;
}

const pages = new WeakMap<QueryClient, Map<InstrumentId, TriggeredStop>>();

const levelOf = (cache: QueryClient, id: InstrumentId): unknown => readSlTarget(cache, 'sl', id)?.value;

/** They may fill at any moment now: no exit may leave beside them. Until then they may be changed. */
export const countTriggered = (cache: QueryClient, primary: BrokerAccount, row: PositionsStoryRow): void => {
  const { instrumentId, tradingSymbol, netQuantity } = row;
  const stops = pages.get(cache) ?? new Map<InstrumentId, TriggeredStop>();
  const known = stops.get(instrumentId);
  const book = cache.getQueryData(orderBookKey(primary.id));
  const level = levelOf(cache, instrumentId);
  if (known && !known.isPriceBack && known.book === book && known.level === level) return;
  const side = netQuantity > 0 ? 'SELL' : 'BUY';
  const exits = sumOf(cache, primary.id, tradingSymbol, side);
  const orders = ordersOf(cache, primary)
    .filter(isOpenStopOrder)
    .filter((order) => order.instrumentId === instrumentId && order.side === side);
  for (const order of orders) exits.rest(order);
  pages.set(cache, stops.set(instrumentId, { level, orders, book, exits }));
};

/** Whether the broker tells what has become of them. Without a stream nobody can. */
const areSettled = async (cache: QueryClient, primary: BrokerAccount, { orders }: TriggeredStop) => {
  const book = orderBookOf(cache, primary.id);
  if (!book) return true;
  if (!(await book.readOpen().catch(() => undefined))) return false;
  const isFilling = ({ id, state }: ReportedOrder) =>
    state === 'partlyFilled' && orders.some((order) => order.id === id);
  return !ordersOf(cache, primary).some(isFilling);
};

/** The price has come back, and with it the fills. Only what has not been triggered after all ceases to count. */
export const awaitFills = async (
  cache: QueryClient,
  primary: BrokerAccount,
  instrumentId: InstrumentId,
): Promise<void> => {
  const stops = pages.get(cache);
  const stop = stops?.get(instrumentId);
  if (!stop || stop.isPriceBack) return;
  stop.isPriceBack = true;
  const isStillBack = () => stops?.get(instrumentId) === stop;
  // A stop loss that the trader has moved is not triggered any more.
  if (levelOf(cache, instrumentId) === stop.level)
    do await pause(FILLS_DUE_MS);
    while (isStillBack() && !(await areSettled(cache, primary, stop)));
  if (!isStillBack()) return;
  stops?.delete(instrumentId);
  const filled = new Set(
    ordersOf(cache, primary).flatMap(({ id, state }) => (state === 'filled' ? [id] : [])),
  );
  stop.exits.forgetResting(stop.orders.map(({ id }) => id).filter((id) => !filled.has(id)));
};
