import { afterAll, expect, test } from 'vitest';
import { followClock } from '../../model';
import { mayRulesAct } from './mayRulesAct';

afterAll(() => followClock());

test('rules wait until the first prices of the day are there', () => {
  const mayActAt = (time: string) => {
    followClock({ time: new Date(`2026-08-10T${time}`).getTime(), at: 0, rate: 0 });
    return mayRulesAct();
  };
  expect(['09:14:59', '09:15:02', '09:15:03', '15:29:59', '15:30:00'].map(mayActAt)).toEqual([
    false,
    false,
    true,
    true,
    false,
  ]);
});
