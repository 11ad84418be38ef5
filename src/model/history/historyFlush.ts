import type { QueryClient } from '@tanstack/react-query';
import { allIndexMetricsHistoryKey, allMtmHistoryKey, backupMtmHistoryKey, mtmHistoryKey } from '../keys';
import type { IndexMetricsSample, MtmPoint } from '../records';
import { lastStoredMinute, saveIndexMetricsHistory } from './indexMetricsHistory';
import { saveMtmHistory } from './mtmHistory';

const FLUSH_INTERVAL_MS = 10_000;

/** Calls `flush` every ten seconds and before the page closes. Returns the function that ends this. */
const flushRegularly = (flush: () => Promise<void>): (() => void) => {
  const timer = setInterval(flush, FLUSH_INTERVAL_MS);
  window.addEventListener('beforeunload', flush);
  return () => {
    clearInterval(timer);
    window.removeEventListener('beforeunload', flush);
  };
};

/** Writes the lists of one family of cache entries, each under the day of its own key. */
const writeLists = async <Item>(
  cache: QueryClient,
  family: readonly [string],
  failure: string,
  write: (day: string, owner: string, list: readonly Item[]) => Promise<void>,
): Promise<void> => {
  for (const { queryKey, state } of cache.getQueryCache().findAll({ queryKey: family })) {
    const list = state.data;
    if (!Array.isArray(list) || list.length === 0) continue;
    try {
      await write(String(queryKey[1]), String(queryKey[2]), list);
    } catch (error) {
      console.error(failure, error);
    }
  }
};

/** Moves the collected MTM points into the history database. */
export const setupMtmPersistenceInterval = (cache: QueryClient): (() => void) =>
  flushRegularly(() =>
    writeLists<MtmPoint>(cache, allMtmHistoryKey, 'MTM flush failed:', async (day, brokerId, points) => {
      await saveMtmHistory(day, brokerId, points);
      const written = new Set(points.map(({ timestamp }) => timestamp));
      const accountId = Number(brokerId);
      // Points that came in during the writing stay in the cache until the next flush.
      cache.setQueryData(mtmHistoryKey(day, accountId), (present) =>
        present?.filter(({ timestamp }) => !written.has(timestamp)),
      );
      cache.setQueryData(backupMtmHistoryKey(day, accountId), [...points]);
    }),
  );

/** Copies the samples of the underlyings into the history database; the cache keeps the whole day. */
export const setupIndexMetricsPersistenceInterval = (cache: QueryClient): (() => void) =>
  flushRegularly(() =>
    writeLists<IndexMetricsSample>(
      cache,
      allIndexMetricsHistoryKey,
      'Index metrics flush failed:',
      async (day, symbol, samples) => {
        // Earlier minutes no longer change, and writing the whole day each time would hold up prices and orders.
        const last = await lastStoredMinute(day, symbol);
        const fresh = samples.filter(({ timestamp }) => timestamp >= last);
        await saveIndexMetricsHistory(day, symbol, fresh);
      },
    ),
  );
