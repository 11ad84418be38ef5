import { expect, test } from 'vitest';
import { createPatience } from './patience';

test('waits twice as long after each failure, up to a minute, and begins anew after a success', async () => {
  const patiently = createPatience();
  const limits: number[] = [];
  const attempt = (isAnswered: boolean) =>
    patiently(async (limit) => {
      limits.push(limit / 1000);
      if (!isAnswered) throw new Error('No answer in time.');
    }).catch(() => {});
  for (const isAnswered of [false, false, false, false, true, true]) await attempt(isAnswered);
  expect(limits).toEqual([10, 20, 40, 60, 60, 10]);
});
