import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ApiError } from '../../../gateway';
import { retryOrderCall } from './retryOrderCall';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** As the main process hands a failure to the page. */
const failed = (error: Partial<ApiError>) =>
  new Error(
    `Error invoking remote method 'fetchXtsOrder': ${JSON.stringify({ message: 'failed', isError: true, ...error })}\n`,
  );

const tooMany = { description: 'You have reached max limit of orders' };

describe('tries of one order', () => {
  it.each<[name: string, failure: Error, tries: number, waited: number, isUnclear: boolean]>([
    ['a refusal', failed({ statusCode: 400 }), 3, 0, false],
    ['too many orders a second', failed({ statusCode: 429, errorData: tooMany }), 3, 2000, false],
    [
      'the same, deeper and as a fault of the server',
      failed({ statusCode: 500, errorData: { data: tooMany } }),
      3,
      2000,
      false,
    ],
    [
      'a refusal of Zerodha',
      failed({ statusCode: 400, url: 'https://api.kite.example/orders' }),
      1,
      0,
      false,
    ],
    ['a request that never left', failed({ notSent: true }), 3, 0, false],
    ['a check of the page', new Error('PaperTrade requires a limit price.'), 3, 0, false],
    ['a connection that was cut', failed({}), 1, 0, true],
    ['a fault of the server', failed({ statusCode: 502 }), 1, 0, true],
  ])('%s', async (_name, failure, tries, waited, isUnclear) => {
    const task = vi.fn().mockRejectedValue(failure);
    const start = Date.now();
    const outcome = expect(retryOrderCall(task)).rejects.toMatchObject({ isSnackbar: true, isUnclear });
    await vi.runAllTimersAsync();
    await outcome;
    expect(task).toHaveBeenCalledTimes(tries);
    expect(Date.now() - start).toBe(waited);
  });

  it.each([
    ['in words', { statusCode: 400, url: 'https://api.kite.example/orders', errorData: tooMany }],
    ['by its status', { statusCode: 429 }],
  ])('go on for an exit by hand that comes too soon, told %s, for a minute at most', async (_, refusal) => {
    const task = vi.fn().mockRejectedValue(failed(refusal));
    const givenUp = expect(retryOrderCall(task, { isExitByHand: true })).rejects.toMatchObject(refusal);
    await vi.advanceTimersByTimeAsync(59_000);
    expect(task).toHaveBeenCalledTimes(60);
    await vi.runAllTimersAsync();
    await givenUp;

    task.mockRejectedValueOnce(failed(refusal)).mockResolvedValue('id');
    const taken = retryOrderCall(task, { isExitByHand: true });
    await vi.runAllTimersAsync();
    expect(await taken).toBe('id');
  });

  it('end with the first success', async () => {
    const task = vi
      .fn()
      .mockRejectedValueOnce(failed({ notSent: true }))
      .mockResolvedValue('id');
    const outcome = retryOrderCall(task);
    await vi.runAllTimersAsync();
    expect(await outcome).toBe('id');
    expect(task).toHaveBeenCalledTimes(2);
  });
});
