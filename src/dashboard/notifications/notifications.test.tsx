// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import { afterEach, expect, it, vi } from 'vitest';
import type { ErrorNotification } from '../../model';
import {
  countErrorNotifications,
  loadErrorNotifications,
  NOTICE_STORED_EVENT,
} from '../../model/history/noticeHistory';
import { ErrorNotificationCount } from './ErrorNotificationCount';
import { ErrorNotificationListing } from './ErrorNotificationListing';
import { filterNotices } from './filterNotices';

vi.mock('../../model/history/noticeHistory');
vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

const notice = (id: number, rest: Partial<ErrorNotification> = {}): ErrorNotification => ({
  id,
  timestamp: new Date('2025-01-05T14:03:27').getTime(),
  date: '2025-01-05',
  time: '14:03:27',
  message: `Order ${id}`,
  variant: 'error',
  ...rest,
});
const log = [notice(2, { variant: 'default', brokerId: 'ZR1' }), notice(1)];

const openLog = (notices: ErrorNotification[]) => {
  vi.mocked(loadErrorNotifications).mockResolvedValue(notices);
  return act(async () => render(<ErrorNotificationListing />));
};
const click = (element: Element) => act(async () => fireEvent.click(element));

afterEach(() => {
  cleanup();
  vi.resetAllMocks();
  vi.restoreAllMocks();
});

it.each([
  ['info', '  ', [2]],
  ['all', 'zr1', [2]],
  ['all', 'ORDER 1', [1]],
  ['all', ' order', []],
  ['all', '05 Jan', []],
  ['all', '2025-01-05', [2, 1]],
  ['error', '14:03', [1]],
] as const)('finds among %s with "%s"', (kind, search, ids) => {
  expect(filterNotices(log, kind, search).map(({ id }) => id)).toEqual(ids);
});

it.each([
  [{ all: 150, errors: 1, warnings: 1 }, '99+', 'Error'],
  [{ all: 2, errors: 0, warnings: 1 }, '2', 'Warning'],
  [{ all: 2, errors: 0, warnings: 0 }, '2', 'Primary'],
])('shows %o on the bell', async (count, text, colour) => {
  vi.mocked(countErrorNotifications).mockResolvedValue(count);
  render(<ErrorNotificationCount />);
  expect((await screen.findByText(text)).className).toContain(`MuiBadge-color${colour}`);
});

it('does not call a log empty that is still being read', async () => {
  vi.mocked(loadErrorNotifications).mockReturnValue(new Promise(() => {}));
  await act(async () => render(<ErrorNotificationListing />));
  expect(screen.queryByText(/No notifications/)).toBeNull();
});

it('loads once more after a burst of notices, and no more often', async () => {
  await openLog([]);
  screen.getByText('No notifications logged in IndexedDB yet.');
  vi.mocked(loadErrorNotifications).mockClear().mockResolvedValueOnce([]).mockResolvedValue(log);
  await act(async () => {
    for (let count = 0; count < 50; count++) window.dispatchEvent(new Event(NOTICE_STORED_EVENT));
  });
  expect(loadErrorNotifications).toHaveBeenCalledTimes(2);
  expect(screen.getByText('Order 2').parentElement?.textContent).toBe('05 Jan, 14:03:27INFOZR1Order 2');
});

it('goes back to the first page for a search', async () => {
  await openLog(Array.from({ length: 30 }, (_, id) => notice(id)));
  await click(screen.getByLabelText('Go to next page'));
  screen.getByText('26–30 of 30');
  fireEvent.change(screen.getByPlaceholderText('Search message, broker, date...'), {
    target: { value: 'order' },
  });
  screen.getByText('1–25 of 30');
  await click(screen.getByText('Success (0)'));
  screen.getByText('No notifications match your current filter.');
});

it('says "copied" only of what the clipboard has taken', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const writeText = vi.fn().mockRejectedValueOnce(new Error('denied'));
  Object.defineProperty(navigator, 'clipboard', { value: { writeText } });
  await openLog(log);
  const [ofBroker, bare] = screen.getAllByLabelText('Copy Message');
  await click(bare!);
  expect(screen.queryByLabelText('Copied!')).toBeNull();
  await click(ofBroker!);
  expect(screen.getByLabelText('Copied!')).toBe(ofBroker);
  expect(writeText.mock.calls).toEqual([['Order 1'], ['[ZR1] Order 2']]);
  expect(vi.mocked(enqueueSnackbar).mock.calls).toEqual([
    ['The notification could not be copied.', { variant: 'error' }],
    ['Notification copied to clipboard', { variant: 'info' }],
  ]);
});
