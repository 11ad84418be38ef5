import { expect, test } from 'vitest';
import { parseRangeCheckOffset, strikeFromOffsetLabel } from './strikeLabels';

test.each([
  ['ATM', 24_500, 24_500],
  ['OTM+2', 24_600, 24_400],
  ['ITM-1', 24_450, 24_550],
  ['OTM 2', 24_500, 24_500],
])('an entry rule reads %s as the call of %i and the put of %i', (label, call, put) => {
  expect(strikeFromOffsetLabel(label, 24_500, 50, 'CE')).toBe(call);
  expect(strikeFromOffsetLabel(label, 24_500, 50, 'PE')).toBe(put);
});

test.each([
  ['otm 3', 3],
  ['ITM+2', -2],
  ['ITM -2', -2],
  ['ITM - 2', -2],
  [' ATM ', 0],
  ['', 0],
  ['7', 0],
])('a range check reads "%s" as %i', (text, steps) => {
  expect(parseRangeCheckOffset(text)).toBe(steps);
});
