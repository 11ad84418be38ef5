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
  /** The order book by which they were last counted. */
  book: unknown;
  exits: ReturnType<typeof sumOf>;
  isPriceBack?: boolean;
}

const pages = new WeakMap<QueryClient, Map<InstrumentId, TriggeredStop>>();

const levelOf = (cache: QueryClient, id: InstrumentId): unknown => readSlTarget(cache, 'sl', id)?.value;

const openStopsOf = (cache: QueryClient, primary: BrokerAccount, id: InstrumentId): ReportedOrder[] =>
  ordersOf(cache, primary).filter((order) => order.instrumentId === id && isOpenStopOrder(order));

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
  for (const order of openStopsOf(cache, primary, instrumentId)) if (order.side === side) exits.rest(order);
  pages.set(cache, stops.set(instrumentId, { level, book, exits }));
};

/** Whether the broker tells what has become of them. Without a stream nobody can. */
const areSettled = async (cache: QueryClient, primary: BrokerAccount, id: InstrumentId): Promise<boolean> => {
  const book = orderBookOf(cache, primary.id);
  if (!book) return true;
  if (!(await book.readOpen().catch(() => undefined))) return false;
  return openStopsOf(cache, primary, id).every(({ state }) => state !== 'partlyFilled');
};

/** The price has come back, and with it the fills. What is open even then was not triggered, and counts no more. */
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
  // The orders of a stop loss that the trader has moved wait for another price.
  if (levelOf(cache, instrumentId) === stop.level)
    do await pause(FILLS_DUE_MS);
    while (isStillBack() && !(await areSettled(cache, primary, instrumentId)));
  if (!isStillBack()) return;
  stops?.delete(instrumentId);
  stop.exits.forgetResting(openStopsOf(cache, primary, instrumentId).map(({ id }) => id));
};
