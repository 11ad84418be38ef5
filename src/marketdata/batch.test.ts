import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createBatch } from './batch';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the prices of one move go together, however slowly they come, and none waits long', () => {
  const moves: unknown[] = [];
  const { set, start, stop } = createBatch<number, number>((prices) => void moves.push(prices));
  start();
  set(1, 100);
  vi.advanceTimersByTime(15);
  set(2, 50);
  set(1, 101);
  vi.advanceTimersByTime(15);
  expect(moves).toEqual([]);
  vi.advanceTimersByTime(6);
  expect(moves.splice(0)).toEqual([
    [
      [1, 101],
      [2, 50],
    ],
  ]);

  for (let price = 1; price <= 20; price++) {
    set(1, price);
    vi.advanceTimersByTime(10);
  }
  expect(moves).toEqual([[[1, 10]], [[1, 20]]]);
  set(1, 21);
  stop();
  vi.advanceTimersByTime(200);
  expect(moves).toHaveLength(2);
});
