import { afterEach, expect, test, vi } from 'vitest';
import { followClock } from '../model';
import { createQueryCache } from '../model/page';
import { quoteKey } from './keys';
import { notePriceMove } from './priceMoves';
import { readPresentQuote, readQuoteOfToday, writeQuote } from './quotes';

afterEach(() => {
  followClock();
  vi.useRealTimers();
});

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

test('the first price that a page hears of in the first seconds may be that of the day before, until it moves', () => {
  const cache = createQueryCache();
  const priceAt = (time: string, price: number) => {
    followClock({ time: new Date(`2026-08-13T${time}`).getTime(), at: Date.now(), rate: 1 });
    writeQuote(cache, 7, price);
    return [readQuoteOfToday(cache, 7), readPresentQuote(cache, 7)];
  };
  expect(priceAt('09:14:50', 40)).toEqual([undefined, 40]);
  cache.clear();
  expect(priceAt('09:15:02', 40)).toEqual([undefined, undefined]);
  expect(priceAt('09:15:03', 12)).toEqual([12, 12]);
  cache.clear();
  expect(priceAt('09:15:20', 12)).toEqual([12, 12]);
});

test('a price at which an option has closed is one of today once the first trades are over', () => {
  vi.useFakeTimers();
  const cache = createQueryCache();
  const pass = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000);
    notePriceMove();
    return readQuoteOfToday(cache, 7);
  };
  followClock({ time: new Date('2026-08-11T09:14:30').getTime(), at: Date.now(), rate: 1 });
  writeQuote(cache, 7, 0.05);
  expect([29, 1, 14, 1].map(pass)).toEqual([undefined, undefined, undefined, 0.05]);
  // The page has stayed open, and the machine has slept until noon.
  followClock({ time: new Date('2026-08-12T12:00').getTime(), at: Date.now(), rate: 1 });
  expect([0, 14, 1].map(pass)).toEqual([undefined, undefined, 0.05]);
});
