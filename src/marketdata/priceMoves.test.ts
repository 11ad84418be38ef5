import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { followClock } from '../model';
import { isMarketOpen, notePriceMove } from './priceMoves';

// The page's clock never goes back.
beforeAll(() => void vi.useFakeTimers());
afterAll(() => {
  vi.useRealTimers();
  followClock();
});

const setClock = (time: string) => followClock({ time: new Date(time).getTime(), at: 0, rate: 0 });
const move = (seconds: number) => {
  for (let second = 0; second < seconds; second++) {
    vi.advanceTimersByTime(1000);
    notePriceMove();
  }
};

/** 8 August 2026 is a Saturday. */
test.each([
  ['2026-08-10T09:14:59', false, false],
  ['2026-08-10T09:15:00', true, true],
  ['2026-08-10T15:30:00', false, true],
  ['2026-08-08T10:00:00', false, true],
])('at %s the market is open: %s, and while its prices move: %s', (time, isOpen, isOpenWhileMoving) => {
  setClock(time);
  vi.advanceTimersByTime(60_000);
  // The last prices that a new line sends at once do not make a session.
  for (let burst = 0; burst < 50; burst++) notePriceMove();
  expect(isMarketOpen()).toBe(isOpen);
  move(21);
  expect(isMarketOpen()).toBe(isOpenWhileMoving);
});

test('prices that go on after the close keep no market open', () => {
  setClock('2026-08-10T15:29:30');
  move(30);
  setClock('2026-08-10T15:30:00');
  expect(isMarketOpen()).toBe(false);
  move(60);
  expect(isMarketOpen()).toBe(false);
});
