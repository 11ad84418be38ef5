import { expect, test } from 'vitest';
import { reachedLimit } from './reachedLimit';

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
