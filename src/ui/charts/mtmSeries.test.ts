import { expect, it } from 'vitest';
import { MtmSeries, mergeMtmPoints } from './mtmSeries';

const at = (second: number, mtm: number) => ({ timestamp: second * 1000, mtm });

it('gives a bucket its last point, and an extreme its earliest bucket', () => {
  const points = [at(310, 900), at(599, 100.004), at(900, 300), at(600, 300), at(1200, -50), at(1500, -50)];
  const series = new MtmSeries(points, 300);
  expect(series.buckets.map(({ time, value }) => `${time} ${value}`)).toEqual([
    '300 100',
    '600 300',
    '900 300',
    '1200 -50',
    '1500 -50',
  ]);
  expect(series.extremes).toEqual({ high: 300, highTime: 600, low: -50, lowTime: 1200 });
  expect(new MtmSeries([], 300).extremes).toEqual({});
});

it('takes a high back when its bucket falls again', () => {
  const series = new MtmSeries([at(60, 100), at(120, 500)], 60);
  expect(series.high).toEqual({ time: 120, value: 500 });
  series.add(at(130, 20));
  expect(series.extremes).toEqual({ high: 100, highTime: 60, low: 20, lowTime: 120 });
});

it('keeps the first point of a timestamp', () => {
  expect(mergeMtmPoints([at(1, 10)], [at(1, 99), at(2, 20)], [at(2, 99)])).toEqual([at(1, 10), at(2, 20)]);
});
