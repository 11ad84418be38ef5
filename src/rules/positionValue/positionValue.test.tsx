// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { quoteKey } from '../../marketdata';
import { navInsDataKey, positionsStoryKey, primaryBrokerKey } from '../../model';
import { positionOf } from '../../rules/testing/positions';
import {
  callPutDifference,
  computePositionValueFigures,
  pointsOfMargin,
} from '../../trading/positionValue/valueFigures';
import { underlyingPositionValueKey } from '../keys';
import { useNetValueTotals, usePositionValue, usePositionValueFromInstrument } from './positionValue';

const primary = { id: 1, brokerName: 'xts' as const, brokerServer: '' };

vi.mock('../../model/page', async (original) => ({
  ...(await original<typeof import('../../model/page')>()),
  useInstrumentStoreContext: () => ({ primaryBroker: primary, instrumentName: 'NIFTY' }),
}));

let cache: QueryClient;
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={cache}>{children}</QueryClientProvider>
);

const sold = positionOf('NIFTY 29DEC2026 CE 24000', -2, { closedSellQuantity: 2, avgSellPrice: 120 });
const bought = positionOf('SENSEX 31DEC2026 PE 80000', 2, { closedBuyQuantity: 2, avgBuyPrice: 50 });
const closed = positionOf('NIFTY 29DEC2026 CE 24500', 0, {
  closedSellQuantity: 2,
  avgSellPrice: 80,
  closedBuyQuantity: 2,
  avgBuyPrice: 60,
});

beforeEach(() => {
  cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, primary);
  cache.setQueryData(navInsDataKey, { atmPrice: null, instrumentExpiry: null, instrumentName: 'NIFTY' });
  cache.setQueryData(positionsStoryKey(1), { data: [sold, bought, closed] });
  cache.setQueryData(quoteKey(24_000), 100);
  cache.setQueryData(quoteKey(80_000), 40);
});

const whole = {
  netValue: 120,
  netValueCE: 200,
  netValuePE: -80,
  turnOverValueSell: 400,
  turnOverValueBuy: 220,
  turnOverValue: 620,
  avgPosValue: 180,
  avgPosValueCE: 280,
  avgPosValuePE: -100,
};

test('sums the positions again when they or their prices change', async () => {
  const { result } = renderHook(usePositionValue, { wrapper });
  await vi.waitFor(() => expect(result.current.data).toEqual(whole));
  expect(cache.getQueryData(underlyingPositionValueKey('NIFTY'))).toMatchObject({
    netValue: 200,
    turnOverValue: 520,
    avgPosValue: 280,
  });
  act(() => {
    cache.setQueryData(quoteKey(24_000), 110);
    result.current.refetch();
  });
  await vi.waitFor(() => expect(result.current.data?.netValue).toBe(140));
  act(() => void cache.setQueryData(positionsStoryKey(1), { data: [bought] }));
  await vi.waitFor(() => expect(result.current.data?.netValue).toBe(-80));
});

test('chosen instruments are summed for one account, by the ids of the feed', async () => {
  cache.setQueryData(positionsStoryKey(2), { data: [{ ...sold, instrumentId: 7, netQuantity: -4 }] });
  const initialProps = { instrumentIds: ['24000', 24_500], brokerId: 1 };
  const { result, rerender } = renderHook(usePositionValueFromInstrument, { wrapper, initialProps });
  await vi.waitFor(() =>
    expect(result.current.data).toEqual({
      netValue: 200,
      netValueCE: 200,
      netValuePE: 0,
      turnOverValueSell: 400,
      turnOverValueBuy: 120,
      turnOverValue: 520,
    }),
  );
  rerender({ ...initialProps, brokerId: 2 });
  await vi.waitFor(() => expect(result.current.data?.netValue).toBe(400));
  rerender({ ...initialProps, instrumentIds: [] });
  expect(result.current.data).toBeUndefined();
});

test('a price that no tick has brought is counted within a second', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const passSecond = () => act(() => vi.advanceTimersByTimeAsync(1010));
  cache.removeQueries({ queryKey: quoteKey(24_000) });
  // The positions of another account move while the primary's own stand.
  cache.setQueryData(positionsStoryKey(2), { data: [{ ...bought, netQuantity: 4 }] });
  const of = (instrumentIds: number[], brokerId: number) =>
    renderHook(() => usePositionValueFromInstrument({ instrumentIds, brokerId }), { wrapper }).result;
  const values = [renderHook(usePositionValue, { wrapper }).result, of([24_000], 1), of([80_000], 2)];
  const shown = () => values.map(({ current }) => current.data?.netValue);
  await vi.waitFor(() => expect(shown()).toEqual([-80, 0, -160]));
  cache.setQueryData(quoteKey(24_000), 100);
  await passSecond();
  expect(shown()).toEqual([120, 200, -160]);
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  await vi.waitFor(() => expect(shown()[0]).toBe(0));
  cache.setQueryData(quoteKey(80_000), 50);
  await passSecond();
  expect(shown()[2]).toBe(-200);
});

test('rows with prices of their own need no cache', () => {
  const rows = [
    { netQuantity: 50, derivativeType: 'CE' as const, ltp: 10 },
    { netQuantity: -50, derivativeType: 'PE' as const, ltp: 12 },
    { netQuantity: -50, derivativeType: 'PE' as const },
  ];
  const { result, rerender } = renderHook((enabled: boolean) => useNetValueTotals(rows, enabled), {
    initialProps: true,
  });
  expect(result.current).toEqual({ netValue: 100, netValueCE: -500, netValuePE: 600 });
  rerender(false);
  expect(result.current).toEqual({ netValue: 0, netValueCE: 0, netValuePE: 0 });
});

test('the figures of the card', () => {
  const margins = { total: '900.0', available: '600.0', utilized: '300.0' };
  const figures = (type: Parameters<typeof computePositionValueFigures>[0]) =>
    computePositionValueFigures(type, whole, margins);
  expect(figures('margin')).toEqual({ total: 900, value1: 600, value2: 300 });
  expect(figures('turnoverValue')).toEqual({ total: 620, value1: 220, value2: 400 });
  expect(callPutDifference(figures('positionValue'))).toBe('-350.00');
  expect(callPutDifference({ total: 9, value1: 0, value2: 9 })).toBe('0.00');
  expect(pointsOfMargin(figures('avgNetValue'), margins)).toBe('20.00');
  expect(pointsOfMargin({ total: -0.001, value1: 0, value2: 0 }, margins)).toBe('0.00');
  expect(pointsOfMargin(figures('avgNetValue'), { ...margins, total: '0' })).toBe('0.00');
  expect(computePositionValueFigures('margin', undefined, margins).total).toBe(0);
});
