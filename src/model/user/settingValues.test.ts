import { expect, it } from 'vitest';
import { isOn, isValidValue } from './settingValues';

it.each([
  { value: 1, on: true, set: true },
  { value: '1', on: true, set: true },
  { value: true, on: true, set: true },
  { value: 0, on: false, set: false },
  { value: '0', on: false, set: true },
  { value: '', on: false, set: false },
  { value: null, on: false, set: false },
  { value: undefined, on: false, set: false },
  { value: 'true', on: false, set: true },
])('$value is on: $on, set: $set', ({ value, on, set }) => {
  expect(isOn(value)).toBe(on);
  expect(isValidValue(value)).toBe(set);
});
