import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { type IndexMetricsSample, indexMetricsHistoryKey, METRICS_SYMBOLS, now, utcDay } from '../../model';
import {
  carryOn,
  loadIndexMetricsHistory,
  mergeSamples,
  startOfMinute,
  useInstrumentStoreContext,
} from '../../model/page';
import { feedIndexIds } from '../feedIds';
import { atmValuesKey, quoteKey } from '../keys';
import { type GoodValues, isSameSample, takeSample, withSample } from './takeSample';

const RECORDING_MS = 1000;

/** Loads what is stored of an index's day, and returns the function that records the next sample. */
const startRecording = (cache: QueryClient, symbol: string) => {
  let good: GoodValues = {};
  let written: IndexMetricsSample | undefined;

  const today = utcDay();
  loadIndexMetricsHistory(today, symbol).then(
    (stored) => {
      if (stored.length === 0) return;
      // What has been recorded during the reading is newer.
      good = [...stored, good].reduce(carryOn, {});
      cache.setQueryData(indexMetricsHistoryKey(today, symbol), (cached) => mergeSamples(stored, cached));
    },
    (failure) => console.error(`Failed to load the recorded samples of ${symbol}:`, failure),
  );

  return (minute: number, brokerKind: string): void => {
    const atm = cache.getQueryData(atmValuesKey)?.[symbol] ?? {};
    const quote = cache.getQueryData(quoteKey(feedIndexIds(brokerKind)[symbol] ?? ''));
    const sample = takeSample(minute, atm, quote, good);
    if (!sample) return;
    good = carryOn(good, sample);
    if (isSameSample(written, sample)) return;
    written = sample;
    cache.setQueryData(indexMetricsHistoryKey(utcDay(minute), symbol), (samples) =>
      withSample(Array.isArray(samples) ? samples : [], sample),
    );
  };
};

/** Keeps one sample a minute of the indices that the straddle chart draws. */
export const useIndexMetricsRecorder = (): void => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const brokerKind = useEffectEvent(() => primaryBroker.brokerName);
  useEffect(() => {
    const recorders = METRICS_SYMBOLS.map((symbol) => startRecording(cache, symbol));
    const timer = setInterval(() => {
      const minute = startOfMinute(now());
      for (const record of recorders) record(minute, brokerKind());
    }, RECORDING_MS);
    return () => clearInterval(timer);
  }, [cache]);
};
