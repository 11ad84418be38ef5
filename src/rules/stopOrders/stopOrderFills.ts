import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { orderBookKey } from '../../execution';
import { useXtsOrderBook } from '../../execution/page';
import { quoteKey } from '../../marketdata';
import {
  accountLabel,
  type BrokerAccount,
  perPage,
  positionsStoryKey,
  primaryBrokerKey,
  readOrderTag,
  userSettingsKey,
} from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import {
  type ReportedOrder,
  readOrders,
  readSlTarget,
  stopsOfLastPage,
  writeSlTarget,
  xtsFormat,
} from '../../orderupdates/page';
import { readQtyCode } from '../quantityCode';
import { rearmedRecord } from '../ticks/positionRules';
import { areStopsAtBroker } from './areStopsAtBroker';
import { isOpenStopOrder, leftOf } from './openStopOrders';
import { noteFilledByBroker } from './passedStops';

/** The stop-loss orders of the program that have been filled. */
const filledIn = (orders: readonly ReportedOrder[]): ReportedOrder[] =>
  orders.filter(
    ({ state, stopPrice, tag }) => state === 'filled' && stopPrice > 0 && readOrderTag(tag).isStopLoss,
  );

/** The last new fill of each instrument that has no open stop order left. */
const lastFills = (orders: readonly ReportedOrder[], known: ReadonlySet<string>): ReportedOrder[] => {
  const waiting = new Set(orders.filter(isOpenStopOrder).map(({ instrumentId }) => instrumentId));
  const fills = filledIn(orders).filter(
    ({ id, instrumentId }) => !known.has(id) && !waiting.has(instrumentId),
  );
  return [...new Map(fills.map((order) => [order.instrumentId, order])).values()];
};

/** Tells of a stop loss that the broker has carried out, and arms the next one for what is left of the position. */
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
  if (!row?.netQuantity) return;
  const stopLoss = readSlTarget(cache, 'sl', instrumentId);
  if (readQtyCode(stopLoss?.qty).fraction === '1') {
    // Its order may have been smaller, beside another one that has failed since. The level still counts for the rest.
    if (stopLoss && leftOf(cache, primary, row).netQuantity === 0) noteFilledByBroker(stopLoss);
    return;
  }
  const price = cache.getQueryData(quoteKey(instrumentId)) ?? averagePrice;
  const record = rearmedRecord('sl', row, price, cache.getQueryData(userSettingsKey) ?? {});
  writeSlTarget(cache, 'sl', instrumentId, record);
};

/** The stop-loss fills that the page has seen, and the primary of then, if its stop losses stood at the broker. */
const fillsOn = perPage((): { seen?: { account?: number; ids: Set<string> } } => ({}));

const idsOf = (orders: readonly ReportedOrder[]): Set<string> => new Set(orders.map(({ id }) => id));

/** Tells of stop losses that the broker has carried out, and arms again what is left of their positions. */
export const answerStopFills = (cache: QueryClient): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const book = primary && cache.getQueryData(orderBookKey(primary.id));
  // Only the positions tell what a fill has left.
  if (!book || !cache.getQueryData(positionsStoryKey(primary.id))) return;
  const fills = fillsOn(cache);
  if (!areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) {
    fills.seen = { ids: new Set() };
    return;
  }
  const orders = readOrders(xtsFormat, book.data);
  const filled = filledIn(orders);
  const left = stopsOfLastPage(cache);
  // Fills from before the page first saw the book are old news, unless they happened since the last page.
  const seen = fills.seen ?? {
    account: primary.id,
    ids: idsOf(filled.filter(({ id }) => !left.has(id))),
  };
  if (seen.account === primary.id) {
    for (const fill of lastFills(orders, seen.ids)) answerFill(fill, cache, primary);
  }
  fills.seen = { account: primary.id, ids: idsOf(filled) };
};

export const useStopOrderFills = (): void => {
  const cache = useQueryClient();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { data: book } = useXtsOrderBook(primary);
  // Each new book of the primary is read once.
  useWhenChanged([cache, primary, book], () => answerStopFills(cache));
};
