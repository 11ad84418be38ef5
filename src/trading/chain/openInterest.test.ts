import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openInterestKey } from '../../marketdata';
import { oiTopRanksKey } from '../keys';
import { computeTopOIRanks, extractOIValue, formatOI, initOIHeatmapQuerySync } from './openInterest';

it.each([
  [12_345_678, '1.23Cr'],
  ['150000', '1.5L'],
  [99_999, '100K'],
  [1_000, '1K'],
  [999.5, '999.5'],
  [-2_500, '-2.5K'],
  [0, '0'],
  ['', '-'],
  [undefined, '-'],
  ['none', '-'],
])('writes an open interest of %j as %s', (value, text) => expect(formatOI(value)).toBe(text));

it.each([
  [null, 0],
  [Number.NaN, 0],
  [{}, 0],
  [{ oi: 5, openInterest: 7 }, 5],
  [{ openInterest: '15.5' }, 15.5],
  ['15.5K', 0],
  ['12', 12],
])('reads %j as %d', (entry, value) => expect(extractOIValue(entry)).toBe(value));

const CALLS = 'NIFTY 29DEC2026 CE';

const cacheOf = (values: number[], group = CALLS): QueryClient => {
  const cache = new QueryClient();
  values.forEach((oi, place) => {
    cache.setQueryData(openInterestKey(`${group} ${place}`), { oi });
  });
  return cache;
};

it.each([
  [[700, 900, 800, 900], { 1: 1, 3: 1, 2: 3 }],
  [[900, 800, 800, 800, 700], { 0: 1, 1: 2, 2: 2, 3: 2 }],
  [[900, 800, 700, 700, 600], { 0: 1, 1: 2, 2: 3, 3: 3 }],
  [[0, 5, Number.NaN], { 1: 1 }],
])('ranks %j as %j', (values, ranks) => {
  const expected = Object.entries(ranks).map(([place, rank]) => [`${CALLS} ${place}`, rank]);
  expect(computeTopOIRanks(cacheOf(values), 'NIFTY', '29DEC2026', 'CE')).toEqual(
    Object.fromEntries(expected),
  );
});

let frames: FrameRequestCallback[];
beforeEach(() => {
  frames = [];
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => frames.push(frame));
});
afterEach(() => vi.unstubAllGlobals());

it('ranks what has changed once a frame, each contract and side apart', () => {
  const cache = cacheOf([10, 20]);
  initOIHeatmapQuerySync(cache);
  initOIHeatmapQuerySync(cache);
  const puts = 'NIFTY 29DEC2026 PE 5';
  cache.setQueryData(openInterestKey(`${CALLS} 0`), { oi: 30 });
  cache.setQueryData(openInterestKey(puts), { oi: 1 });
  expect(frames).toHaveLength(1);
  frames.pop()?.(0);
  expect(cache.getQueryData(oiTopRanksKey('NIFTY', '29DEC2026', 'CE'))).toEqual({
    [`${CALLS} 0`]: 1,
    [`${CALLS} 1`]: 2,
  });
  expect(cache.getQueryData(oiTopRanksKey('NIFTY', '29DEC2026', 'PE'))).toEqual({ [puts]: 1 });

  cache.setQueryData(openInterestKey(`${CALLS} 1`), { oi: 40 });
  frames.pop()?.(0);
  expect(cache.getQueryData(oiTopRanksKey('NIFTY', '29DEC2026', 'CE'))?.[`${CALLS} 1`]).toBe(1);
});
