import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import { userSettingsKey } from '../user/keys';
import { findNearestMultiple } from './quantities';

it.each([
  { quantity: 0, lot: 65, down: 65, up: 65 },
  { quantity: 64, lot: 65, down: 65, up: 65 },
  { quantity: 130, lot: 65, down: 130, up: 130 },
  { quantity: 131, lot: 65, down: 130, up: 195 },
  { quantity: -200, lot: 65, down: 195, up: 260 },
  { quantity: Number.NaN, lot: 65, down: 65, up: 65 },
  { quantity: 130, lot: 0, down: 0, up: 0 },
])('$quantity in lots of $lot is $down, rounded up $up', ({ quantity, lot, down, up }) => {
  const cache = new QueryClient();
  expect(findNearestMultiple(cache, quantity, lot)).toBe(down);
  cache.setQueryData(userSettingsKey, { quantity_mode: '1' });
  expect(findNearestMultiple(cache, quantity, lot)).toBe(up);
});
