import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { FakePlatform, type FakeWindow } from '../shell/platform/testing/fakePlatform';
import { createExpiryCheck, scheduleDailySessionExpiry } from './sessionExpiry';

let platform: FakePlatform;
let window: FakeWindow;
/** How far the computer's clock is ahead of the reference clock, in minutes. */
let ahead: number;

beforeEach(() => {
  vi.useFakeTimers();
  ahead = 0;
  vi.stubGlobal('fetch', async () => {
    const date = new Date(Date.now() - ahead * 60_000).toUTCString();
    return new Response(null, { headers: { date } });
  });
  applyDeploymentSettings({ shell: { referenceClockUrl: 'http://clock.test' } } as DeploymentSettings);
  platform = new FakePlatform();
  window = platform.openWindow({ page: 'index' });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const startAt = (time: string) => {
  vi.setSystemTime(time);
  scheduleDailySessionExpiry(platform, window);
};
const runUntil = (time: string) => vi.advanceTimersByTimeAsync(Date.parse(time) - Date.now());
/** Moves the clock on without running the timers in between, as when the computer sleeps. */
const sleepUntil = async (time: string) => {
  vi.setSystemTime(time);
  await vi.advanceTimersByTimeAsync(1000);
};
const refreshes = () => window.pushes.filter(({ channel }) => channel === 'refresh-app').length;

// 12 August 2026 is a Wednesday. The sessions end at 03:00 UTC, and the market opens at 03:45.

it('comes once a day, whenever it is looked for', () => {
  const isExpiry = createExpiryCheck();
  const at = (day: number, hour: number, minute: number, second: number) =>
    isExpiry(Date.UTC(2026, 7, day, hour, minute, second));
  expect(at(10, 2, 59, 59)).toBe(false);
  expect(at(10, 3, 0, 4)).toBe(true);
  expect(at(10, 3, 0, 4)).toBe(false);
  expect(at(11, 3, 0, 5)).toBe(true);
  expect(at(11, 2, 59, 59)).toBe(false);
  expect(at(11, 3, 0, 0)).toBe(false);
  expect(at(12, 3, 0, 0)).toBe(true);
});

it('follows the reference clock and reloads the page once the box is closed', async () => {
  ahead = 10;
  startAt('2026-08-10T03:09:50Z');
  await vi.advanceTimersByTimeAsync(9000);
  expect(platform.boxes).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(platform.boxes.map(({ box }) => box.title)).toEqual(['Token Expired']);
  expect(window.pushes).toEqual([]);
  platform.boxes[0]?.close();
  await vi.advanceTimersByTimeAsync(0);
  expect(window.pushes).toEqual([{ channel: 'refresh-app', values: [] }]);
});

it('reloads at once where the computer has slept into market hours, and then asks for no login', async () => {
  startAt('2026-08-11T15:00:00Z');
  await runUntil('2026-08-11T16:00:00Z');
  await sleepUntil('2026-08-12T05:00:00Z');
  window.finishLoad();
  await runUntil('2026-08-12T12:00:00Z');
  expect([window.calls, platform.boxes]).toEqual([['reload'], []]);
});

it('waits for nobody when the market is about to open', async () => {
  startAt('2026-08-11T15:00:00Z');
  await runUntil('2026-08-11T16:00:00Z');
  await sleepUntil('2026-08-12T03:20:00Z');
  expect([platform.boxes.length, window.calls]).toEqual([1, []]);
  await runUntil('2026-08-12T03:39:59Z');
  expect(window.calls).toEqual([]);
  await runUntil('2026-08-12T03:40:01Z');
  expect(window.calls).toEqual(['reload']);
  // The reload closes the message box.
  platform.boxes[0]!.close();
  await runUntil('2026-08-12T04:00:00Z');
  expect(refreshes()).toBe(0);
});

it.each([
  ['03:00:02', 0, 1],
  ['03:00:10', 0, 0],
  ['03:05:00', 10, 1],
])(
  'started at %s by a clock that is %i minutes ahead, it tells it %i times',
  async (time, minutes, times) => {
    ahead = minutes;
    startAt(`2026-08-12T${time}Z`);
    await runUntil('2026-08-12T03:20:00Z');
    expect(platform.boxes).toHaveLength(times);
  },
);
