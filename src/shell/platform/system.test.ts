import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openExternal, watchSuspension } from './system';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('notices that the system has slept, and only that', () => {
  const onSuspend = vi.fn();
  watchSuspension(onSuspend);
  vi.advanceTimersByTime(60_000);
  expect(onSuspend).not.toHaveBeenCalled();
  vi.setSystemTime(Date.now() + 600_000);
  vi.advanceTimersByTime(60_000);
  expect(onSuspend).toHaveBeenCalledOnce();
});

it.each(['file:///etc/passwd', 'javascript:alert(1)', '--help'])('never opens %s', async (address) => {
  await expect(openExternal(address)).rejects.toThrow();
});
