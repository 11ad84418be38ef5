import { expect, test } from 'vitest';
import { mtmCodeGroups, readLevel } from './mtmLimits';

test.each([
  ['-5,000', -5000],
  ['1,00,000', 100_000],
  [' -4500.00 ', -4500],
  ['.5', 0.5],
  ['-', undefined],
  ['5000 6000', undefined],
  ['5000x', undefined],
  ['1e5', undefined],
])('reads "%s" as %s', (text, level) => {
  expect(readLevel(text)).toBe(level);
});

test('the menus store a fraction and a letter', () => {
  const codes = mtmCodeGroups.flatMap(({ options }) => options);
  const codeOf = (wanted: string) => codes.find(({ label }) => label === wanted)?.code;
  expect(['E 3/4', 'A 2/3', 'L-E 1/2', 'S-E 1'].map(codeOf)).toEqual(['0.75', '0.67 A', '0.5 L', '1 S']);
});
