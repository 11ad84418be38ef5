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

it('starts five orders at two a second, and rests after each', async () => {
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
  expect(starts).toEqual([0, 0, 1000, 1000, 2000]);
  expect((await settled).map(({ status }) => status)).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
    'fulfilled',
    'fulfilled',
  ]);
});

it('lets an order pass those that have been refused before', async () => {
  const lanes = orderQueueManager.getQueue(10, 1);
  const starts: string[] = [];
  const order = (name: string, isRepeat: boolean) =>
    lanes.add(async () => void starts.push(`${Date.now()} ${name}`), isRepeat);
  for (const name of ['exit', 'exit', 'exit']) void order(name, true);
  setTimeout(() => void order('own', false), 500);
  await vi.runAllTimersAsync();
  expect(starts).toEqual(['0 exit', '1000 own', '2000 exit', '3000 exit']);
});

it('takes no rest for an order that is not sent after all', async () => {
  const lanes = orderQueueManager.getQueue(11, 1);
  const starts: number[] = [];
  const order = (failure?: symbol) =>
    lanes.add(async () => {
      starts.push(Date.now());
      if (failure) throw failure;
    });
  void order(Symbol('called off')).catch(() => {});
  void order();
  await vi.runAllTimersAsync();
  expect(starts).toEqual([0, 0]);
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
