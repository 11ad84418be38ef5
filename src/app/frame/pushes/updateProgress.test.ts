import { expect, it } from 'vitest';
import { viewProgress } from './updateProgress';

const MB = 1024 * 1024;

it.each([
  { total: 150 * MB, transferred: 0, bytesPerSecond: 0, shown: [0, 150, 0, '0s'] },
  { total: 90 * MB, transferred: 0, bytesPerSecond: MB, shown: [0, 90, 1, '1m 30s'] },
  { total: 599 * MB, transferred: 0, bytesPerSecond: 10 * MB, shown: [0, 599, 10, '59s'] },
  { total: 3 * MB, transferred: MB / 3, bytesPerSecond: 1.5 * MB, shown: [0.33, 3, 1.5, '1s'] },
])('shows $transferred of $total bytes at $bytesPerSecond a second', ({ shown, ...progress }) => {
  const view = viewProgress({ percent: 12.345, ...progress });
  expect(view.percent).toBe(12.35);
  expect([view.downloadSize, view.downloadTotal, view.downloadSpeed, view.timeRemaining]).toEqual(shown);
});
