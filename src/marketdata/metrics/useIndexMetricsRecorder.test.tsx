// @vitest-environment jsdom
import { QueryClientProvider } from '@tanstack/react-query';
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { InstrumentIDs, indexMetricsHistoryKey } from '../../model';
import { createQueryCache, loadIndexMetricsHistory } from '../../model/page';
import { atmValuesKey, quoteKey } from '../keys';
import type { AtmValuesEntry } from '../records';
import { takeSample } from './takeSample';
import { useIndexMetricsRecorder } from './useIndexMetricsRecorder';

vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  loadIndexMetricsHistory: vi.fn(),
  useInstrumentStoreContext: () => ({ primaryBroker: { brokerName: 'xts' } }),
}));

const MINUTE = Date.parse('2026-08-10T23:58:00Z');

beforeEach(() => {
  vi.useFakeTimers({ now: MINUTE });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const record = () => {
  const cache = createQueryCache();
  renderHook(useIndexMetricsRecorder, {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  const tick = (NIFTY: AtmValuesEntry) => {
    cache.setQueryData(atmValuesKey, { NIFTY });
    return vi.advanceTimersByTimeAsync(1000);
  };
  const samples = (day = '2026-08-10') => cache.getQueryData(indexMetricsHistoryKey(day, 'NIFTY'));
  return { cache, tick, samples };
};

it.each([
  [{ atmValue: 0, InitialAtmValue: 9, ceQuote: 60.004, peQuote: 50 }, {}, { atmStraddle: 110, ceQuote: 60 }],
  [
    { InitialAtmValue: 9, initial_atm_Price: 100 },
    {},
    { atmStraddle: 9, atmStrike: 100, syntheticPrice: 101 },
  ],
  [{ ceQuote: 0, ceInitialQuote: 7, peInitialQuote: 50 }, { ceQuote: 40 }, { atmStraddle: 90, ceQuote: 40 }],
  [{ peQuote: 50 }, { atmStraddle: 80, syntheticPrice: 99 }, { atmStraddle: 80, syntheticPrice: 99 }],
])('fills the gaps of %o from %o', (atm, good, sample) => {
  expect(takeSample(MINUTE, atm, 101, good)).toMatchObject(sample);
});

it('keeps the last sample of each minute, also without the database', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.mocked(loadIndexMetricsHistory).mockRejectedValue(new Error('closed'));
  const { cache, tick, samples } = record();
  await tick({});
  expect(samples()).toBeUndefined();

  cache.setQueryData(quoteKey(InstrumentIDs.NIFTY!), 100);
  await tick({ atmValue: 20, ceQuote: 8 });
  await tick({ atmValue: 20, ceQuote: 9 });
  expect(samples()).toMatchObject([{ timestamp: MINUTE, spotPrice: 100, ceQuote: 8 }]);
  await tick({ spotPrice: 101 });
  vi.setSystemTime(MINUTE + 60_000);
  await tick({ spotPrice: 102 });
  vi.setSystemTime(MINUTE);
  await tick({ spotPrice: 103 });
  vi.setSystemTime(MINUTE + 120_000);
  await tick({ spotPrice: 104 });
  expect(samples()).toMatchObject([{ spotPrice: 101, atmStraddle: 20, ceQuote: 9 }, { spotPrice: 102 }]);
  expect(samples('2026-08-11')).toMatchObject([{ spotPrice: 104 }]);
});

it('takes up the stored day without undoing what it has recorded meanwhile', async () => {
  const stored = { date: '', symbol: '', vix: 0, spotPrice: 90, syntheticPrice: 90, atmStrike: 50 };
  const day = [
    { ...stored, timestamp: MINUTE - 60_000, atmStraddle: 30 },
    { ...stored, timestamp: MINUTE, atmStraddle: 0 },
  ];
  vi.mocked(loadIndexMetricsHistory).mockImplementation(
    () => new Promise((resolve) => setTimeout(resolve, 1500, day)),
  );
  const { tick, samples } = record();
  await tick({ spotPrice: 100, atmPrice: 100 });
  await vi.advanceTimersByTimeAsync(600);
  expect(samples()).toMatchObject([{ spotPrice: 90 }, { spotPrice: 100, atmStraddle: 0 }]);
  await tick({});
  expect(samples()?.at(-1)).toMatchObject({ spotPrice: 100, atmStrike: 100, atmStraddle: 30 });
});
