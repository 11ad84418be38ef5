// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings, storedEmail } from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import type { FileLogger } from '../bridge/page';
import { logError, logInfo, logWarn } from './logEvent';
import { startLogService } from './logService';

const logBatch = vi.fn();
const toService = vi.fn(async (_url: string, _request: RequestInit) => new Response());

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', toService);
  vi.stubGlobal('IN_DESKTOP_ENV', true);
  vi.stubGlobal('logger', { logBatch } as unknown as FileLogger);
  applyDeploymentSettings({
    logging: { clientToken: 'client-token', site: 'https://logs' },
    model: { storeHashKey: '0123456789ABCDEF0123' },
  } as DeploymentSettings);
  startLogService();
});

afterEach(async () => {
  await vi.runOnlyPendingTimersAsync();
  clearAllLocalStorageData();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  vi.clearAllMocks();
});

it('writes the lines of half a second to the log file at once, in order', async () => {
  logInfo('x');
  setLocalStorageData(storedEmail, 'a@b.in');
  await vi.advanceTimersByTimeAsync(100);
  logWarn('y', { strike: 24500 });
  logError('z');
  await vi.advanceTimersByTimeAsync(400);
  expect(logBatch.mock.calls).toEqual([
    [
      [
        { message: '[x] : {}', level: 'info' },
        { message: '[y [User: a@b.in]] : {"strike":24500}', level: 'warn' },
        { message: '[z [User: a@b.in]] : {}', level: 'error' },
      ],
    ],
  ]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(logBatch).toHaveBeenCalledOnce();
});

it('writes the last lines of a page before it is loaded anew', () => {
  logInfo('User Action Refresh Page');
  dispatchEvent(new Event('beforeunload'));
  expect(logBatch).toHaveBeenCalledExactlyOnceWith([expect.objectContaining({ level: 'info' })]);
});

it('lets no secret out, to the file or to the service', async () => {
  logInfo('User Action', { email: 'a@b.in', accounts: [{ password: 'hunter2', token: { sid: 'hunter2' } }] });
  await vi.advanceTimersByTimeAsync(5000);
  const [url, request] = toService.mock.lastCall!;
  expect(url).toBe('https://logs');
  expect(request.redirect).toBe('error');
  for (const text of [request.body as string, JSON.stringify(logBatch.mock.lastCall)]) {
    expect(text).toContain('a@b.in');
    expect(text).not.toContain('hunter2');
  }
});

it('never throws: of a record that contains itself only the service hears', async () => {
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  const context: Record<string, unknown> = { strike: 24500 };
  context.self = context;
  logInfo('circle', context);
  await vi.advanceTimersByTimeAsync(5000);
  expect(complaint).toHaveBeenCalledWith('Error in logEvent:', expect.anything());
  expect(logBatch).not.toHaveBeenCalled();
  expect(JSON.parse(toService.mock.lastCall![1].body as string)).toMatchObject([
    { service: 'pavona-client', level: 'info', message: 'circle', context: { strike: 24500 } },
  ]);
});

it('keeps its lines while the service cannot be reached', async () => {
  toService.mockRejectedValueOnce(new TypeError('offline'));
  logInfo('first');
  await vi.advanceTimersByTimeAsync(2000);
  logInfo('second');
  await vi.advanceTimersByTimeAsync(2000);
  const sent = JSON.parse(toService.mock.lastCall![1].body as string) as { message: string }[];
  expect(sent.map(({ message }) => message)).toEqual(['first', 'second']);
});

it('writes no file in a plain browser', async () => {
  vi.stubGlobal('IN_DESKTOP_ENV', undefined);
  logInfo('x');
  await vi.advanceTimersByTimeAsync(1000);
  expect(logBatch).not.toHaveBeenCalled();
});
