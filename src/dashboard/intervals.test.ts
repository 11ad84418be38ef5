import { expect, it } from 'vitest';
import { parseIntervalSeconds, parseTimeframeSeconds } from './intervals';

it.each([
  ['45 seconds', 45, 45],
  ['3 minutes', 180, 180],
  ['1 hour', 3600, 3600],
  ['', 1, 60],
  ['2 days', 1, 60],
  ['0 minutes', 0, 60],
])('reads "%s" as an interval of %i and a timeframe of %i seconds', (text, interval, timeframe) => {
  expect([parseIntervalSeconds(text), parseTimeframeSeconds(text)]).toEqual([interval, timeframe]);
});
