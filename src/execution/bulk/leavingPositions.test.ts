import { QueryClient } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import { isLeaving, noteExit } from './leavingPositions';

test('a position stays on its way out until all of its exits show', () => {
  const cache = new QueryClient();
  const positionOf = (netQuantity: number) => ({ instrumentId: 7, netQuantity });
  const exit = (quantity: number) => noteExit(cache, 1, positionOf(-195), quantity, new Promise(() => {}));
  exit(65);
  expect([-195, -130].map((net) => isLeaving(cache, 1, positionOf(net)))).toEqual([true, false]);
  exit(65);
  expect([-195, -130, -65].map((net) => isLeaving(cache, 1, positionOf(net)))).toEqual([true, true, false]);
  expect(isLeaving(cache, 2, positionOf(-195))).toBe(false);
});
