import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { orderBookKey } from '../../execution';
import { useXtsOrderBook } from '../../execution/page';
import { quoteKey } from '../../marketdata';
import {
  accountLabel,
  type BrokerAccount,
  positionsStoryKey,
  primaryBrokerKey,
  readOrderTag,
  userSettingsKey,
} from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { type ReportedOrder, readOrders, writeSlTarget, xtsFormat } from '../../orderupdates/page';
import { rearmedRecord } from '../ticks/positionRules';
import { areStopsAtBroker } from './areStopsAtBroker';
import { isOpenStopOrder, leftOf } from './openStopOrders';

/** The stop-loss orders of the program that have been filled. */
const filledIn = (orders: readonly ReportedOrder[]): ReportedOrder[] =>
  orders.filter(
    ({ state, stopPrice, tag }) => state === 'filled' && stopPrice > 0 && readOrderTag(tag).isStopLoss,
  );

/** The fills that are new and with which no stop order of their instrument is left: one for each instrument. */
const lastFills = (orders: readonly ReportedOrder[], known: ReadonlySet<string>): ReportedOrder[] => {
  const waiting = new Set(orders.filter(isOpenStopOrder).map(({ instrumentId }) => instrumentId));
  const fills = filledIn(orders).filter(
    ({ id, instrumentId }) => !known.has(id) && !waiting.has(instrumentId),
  );
  return [...new Map(fills.map((order) => [order.instrumentId, order])).values()];
};

/** The broker has closed a position, or the part of it that the stop loss asked for. */
const answerFill = (
  { instrumentId, tradingSymbol, averagePrice }: ReportedOrder,
  cache: QueryClient,
  primary: BrokerAccount,
): void => {
  enqueueSnackbar(`SL triggered for ${tradingSymbol}`, {
    variant: 'success',
    brokerId: accountLabel(primary),
  });
  const story = cache.getQueryData(positionsStoryKey(primary.id))?.data;
  const row = story?.find((position) => position.instrumentId === instrumentId);
  if (!row || leftOf(cache, primary, row).netQuantity === 0) return;
  const price = cache.getQueryData(quoteKey(instrumentId)) ?? averagePrice;
  const record = rearmedRecord('sl', row, price, cache.getQueryData(userSettingsKey) ?? {});
  writeSlTarget(cache, 'sl', instrumentId, record);
};

/** The filled stop-loss orders that each page has seen, of the account that was the primary then. */
const seenFills = new WeakMap<QueryClient, { account: number; ids: Set<string> }>();

/** Tells of stop losses that the broker has carried out, and arms again what is left of their positions. */
export const answerStopFills = (cache: QueryClient): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const book = primary && cache.getQueryData(orderBookKey(primary.id));
  if (!book) return;
  if (!areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) {
    seenFills.delete(cache);
    return;
  }
  const orders = readOrders(xtsFormat, book.data);
  const seen = seenFills.get(cache);
  // What was filled before the page has seen the book is old news.
  if (seen?.account === primary.id) {
    for (const fill of lastFills(orders, seen.ids)) answerFill(fill, cache, primary);
  }
  seenFills.set(cache, { account: primary.id, ids: new Set(filledIn(orders).map(({ id }) => id)) });
};

export const useStopOrderFills = (): void => {
  const cache = useQueryClient();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { data: book } = useXtsOrderBook(primary);
  // Each new book of the primary is read once.
  useWhenChanged([cache, primary, book], () => answerStopFills(cache));
};
