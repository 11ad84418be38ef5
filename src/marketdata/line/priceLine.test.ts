import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { followClock } from '../../model';
import { beforeFedPrices, isBehind, registerCatchUp } from './priceLine';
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

test('prices that come now and then after the close have the books read once, and again after a sleep', async () => {
  vi.useFakeTimers();
  followClock({ time: new Date('2026-08-10T15:29:50').getTime(), at: Date.now(), rate: 1 });
  onTestFinished(watchForSleep());
  const readBooks = vi.fn(async () => {});
  onTestFinished(registerCatchUp('books', readBooks));
  void beforeFedPrices();
  for (let price = 0; price < 20; price++) {
    await vi.advanceTimersByTimeAsync(15_000);
    void beforeFedPrices();
  }
  expect(readBooks).toHaveBeenCalledTimes(1);
  // A special session may have begun meanwhile.
  vi.setSystemTime(Date.now() + 3_600_000);
  void beforeFedPrices();
  expect(readBooks).toHaveBeenCalledTimes(2);
});
