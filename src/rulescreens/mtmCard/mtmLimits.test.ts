import { expect, test } from 'vitest';
import { mtmCodeGroups, reachedLimit, readLevel } from './mtmLimits';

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

test.each([
  [-4999, undefined],
  [-5000, 'SL 1'],
  [-9000, 'SL 1'],
  [7999.5, undefined],
  [8000, 'Target 0.5 L'],
  [0, undefined],
])('an MTM of %d reaches %s', (mtm, reached) => {
  const limit = reachedLimit(mtm, { value: '-5000' }, { value: '8000.00', qty: '0.5 L' });
  expect(limit && `${limit.kind} ${limit.code}`).toBe(reached);
});

test('an unknown MTM reaches nothing, a stop loss goes before a target, and only a whole exit is one', () => {
  expect(reachedLimit(0, { value: 0.5 }, { value: null })).toBeUndefined();
  expect(reachedLimit(100, { value: 100 }, { value: 100 })?.kind).toBe('SL');
  const isFull = (qty: string) => reachedLimit(1, { value: 2, qty }, undefined)?.isFullExit;
  expect(['1', '1 E', '0.5', '1 A', '1 S'].map(isFull)).toEqual([true, true, false, false, false]);
});

test('the menus store a fraction and a letter', () => {
  const codes = mtmCodeGroups.flatMap(({ options }) => options);
  const codeOf = (wanted: string) => codes.find(({ label }) => label === wanted)?.code;
  expect(['E 3/4', 'A 2/3', 'L-E 1/2', 'S-E 1'].map(codeOf)).toEqual(['0.75', '0.67 A', '0.5 L', '1 S']);
});
