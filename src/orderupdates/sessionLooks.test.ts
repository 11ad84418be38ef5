// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadOrderBook } from '../execution/page';
import { type BrokerAccount, pause } from '../model';
import { askBroker, connectPageGateway } from '../shell/gateway/page';
import { useSessionWatch } from './sessionWatch';

vi.mock(import('notistack'), async (original) => ({
  ...(await original()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));
vi.mock(import('../execution/page'), async (original) => ({ ...(await original()), loadOrderBook: vi.fn() }));

const account = {
  id: 1,
  brokerName: 'xts',
  InteractiveUrl: 'https://xts.test',
  copyTradeStatus: 1,
  token: { interactive_token: 'T' },
} as BrokerAccount;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async () => new Response('{}', { status: 400 }));
  connectPageGateway();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A broker refuses every look, and the second one tells the trader. Times are in seconds since that look began. */
test.each([
  { name: 'nobody asks him anything', answers: [], looks: [60] },
  { name: 'he answers something else', answers: [30], looks: [30, 90] },
  { name: 'he answers many requests', answers: [30, 30, 31, 32, 33], looks: [30, 35, 95] },
  { name: 'he answers during a look', answers: [1], takes: 2, looks: [7, 69] },
])('looks again at an ended session when $name', async ({ answers, takes = 0, looks }) => {
  const begun: number[] = [];
  vi.mocked(loadOrderBook).mockImplementation(async () => {
    begun.push(performance.now());
    await pause(takes * 1000);
    throw new Error('{"isError":true,"statusCode":401}');
  });
  const { unmount } = renderHook(() => useSessionWatch(account));
  // The first look comes 5 s after the start, and the second 5 s after the first has ended.
  await vi.advanceTimersByTimeAsync(10_100 + takes * 1000);
  const since = begun[1]!;
  for (const seconds of answers)
    setTimeout(
      () => askBroker('fetchXtsPositions', { reqPayload: {}, broker: account }).catch(() => {}),
      seconds * 1000,
    );
  await vi.advanceTimersByTimeAsync(99_000);
  expect(begun.slice(2).map((at) => Math.round((at - since) / 1000))).toEqual(looks);
  unmount();
});
