import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../model';
import { subscribeWhileWanted } from './subscribeWhileWanted';

const invoke = vi.fn<() => Promise<unknown>>();
const subscribe = () =>
  subscribeWhileWanted(
    { token: '', marketUrl: '' },
    [{ exchangeSegment: 2, exchangeInstrumentID: 1 }],
    (asked) => asked,
  );

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('ipcBridge', { invoke });
  invoke.mockReset().mockReturnValue(new Promise(() => {}));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a server that never answers is asked again', async () => {
  void subscribe();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(invoke).toHaveBeenCalledTimes(2);
});

test('the answer of a slow server counts, though it has been asked again', async () => {
  invoke.mockReturnValueOnce(pause(15_000));
  const subscribed = vi.fn();
  void subscribe().then(subscribed);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(subscribed).toHaveBeenCalled();
});
