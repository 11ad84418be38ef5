import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { followClock } from '../../model';
import { beforeFedPrices, isBehind } from './priceLine';
import { watchForSleep } from './sleep';

afterEach(() => {
  followClock();
  vi.useRealTimers();
});

test('a clock that was set right before the opening passes for no sleep when the feed fails later', () => {
  vi.useFakeTimers();
  followClock({ time: new Date('2026-08-10T09:10:00').getTime(), at: Date.now(), rate: 1 });
  onTestFinished(watchForSleep());
  void beforeFedPrices();
  vi.setSystemTime(Date.now() + 60_000);
  for (let second = 0; second < 600; second++) {
    vi.advanceTimersByTime(1000);
    void beforeFedPrices();
  }
  vi.advanceTimersByTime(12_000);
  expect(isBehind()).toBe(false);
});
