import type { IndexMetricsSample } from '../records';
import { openMtmDb, type StoredMetricsSample } from './historyDatabase';

const MINUTE_MS = 60_000;

export const startOfMinute = (timestamp: number): number => Math.floor(timestamp / MINUTE_MS) * MINUTE_MS;

/** The fields whose true value is never 0. A 0 there is a gap, and is filled with the last value before it. */
const pricedFields = [
  'spotPrice',
  'syntheticPrice',
  'atmStraddle',
  'atmStrike',
  'ceQuote',
  'peQuote',
] as const;

type Prices = Pick<IndexMetricsSample, 'ceQuote' | 'peQuote'> &
  Partial<Pick<IndexMetricsSample, (typeof pricedFields)[number]>>;

/** The prices known so far, renewed by those that `sample` has. */
export const carryOn = (known: Prices, sample: Prices): Prices => {
  const next = { ...known };
  for (const field of pricedFields) {
    const value = sample[field];
    if (value && value > 0) next[field] = value;
  }
  return next;
};

/** Merges the samples to one a minute, in the order of time. A cached sample replaces the older, stored one. */
export const mergeSamples = <Sample extends IndexMetricsSample>(
  stored: readonly Sample[],
  cached: readonly Sample[] = [],
): Sample[] => {
  const samples = [...stored, ...cached].map((sample) => ({
    ...sample,
    timestamp: startOfMinute(sample.timestamp),
  }));
  const byMinute = new Map(samples.map((sample) => [sample.timestamp, sample]));
  return [...byMinute.values()].sort((one, other) => one.timestamp - other.timestamp);
};

const upTo = (date: string, symbol: string, timestamp: number): IDBKeyRange =>
  IDBKeyRange.bound([date, symbol], [date, symbol, timestamp]);

/** The newest minute of the day that is stored; 0 when there is none. */
export const lastStoredMinute = async (date: string, symbol: string): Promise<number> => {
  const { store } = (await openMtmDb()).transaction('index-metrics-history');
  const last = await store.openCursor(upTo(date, symbol, Number.POSITIVE_INFINITY), 'prev');
  return last?.value.timestamp ?? 0;
};

/** Stores one sample a minute, its gaps filled from the day's earlier ones. `points` are in the order of time. */
export const saveIndexMetricsHistory = async (
  date: string,
  symbol: string,
  points: readonly IndexMetricsSample[],
): Promise<void> => {
  const [first] = points;
  if (!first) return;
  const transaction = (await openMtmDb()).transaction('index-metrics-history', 'readwrite');
  const { store } = transaction;
  // The gaps of the stored sample were filled when it was stored, so it holds every price known by then.
  const before = await store.openCursor(upTo(date, symbol, first.timestamp), 'prev');
  let known = carryOn({}, before?.value ?? {});
  const samples = points.map((point): StoredMetricsSample => {
    known = carryOn(known, point);
    known.syntheticPrice ??= known.spotPrice;
    return {
      ...known,
      date,
      symbol,
      timestamp: startOfMinute(point.timestamp),
      spotPrice: known.spotPrice ?? 0,
      atmStraddle: known.atmStraddle ?? 0,
      atmStrike: known.atmStrike ?? 0,
      syntheticPrice: known.syntheticPrice ?? 0,
      vix: point.vix || 0,
    };
  });
  await Promise.all([...samples.map((sample) => store.put(sample)), transaction.done]);
};

/** The day's samples, one a minute, in the order of time and without gaps. */
export const loadIndexMetricsHistory = async (
  date: string,
  symbol: string,
): Promise<StoredMetricsSample[]> => {
  const stored = await (await openMtmDb()).getAllFromIndex('index-metrics-history', 'by-date-symbol', [
    date,
    symbol,
  ]);
  let known: Prices = {};
  return mergeSamples(stored).map((sample) => {
    known = carryOn(known, sample);
    return { ...sample, ...known };
  });
};
