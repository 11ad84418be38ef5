// @vitest-environment jsdom
import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  applyDeploymentSettings,
  type DeploymentSettings,
  followClock,
  indexMetricsHistoryKey,
  noop,
  utcDay,
} from '../../../model';
import { createQueryCache, loadIndexMetricsHistory } from '../../../model/page';
import { SpotWindowBody } from '../SpotWindowBody';
import { CHART_TAB, stateOfAddress } from '../windowState';
import { StraddleChart } from './StraddleChart';
import { SERIES_COLORS } from './series';

/** What the chart library has been told: the values of each line by its title, and the markers. */
const drawn = vi.hoisted(() => ({
  lines: new Map<string, Map<number, number>>(),
  markers: [] as { text: string; color: string }[],
  resets: 0,
}));

vi.mock('../../../model/page', async (original) => ({
  ...(await original<object>()),
  loadIndexMetricsHistory: vi.fn(),
}));
vi.mock('lightweight-charts', async (original) => {
  type Value = { time: number; value: number };
  const ignore = () => {};
  const setMarkers = (markers: typeof drawn.markers) => Object.assign(drawn, { markers });
  const addSeries = (_: unknown, { title }: { title: string }) => ({
    title,
    setData: (values: Value[]) =>
      drawn.lines.set(title, new Map(values.map(({ time, value }) => [time, value]))),
    update: ({ time, value }: Value) => drawn.lines.get(title)!.set(time, value),
    priceScale: () => ({ applyOptions: ignore }),
  });
  return {
    ...(await original<object>()),
    createChart: () => ({
      addSeries,
      removeSeries: ({ title }: { title: string }) => drawn.lines.delete(title),
      timeScale: () => ({ resetTimeScale: () => drawn.resets++, scrollToPosition: ignore }),
      applyOptions: ignore,
      subscribeCrosshairMove: ignore,
      remove: () => drawn.lines.clear(),
    }),
    createSeriesMarkers: (_: unknown, markers: typeof drawn.markers) => {
      setMarkers(markers);
      return { setMarkers, markers: () => drawn.markers, detach: () => setMarkers([]) };
    },
  };
});

const OPENING = Date.parse('2026-08-10T03:45:00Z');
const sample = (minute: number, atmStraddle: number, atmStrike = 100) => ({
  timestamp: OPENING + minute * 60_000,
  ...{ atmStraddle, atmStrike, spotPrice: 1000, syntheticPrice: 0, vix: 0, date: '', symbol: '' },
});
type Samples = ReturnType<typeof sample>[];

let cache: QueryClient;
let readings: { resolve: (stored: Samples) => void; reject: (failure: Error) => void }[];

const Chart = ({ interval = '1 minute' }) => {
  const [series, setSeries] = useState(stateOfAddress('').series.NIFTY);
  const chart = { symbol: 'NIFTY', interval, layoutMode: '1', resetTrigger: 0 } as const;
  return (
    <QueryClientProvider client={cache}>
      <StraddleChart {...chart} visibleSeries={series} onVisibleSeriesChange={setSeries} />
    </QueryClientProvider>
  );
};
const line = (title = 'ATM Straddle') => [...(drawn.lines.get(title)?.values() ?? [])];
const sendLive = (...samples: Samples) =>
  cache.setQueryData(indexMetricsHistoryKey(utcDay(), 'NIFTY'), samples);
const toggle = (name: string) => userEvent.click(screen.getByRole('checkbox', { name }));

beforeEach(() => {
  followClock({ time: OPENING, at: 0, rate: 0 });
  applyDeploymentSettings({ app: {} } as DeploymentSettings);
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  cache = createQueryCache();
  readings = [];
  vi.mocked(loadIndexMetricsHistory).mockImplementation(
    () => new Promise((resolve, reject) => readings.push({ resolve, reject })),
  );
});
afterEach(() => {
  cleanup();
  followClock();
  vi.restoreAllMocks();
});

it('draws the stored day and follows the live one without touching the view', async () => {
  sendLive(sample(1, 21));
  render(<Chart />);
  expect(screen.getByRole('status').textContent).toBe('Loading NIFTY chart data...');
  await act(async () => readings[0]!.resolve([sample(-1, 0), sample(0, 10), sample(1, 20)]));
  expect([line(), screen.queryByRole('status')]).toEqual([[undefined, 10, 21], null]);

  const { resets } = drawn;
  sendLive(sample(0, 10), sample(1, 22), sample(2, 30, 150));
  sendLive(sample(0, 10), sample(1, 22), sample(2, 31, 200));
  expect([line(), drawn.resets]).toEqual([[undefined, 10, 22, 31], resets]);
  expect(drawn.markers).toMatchObject([{ text: '150' }]);
});

it('drops the history of a former timeframe, and goes on without the database', async () => {
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  render(<Chart />).rerender(<Chart interval="5 minutes" />);
  await act(async () => readings[0]!.resolve([sample(0, 10)]));
  expect([line(), screen.queryAllByRole('status').length]).toEqual([[], 1]);

  await act(async () => readings[1]!.reject(new Error('closed')));
  expect(complaint).toHaveBeenCalledWith('Failed to load persisted history for NIFTY:', new Error('closed'));
  sendLive(sample(3, 10), sample(4, 20), sample(5, 30));
  expect([line(), screen.queryByRole('status')]).toEqual([[20, 30], null]);
});

it('brings the markers back with their line, and switches all series at once', async () => {
  render(<Chart />);
  const strikes = [100, 150, 150, 100, 0, 100];
  await act(async () => readings[0]!.resolve(strikes.map((strike, minute) => sample(minute, 25, strike))));
  await toggle('Straddle');
  expect([line(), drawn.markers]).toEqual([[], []]);
  await toggle('All');
  expect(drawn.markers).toMatchObject([
    { text: '150', color: SERIES_COLORS.atmShiftUp },
    { text: '100', color: SERIES_COLORS.atmShiftDown },
  ]);
  expect(['ATM %', 'Synthetic Fut'].map((title) => line(title)[0])).toEqual([2.5, 1000]);
  await toggle('All');
  expect(drawn.lines.size).toBe(0);
});

it('goes on with the new day when the window stays open overnight, the line above the chart, too', async () => {
  const state = { ...stateOfAddress(''), tab: CHART_TAB };
  render(
    <QueryClientProvider client={cache}>
      <SpotWindowBody state={state} onChange={noop} />
    </QueryClientProvider>,
  );
  act(() => sendLive(sample(0, 10)));
  await act(async () => readings[0]!.resolve([]));
  await screen.findByText('10.00');
  expect(line()).toEqual([10]);

  const aDay = 24 * 60;
  followClock({ time: sample(aDay, 0).timestamp, at: 0, rate: 0 });
  act(() => sendLive(sample(aDay, 20)));
  await screen.findByText('20.00');
  act(() => sendLive(sample(aDay, 20), sample(aDay + 1, 30)));
  await screen.findByText('30.00');
  expect(line()).toEqual([20, 30]);
});
