// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import { afterEach, expect, test, vi } from 'vitest';
import { accountSlTargetKey } from '../../execution';
import { writeQuote } from '../../marketdata';
import { onRenewal } from '../../marketdata/line/renewal';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  followClock,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  positionsStoryKey,
} from '../../model';
import { atmSlTargetKey } from '../keys';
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
  const { unmount } = renderHook(() => useSilenceWatch(primary, () => 0), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  vi.advanceTimersByTime(900_000);
  expect(renewals).toEqual(seconds);
  unmount();
  stopListening();
});

test.each([
  { what: 'no price of the ATM straddle', premium: 0 },
  { what: 'no MTM for its own limits', isPriced: false },
  { what: undefined },
])('names what the limits lack: $what', ({ what, premium = 200, isPriced = true }) => {
  vi.useFakeTimers();
  vi.mocked(enqueueSnackbar).mockClear();
  const cache = new QueryClient();
  const accounts = [{ id: 1 }, { id: 2, copyTradeStatus: 1 }] as BrokerAccount[];
  const row = {
    netQuantity: -65,
    instrument: 'NIFTY',
    expiry: '29DEC2026',
    instrumentId: 7,
    marketFeedId: 7,
  };
  const contract = { expiry: '2026-12-29T14:30:00', LotSize: 65, FreezeQty: 1800 };
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  cache.setQueryData(indexContractExpirationsKey, { NIFTY: [contract] });
  writeQuote(cache, 7, 100);
  for (const { id } of accounts) {
    const marketFeedId = id === 1 || isPriced ? 7 : 8;
    cache.setQueryData(positionsStoryKey(id), { data: [{ ...row, marketFeedId } as PositionsStoryRow] });
  }
  cache.setQueryData(accountSlTargetKey(2), { sl: -1000, target: null });
  cache.setQueryData(atmSlTargetKey('SL'), { value: '250' });
  const { unmount } = renderHook(() => useSilenceWatch(accounts[0]!, () => premium), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  vi.advanceTimersByTime(6000);
  const told = vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));
  if (what) expect(told.join()).toContain(what);
  else expect(told).toEqual([]);
  unmount();
});
