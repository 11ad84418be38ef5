import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useRef } from 'react';
import { userSettingsKey } from '../../app';
import { useXtsOrderBook } from '../../execution/page';
import type { BrokerAccount } from '../../gateway';
import { quoteKey } from '../../marketdata';
import { accountLabel, readOrderTag } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { positionsStoryKey } from '../../orderupdates';
import { type ReportedOrder, readOrders, xtsFormat } from '../../orderupdates/page';
import { writeSlTarget } from '../slTargetRecords';
import { rearmedRecord } from '../ticks/positionRules';
import { areStopsAtBroker } from './areStopsAtBroker';

/** The stop-loss orders of the program that have been filled. */
const filledIn = (orders: readonly ReportedOrder[]): ReportedOrder[] =>
  orders.filter(
    ({ state, stopPrice, tag }) => state === 'filled' && stopPrice > 0 && readOrderTag(tag).isStopLoss,
  );

/** The fills that are new and with which no stop order of their instrument is left: one for each instrument. */
export const lastFills = (orders: readonly ReportedOrder[], known: ReadonlySet<string>): ReportedOrder[] => {
  const isWaiting = ({ state, stopPrice }: ReportedOrder) =>
    stopPrice > 0 && (state === 'open' || state === 'partlyFilled');
  const waiting = new Set(orders.filter(isWaiting).map(({ instrumentId }) => instrumentId));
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
  if (!row?.netQuantity) return;
  const price = cache.getQueryData(quoteKey(instrumentId)) ?? averagePrice;
  const record = rearmedRecord('sl', row, price, cache.getQueryData(userSettingsKey) ?? {});
  writeSlTarget(cache, 'sl', instrumentId, record);
};

/** Tells of stop losses that the broker has carried out, and arms again what is left of their positions. */
export const useStopOrderFills = (): void => {
  const cache = useQueryClient();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { data: book } = useXtsOrderBook(primary);
  const known = useRef<{ account: number; fills: Set<string> }>(undefined);

  useEffect(() => {
    if (!book || !areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return;
    const orders = readOrders(xtsFormat, book.data);
    // What was filled before the page has seen the book is old news.
    if (known.current?.account === primary.id) {
      for (const fill of lastFills(orders, known.current.fills)) answerFill(fill, cache, primary);
    }
    known.current = { account: primary.id, fills: new Set(filledIn(orders).map(({ id }) => id)) };
  }, [cache, primary, book]);
};
