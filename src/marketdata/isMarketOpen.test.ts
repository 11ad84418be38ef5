import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { followClock } from '../model';
import { isMarketOpen, notePriceMove } from './isMarketOpen';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  followClock();
});

/** 8 August 2026 is a Saturday. */
test.each([
  ['2026-08-10T09:14:59', false, false],
  ['2026-08-10T09:15:00', true, true],
  ['2026-08-10T15:30:00', false, true],
  ['2026-08-08T10:00:00', false, true],
])('at %s the market is open: %s, and while its prices move: %s', (time, isOpen, isOpenWhileMoving) => {
  followClock({ time: new Date(time).getTime(), at: 0, rate: 0 });
  vi.advanceTimersByTime(60_000);
  // What a new line sends at once is no market.
  for (let burst = 0; burst < 50; burst++) notePriceMove();
  expect(isMarketOpen()).toBe(isOpen);
  for (let second = 0; second < 21; second++) {
    vi.advanceTimersByTime(1000);
    notePriceMove();
  }
  expect(isMarketOpen()).toBe(isOpenWhileMoving);
});
