import { hashKey, type QueryClient } from '@tanstack/react-query';
import { type IndexMetricsSample, indexMetricsHistoryKey } from '../../../model';
import { loadIndexMetricsHistory, mergeSamples } from '../../../model/page';

interface HistoryListener {
  /** Draws the day anew. */
  onDay: (samples: readonly IndexMetricsSample[]) => void;
  /** Moves the last bar or adds one. */
  onSample: (sample: IndexMetricsSample) => void;
  onLoaded: () => void;
}

/** Gives a chart an index's day, from cache and database, then each new sample. Answers a function to end that. */
export const syncStraddleChartHistory = (
  cache: QueryClient,
  today: string,
  symbol: string,
  { onDay, onSample, onLoaded }: HistoryListener,
): (() => void) => {
  const key = indexMetricsHistoryKey(today, symbol);
  let isEnded = false;
  /** The minute of the newest sample drawn. */
  let drawnUpTo: number | undefined;

  const drawDay = (samples: readonly IndexMetricsSample[]) => {
    drawnUpTo = samples.at(-1)?.timestamp;
    onDay(samples);
  };
  // Draws all new samples, not the last alone: the database is up to ten seconds behind, and a minute may have ended.
  const follow = (samples: readonly IndexMetricsSample[] = []) => {
    const from = drawnUpTo;
    if (samples.length === 0) return;
    if (from === undefined) return drawDay(samples);
    for (const sample of samples.filter(({ timestamp }) => timestamp >= from)) {
      drawnUpTo = sample.timestamp;
      onSample(sample);
    }
  };
  const takeStored = (stored: IndexMetricsSample[]) => {
    if (isEnded) return;
    const samples = mergeSamples(stored, cache.getQueryData(key));
    drawDay(samples);
    if (samples.length > 0) cache.setQueryData(key, samples);
  };

  drawDay(cache.getQueryData(key) ?? []);
  loadIndexMetricsHistory(today, symbol)
    .then(takeStored, (failure) => console.error(`Failed to load persisted history for ${symbol}:`, failure))
    .finally(() => isEnded || onLoaded());

  const hash = hashKey(key);
  const unsubscribe = cache.getQueryCache().subscribe((event) => {
    const isWritten = event.type === 'updated' && event.action.type === 'success';
    if (isWritten && event.query.queryHash === hash) follow(cache.getQueryData(key));
  });
  return () => {
    isEnded = true;
    unsubscribe();
  };
};
