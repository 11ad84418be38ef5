import { expect, test } from 'vitest';
import { createQueryCache } from '../model/page';
import { quoteKey } from './keys';
import { writeQuote } from './quotes';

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
