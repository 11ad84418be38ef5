import { afterEach, expect, test } from 'vitest';
import { followClock } from '../model';
import { createQueryCache } from '../model/page';
import { quoteKey } from './keys';
import { readQuoteOfToday, writeQuote } from './quotes';

afterEach(() => followClock());

test('only a real price reaches the quote cache, and only a new one counts', () => {
  const cache = createQueryCache();
  const write = (price: number) => [writeQuote(cache, 7, price), cache.getQueryData(quoteKey(7))];
  expect([0, -1, Number.NaN, Number.POSITIVE_INFINITY].map(write)).toEqual(Array(4).fill([false, undefined]));
  expect([12.5, 12.5, 0, 13].map(write)).toEqual([
    [true, 12.5],
    [false, 12.5],
    [false, 12.5],
    [true, 13],
  ]);
  cache.clear();
  expect(write(13)).toEqual([true, 13]);
});

test('a price at which an option has closed is one of today once it comes again after the first trades', () => {
  const cache = createQueryCache();
  const writeAt = (time: string) => {
    followClock({ time: new Date(`2026-08-11T${time}`).getTime(), at: 0, rate: 0 });
    return [writeQuote(cache, 7, 0.05), readQuoteOfToday(cache, 7)];
  };
  expect(['09:10:00', '09:15:01', '09:15:20', '09:15:21'].map(writeAt)).toEqual([
    [true, undefined],
    [false, undefined],
    [true, 0.05],
    [false, 0.05],
  ]);
});
