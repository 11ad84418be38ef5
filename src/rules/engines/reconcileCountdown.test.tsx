// @vitest-environment jsdom
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { type UserSettings, userSettingsKey } from '../../model';
import { createQueryCache, TimeStoreProvider, useTimeStoreContext } from '../../model/page';
import { restartCountdown } from '../reconcile/useReconcileEngine';
import { useAutoReconcileTimer } from './reconcileCountdown';

const pass = vi.hoisted(() => vi.fn());
vi.mock('../reconcile/useReconcileEngine', async (original) => ({
  ...(await original<object>()),
  useReconcileEngine: () => ({ mutate: pass }),
}));

const useCountdown = () => {
  useAutoReconcileTimer();
  return useTimeStoreContext();
};

const open = (settings: UserSettings, time = '10:00:00') => {
  vi.useFakeTimers({ now: new Date(`2026-08-10T${time}`) });
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  const { result } = renderHook(useCountdown, {
    wrapper: ({ children }) => (
      <QueryClientProvider client={cache}>
        <TimeStoreProvider>{children}</TimeStoreProvider>
      </QueryClientProvider>
    ),
  });
  return { cache, result };
};
const wait = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));

afterEach(() => {
  cleanup();
  pass.mockClear();
  vi.useRealTimers();
});

it('begins again at every message, also at two in one batch', async () => {
  const { cache, result } = open({ autoReconcile: 1, reconcileAfter: 10 });
  for (const _ of [1, 2]) {
    await wait(7);
    expect(result.current.reconcileTimer).toBe(3);
    act(() => void [restartCountdown(cache), restartCountdown(cache)]);
  }
  await wait(10.4);
  expect([pass.mock.calls, result.current.isReconcileDone]).toEqual([[], false]);
  await wait(60);
  expect(pass).toHaveBeenCalledExactlyOnceWith({ isAutoReconcile: true });
});

it('puts a pass off for an order that comes just before it, and lets the trader reconcile', async () => {
  const { cache, result } = open({ autoReconcile: 1, reconcileAfter: 10 });
  await wait(10.3);
  act(() => restartCountdown(cache));
  await wait(5);
  expect([pass.mock.calls, result.current.isReconcileDone]).toEqual([[], true]);
  await wait(6);
  expect(pass).toHaveBeenCalledOnce();
});

it.each<[what: string, UserSettings, time: string, seconds: number, passes: number]>([
  ['counts 30 s while it only reports', { reconcileAfter: 5 }, '10:00:00', 29, 0],
  ['and then passes', { reconcileAfter: 5 }, '10:00:00', 31, 1],
  ['waits for the market', { autoReconcile: 1 }, '09:12:45', 149, 0],
  ['and goes on counting until it opens', { autoReconcile: 1 }, '09:12:45', 151, 1],
  ['no longer once it has closed', { autoReconcile: 1 }, '15:29:45', 120, 0],
  ['stands on paper', { autoReconcile: 1, isPaperMode: 1 }, '10:00:00', 100, 0],
])('%s', async (_, settings, time, seconds, passes) => {
  vi.spyOn(console, 'log').mockReturnValue();
  open(settings, time);
  await wait(seconds);
  expect(pass).toHaveBeenCalledTimes(passes);
});
