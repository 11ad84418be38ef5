import { expect, it } from 'vitest';
import {
  describeMeasure,
  moveChartMeasure,
  type Pointed,
  releaseChartMeasure,
  startChartMeasure,
} from './measure';

const start = { x: 100, y: 100, time: 6000, price: 200 };
const drag = (...path: Pointed[]) =>
  releaseChartMeasure(path.reduce(moveChartMeasure, startChartMeasure(undefined, start)));

it('pins a drag but no click, and is cleared by the next press', () => {
  expect(drag({ ...start, x: 103, y: 97 })).toBeUndefined();
  const pinned = drag({ x: 105, y: 100, time: 6060, price: 190 }, { x: 110, y: 100 });
  expect(pinned).toMatchObject({ isPinned: true, current: { x: 110, time: 6000, price: 190 } });
  expect(moveChartMeasure(pinned, start)).toBe(pinned);
  expect(startChartMeasure(pinned, start)).toBeUndefined();
  expect(startChartMeasure(undefined, { x: 1, y: 1, price: 200 })).toBeUndefined();
});

it.each([
  [11_400, 210, '+10.00 (+5.00%)', '90 bars (1.5h)'],
  [5700, 199, '-1.00 (-0.50%)', '5 bars (5m)'],
  [6000, 200, '+0.00 (+0.00%)', '1 bar (0m)'],
])('describes the way to %i at %i', (time, price, ...label) => {
  expect(describeMeasure(drag({ x: 0, y: 0, time, price })!, 60)).toEqual(label);
});
