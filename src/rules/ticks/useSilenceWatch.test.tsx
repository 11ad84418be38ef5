// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { onRenewal } from '../../marketdata/line/renewal';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  followClock,
  type PositionsStoryRow,
  positionsStoryKey,
} from '../../model';
import { useSilenceWatch } from './useSilenceWatch';

vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(() => 1),
  closeSnackbar: vi.fn(),
}));

applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
afterEach(() => {
  followClock();
  vi.useRealTimers();
});

test.each([
  { what: 'a position is open', seconds: [15, 30, 60, 120, 240, 480, 720] },
  { what: 'nothing is held', netQuantity: 0, seconds: [] },
  { what: 'the market has closed', time: '2026-08-10T15:30:00', seconds: [] },
  { what: 'the clock stands', rate: 0, seconds: [] },
])('without prices while $what the lines are opened anew after $seconds seconds', (silence) => {
  const { netQuantity = -65, time = '2026-08-10T10:00:00', rate = 1, seconds } = silence;
  vi.useFakeTimers();
  followClock({ time: new Date(time).getTime(), at: Date.now(), rate });
  const cache = new QueryClient();
  const primary = { id: 1 } as BrokerAccount;
  cache.setQueryData(brokerAccountsKey, { data: [primary] });
  cache.setQueryData(positionsStoryKey(1), { data: [{ netQuantity } as PositionsStoryRow] });

  const start = performance.now();
  const renewals: number[] = [];
  const stopListening = onRenewal(() => renewals.push(Math.round((performance.now() - start) / 1000)));
  const { unmount } = renderHook(() => useSilenceWatch(primary), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  vi.advanceTimersByTime(900_000);
  expect(renewals).toEqual(seconds);
  unmount();
  stopListening();
});
