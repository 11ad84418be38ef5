import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { OrderLanes, orderQueueManager } from './orderLanes';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

it.each([
  [0.5, 1, 1000],
  [1, 1, 1000],
  [2.5, 2, 800],
  [10, 10, 1000],
  [25, 20, 800],
  [40, 20, 500],
  [Number.NaN, 1, 1000],
])('%d orders a second: %d lanes that rest %d ms', (rate, lanes, rest) => {
  expect(new OrderLanes(rate, 20)).toMatchObject({ activeLanes: lanes, laneDelay: rest });
});

it('starts five orders at two a second, and rests after those that went through', async () => {
  const lanes = orderQueueManager.getQueue(7, 2);
  const starts: number[] = [];
  const order = async (isRefused: boolean) => {
    starts.push(Date.now());
    if (isRefused) throw new Error('refused');
    return Date.now();
  };
  const outcomes = [false, true, false, false, false].map((isRefused) => lanes.add(() => order(isRefused)));
  const settled = Promise.allSettled(outcomes.map(async (outcome) => [await outcome, Date.now()]));
  await vi.runAllTimersAsync();
  expect(starts).toEqual([0, 0, 0, 1000, 2000]);
  expect((await settled).map(({ status }) => status)).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
    'fulfilled',
    'fulfilled',
  ]);
});

it('follows a changed rate', () => {
  expect(orderQueueManager.getQueue(8, 10)).toMatchObject({ activeLanes: 10 });
  expect(orderQueueManager.getQueue(8, 2)).toMatchObject({ activeLanes: 2, laneDelay: 1000 });
});

it('keeps to the rate while an answer stays away, and lets the others pass', async () => {
  const lanes = orderQueueManager.getQueue(9, 2);
  const starts: number[] = [];
  const order = async (answersAfter: number) => {
    starts.push(Date.now());
    await new Promise((resolve) => setTimeout(resolve, answersAfter));
  };
  for (const answersAfter of [20_000, 0, 20_000, 0, 20_000, 0, 0, 0])
    void lanes.add(() => order(answersAfter));
  await vi.runAllTimersAsync();
  const inOneSecond = starts.map(
    (start) => starts.filter((other) => other >= start && other < start + 1000).length,
  );
  expect(Math.max(...inOneSecond)).toBe(2);
  expect(starts.at(-1)).toBeLessThan(10_000);
});
