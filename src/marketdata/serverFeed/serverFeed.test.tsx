// @vitest-environment jsdom
import { setImmediate } from 'node:timers/promises';
import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import { applyDeploymentSettings } from '../../model';
import { createQueryCache } from '../../model/page';
import { equilibriumPriceKey, openInterestKey } from '../keys';
import { openDesktop } from '../testing/desktop';
import { TestWorker } from '../testing/workers';
import { writeRecords } from './connection';
import { useWebSocketContext, WebSocketProvider } from './WebSocketProvider';
import { createServerWorker } from './worker';

await vi.hoisted(() => import('../testing/nodeSockets'));

let sandbox: Sandbox;
let cache: QueryClient;
let leaveDesktop: () => void;
const symbol = 'NIFTY 11AUG2026 CE 24500';
const interest = () => cache.getQueryData(openInterestKey(symbol));

const openPage = () => {
  const { result, unmount } = renderHook(useWebSocketContext, {
    wrapper: ({ children }) => (
      <QueryClientProvider client={cache}>
        <WebSocketProvider>{children}</WebSocketProvider>
      </QueryClientProvider>
    ),
  });
  return { feed: result, unmount };
};

beforeEach(async () => {
  vi.stubGlobal('Worker', TestWorker);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  leaveDesktop = openDesktop();
  cache = createQueryCache();
});
afterEach(async () => {
  await globalThis.ipcBridge?.invoke('dcwsServer');
  leaveDesktop();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

test('brings open interest and equilibrium prices, and goes on for a page that is loaded anew', async () => {
  const first = openPage();
  await vi.waitFor(() => expect(first.feed.current.isConnected).toBe(true));
  first.feed.current.sendMessage({ user_id: 1, instrument: 'NIFTY' });
  await vi.waitFor(() => expect(interest()?.oi).toBeGreaterThan(0));
  expect(cache.getQueryData(equilibriumPriceKey('NIFTY'))?.iep).toBe(24_500);
  first.unmount();

  const second = openPage();
  await vi.waitFor(() => expect(second.feed.current.isConnected).toBe(true));
  const before = interest()!.oi!;
  sandbox.market.step();
  await vi.waitFor(() => expect(interest()!.oi).toBeGreaterThan(before));

  act(() => second.feed.current.disconnect());
  expect(second.feed.current.isConnected).toBe(false);
  second.unmount();
});

test('comes back after an outage in which the main process has given up', async () => {
  const { feed, unmount } = openPage();
  await vi.waitFor(() => expect(feed.current.isConnected).toBe(true));
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  let isOver = false;
  void sandbox.server.restart(900_000).then(() => {
    isOver = true;
  });
  for (let second = 0; second < 20_000 && !(isOver && feed.current.isConnected); second++) {
    await vi.advanceTimersByTimeAsync(1000);
    await setImmediate();
  }
  vi.useRealTimers();
  await vi.waitFor(() => expect(feed.current.isConnected).toBe(true));
  unmount();
});

test('the worker hands on the newest record of each key and drops what it cannot read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const batches: unknown[] = [];
  const receive = createServerWorker((message) => void batches.push(message.updates));
  receive({ type: 'init' });
  const texts = [
    'ping',
    '',
    '{"feeds',
    '{"feeds":{"A":{"oi":1},"B":{"oi":2}}}',
    '{"feeds":{"A":{"oi":3},"C":null}}',
  ];
  for (const data of texts) receive({ type: 'json', data });
  await vi.waitFor(() => expect(batches).toEqual([Object.entries({ A: { oi: 3 }, B: { oi: 2 } })]));
  receive({ type: 'disconnect' });
});

test('a record whose figure has not changed stays, and a missing equilibrium price is left out', () => {
  writeRecords(cache, new Map([[symbol, { oi: 100 }]]));
  const known = interest();
  writeRecords(cache, new Map([[symbol, { oi: 100, change: 1 }]]));
  expect(interest()).toBe(known);
  writeRecords(cache, new Map([[symbol, { oi: 101 }]]));
  expect(interest()).toEqual({ oi: 101 });
  writeRecords(cache, new Map([['NIFTY', { iep: 0 }]]));
  expect(cache.getQueryData(equilibriumPriceKey('NIFTY'))).toBeUndefined();
});

test('outside of its provider it says so', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(() => renderHook(useWebSocketContext)).toThrow(
    'useWebSocketContext must be used within a WebSocketProvider',
  );
});
