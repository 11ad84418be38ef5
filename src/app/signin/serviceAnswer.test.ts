import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { answerOf } from './serviceAnswer';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('gives up after half a minute without an answer', async () => {
  const answer = expect(answerOf(new Promise(() => {}))).rejects.toThrow('No answer came in time.');
  await vi.advanceTimersByTimeAsync(30_000);
  await answer;
});

it.each([{ message: 'done' }, undefined, ''])('takes %o for an answer', async (answer) => {
  expect(await answerOf(Promise.resolve(answer))).toBe(answer);
  expect(vi.getTimerCount()).toBe(0);
});
