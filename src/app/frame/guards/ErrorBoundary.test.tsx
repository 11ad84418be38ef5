// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { SnackbarProvider } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { failedBrokersKey } from '../../../execution';
import { accountOf } from '../../../execution/testing/market';
import { createStandingNotice, onRenewal } from '../../../marketdata/page';
import { userDataKey } from '../../../model/user/keys';
import { logError } from '../../../shell/logging/page';
import { ErrorBoundary } from './ErrorBoundary';

vi.mock('../../../shell/logging/page', () => ({ logError: vi.fn() }));

const reload = vi.fn();
const Broken = () => {
  throw new Error('cannot be drawn');
};

const open = (page = <p>Page</p>) => {
  const cache = new QueryClient();
  cache.setQueryData(userDataKey, { data: { email: 'a@b.in' } });
  render(
    <QueryClientProvider client={cache}>
      <ErrorBoundary>{page}</ErrorBoundary>
    </QueryClientProvider>,
  );
  return cache;
};

beforeEach(() => {
  vi.clearAllMocks();
  sessionStorage.clear();
  vi.stubGlobal('location', { ...location, reload });
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const fail = (error: unknown, message = '') =>
  act(
    () => void window.dispatchEvent(new ErrorEvent('error', { error, message, filename: 'x.js', lineno: 3 })),
  );

it('covers the page after an uncaught error, and logs it with its user', async () => {
  const cache = open(<SnackbarProvider>Page</SnackbarProvider>);
  const error = Object.assign(new Error('no quote'), { status: 502 });
  fail(error);
  expect(screen.getByRole('heading').textContent).toBe('Oops! Something went wrong.');
  expect(screen.getByText('Page')).toBeTruthy();
  expect(screen.getByRole('alertdialog').textContent).toContain('stop losses, limits and rules go on');
  expect(logError).toHaveBeenCalledExactlyOnceWith('502 User a@b.in Encountered no quote', error);

  // The standing notice itself lies beneath the screen.
  act(() => createStandingNotice().show('no prices, stop losses cannot act', 'ZA1234'));
  expect(screen.getByRole('alertdialog').textContent).toContain('ZA1234: no prices');
  // The question about a failed exit lies beneath the screen as well.
  act(() => void cache.setQueryData(failedBrokersKey, [{ broker: accountOf(7) }]));
  await screen.findByText(/user7 may still hold positions/);
});

it('reloads a page that cannot be drawn, three times in five minutes, and then says that no stop loss acts', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const _ of [1, 2, 3]) {
    open(<Broken />);
    expect(document.querySelector('dialog')).toBeNull();
    cleanup();
  }
  open(<Broken />);
  expect(reload).toHaveBeenCalledTimes(3);
  expect(document.querySelector('dialog')?.textContent).toMatch(/^No stop loss acts/);
  expect(logError).toHaveBeenLastCalledWith(
    'Unknown Status User a@b.in Encountered cannot be drawn',
    expect.any(Error),
  );

  cleanup();
  document.querySelector('dialog')?.remove();
  vi.setSystemTime(Date.now() + 5 * 60_000);
  open(<Broken />);
  expect(reload).toHaveBeenCalledTimes(4);
  vi.useRealTimers();
});

it('goes on while the browser only measures again', () => {
  open();
  fail(null, 'ResizeObserver loop completed with undelivered notifications.');
  expect(screen.getByText('Page')).toBeTruthy();
  expect(logError).not.toHaveBeenCalled();
});

it('only logs a rejection that nobody has handled', () => {
  open();
  for (const [reason, text] of [
    ['{"password":"hunter2"}', '{"password":"***"}'],
    [undefined, 'Unknown Error'],
  ]) {
    const event = Object.assign(new Event('unhandledrejection', { cancelable: true }), { reason });
    window.dispatchEvent(event);
    expect(event.defaultPrevented).toBe(true);
    expect(vi.mocked(logError).mock.lastCall?.[0]).toBe(`Unknown Status User a@b.in Encountered ${text}`);
  }
  expect(screen.getByText('Page')).toBeTruthy();
});

it('covers the page while there is no network, lets no key through, and then opens its lines anew', async () => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const onKey = vi.fn();
  const onRenewed = vi.fn();
  addEventListener('keydown', onKey);
  const stopHearing = onRenewal(onRenewed);
  open();
  expect(screen.getByRole('heading').textContent).toBe('No Internet Connection');
  await userEvent.keyboard('b{Enter}{Escape}');
  expect([onKey.mock.calls, reload.mock.calls]).toEqual([[], []]);

  act(() => void window.dispatchEvent(new Event('online')));
  expect(screen.queryByRole('alertdialog')).toBeNull();
  expect(screen.getByText('Page')).toBeTruthy();
  expect(onRenewed).toHaveBeenCalledOnce();
  expect(reload).not.toHaveBeenCalled();
  await userEvent.keyboard('b');
  expect(onKey).toHaveBeenCalledOnce();
  removeEventListener('keydown', onKey);
  stopHearing();
});

it('shows that the network is gone, even after an error', () => {
  open();
  fail(new Error('x'));
  act(() => void window.dispatchEvent(new Event('offline')));
  expect(screen.getByRole('heading').textContent).toBe('No Internet Connection');
  expect(logError).toHaveBeenLastCalledWith('User went Offline a@b.in', { email: 'a@b.in' });
});
