import { afterAll, expect, test } from 'vitest';
import { followClock } from '../../model';
import { isMarketClosed } from './isMarketClosed';

afterAll(() => followClock());

test('rules wait until the first prices of the day are there', () => {
  const isClosedAt = (time: string) => {
    followClock({ time: new Date(`2026-08-10T${time}`).getTime(), at: 0, rate: 0 });
    return isMarketClosed();
  };
  expect(['09:14:59', '09:15:02', '09:15:03', '15:29:59', '15:30:00'].map(isClosedAt)).toEqual([
    true,
    true,
    false,
    false,
    true,
  ]);
});
