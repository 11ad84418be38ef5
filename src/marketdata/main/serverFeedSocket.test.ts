import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import type { Push } from '../../shell';
import { connectServerFeedSocket, disconnectServerFeedSocket, sendServerFeedMessage } from '.';

let sandbox: Sandbox;
let pushes: [name: string, ...values: unknown[]][];
const push: Push = (name, ...values) => void pushes.push([name, ...(values as unknown[])]);
const named = (name: string) => pushes.filter(([pushed]) => pushed === name).map(([, value]) => value);
const arrives = (name: string, times = 1) => vi.waitFor(() => expect(named(name)).toHaveLength(times));

const connect = () => connectServerFeedSocket(sandbox.settings.marketData.serverFeedUrl, push);
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

beforeEach(async () => {
  pushes = [];
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  sandbox = await startSandbox();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
});

afterEach(async () => {
  disconnectServerFeedSocket(push);
  vi.useRealTimers();
  await sandbox.stop();
});

test('hands on what the server says, and says to it what the page says', async () => {
  expect(connect()).toBeUndefined();
  await arrives('onopen-serverws');
  sendServerFeedMessage(JSON.stringify({ user_id: 1, instrument: 'NIFTY' }));
  await arrives('onmessage-serverws', 2);
  const [ping, feeds] = named('onmessage-serverws');
  expect(ping).toBe('ping');
  expect(JSON.parse(String(feeds)).feeds['NIFTY 11AUG2026 CE 24500'].oi).toBeGreaterThan(0);

  connect();
  expect(named('onopen-serverws')).toHaveLength(2);
});

test('opens with the market and closes with it', async () => {
  sandbox.clock.jump('2026-08-10T09:14:59');
  sandbox.clock.stand();
  expect(connect()).toEqual({ scheduled: true });
  expect(connect()).toEqual({ scheduled: true });
  await seconds(60);
  sandbox.clock.jump('2026-08-10T09:15:00');
  await seconds(15);
  await arrives('onopen-serverws');

  sandbox.clock.jump('2026-08-10T15:39:59');
  await seconds(10);
  expect(named('disconnect-serverws')).toEqual([]);
  sandbox.clock.jump('2026-08-10T15:40:00');
  await seconds(10);
  expect(named('disconnect-serverws')).toEqual([{ disconnected: true }]);

  sandbox.clock.jump('2026-08-11T09:15:00');
  await seconds(15);
  await arrives('onopen-serverws', 2);
});

test('tries again five times soon, five times later, and then waits for the page', async () => {
  await sandbox.server.stop();
  connect();
  await arrives('onClose-serverws');
  for (const [attempt, delay] of [5, 5, 5, 5, 5, 120, 120, 120, 120, 120].entries()) {
    await seconds(delay - 2);
    expect(named('onClose-serverws')).toHaveLength(attempt + 1);
    await seconds(2);
    await arrives('onClose-serverws', attempt + 2);
  }
  await seconds(1000);
  expect(named('onClose-serverws')).toHaveLength(11);

  connect();
  await arrives('onClose-serverws', 12);
  await seconds(5);
  await arrives('onClose-serverws', 13);
});

test('a stop by hand ends the connection and every attempt to come back', async () => {
  connect();
  await arrives('onopen-serverws');
  disconnectServerFeedSocket(push);
  disconnectServerFeedSocket(push);
  expect(named('disconnect-serverws')).toEqual([
    { disconnected: true },
    { disconnected: false, error: 'No active connection' },
  ]);

  await sandbox.server.stop();
  connect();
  await arrives('onClose-serverws');
  disconnectServerFeedSocket(push);
  await seconds(300);
  expect(named('onClose-serverws')).toHaveLength(1);
});
