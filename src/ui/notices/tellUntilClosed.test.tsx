// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { saveErrorNotification } from '../../model/page';
import { NoticeProvider } from './NoticeProvider';
import { keepNoticesOf, showNoticesOfLastPage, tellAfterReload, tellUntilClosed } from './tellAfterReload';

const signedIn = vi.hoisted(() => ({ email: '' }));
vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  saveErrorNotification: vi.fn(),
  getStoredEmail: () => signedIn.email,
}));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn() }));

const keptForNextPage = () => sessionStorage.getItem('noticesAfterReload') ?? '';

beforeEach(() => sessionStorage.clear());
afterEach(cleanup);

it('shows a notice on every further page until the trader has closed it', async () => {
  render(<NoticeProvider>{null}</NoticeProvider>);
  tellUntilClosed('The level has ended.', 'warning');
  await screen.findByText('The level has ended.');
  expect(keptForNextPage()).toContain('The level has ended.');

  for (let reloads = 0; reloads < 2; reloads++) {
    cleanup();
    render(<NoticeProvider>{null}</NoticeProvider>);
    act(showNoticesOfLastPage);
    await screen.findByText('The level has ended.');
  }
  // The notification log gets no further line from each page.
  expect(saveErrorNotification).toHaveBeenCalledOnce();
  await userEvent.click(screen.getByRole('button'));
  expect(keptForNextPage()).not.toContain('The level has ended.');
});

it.each([
  ['Me@x.in ', true],
  ['you@x.in', false],
])('after a sign-out of me@x.in, %s still reads the notices: %s', async (email, isTold) => {
  render(<NoticeProvider>{null}</NoticeProvider>);
  tellAfterReload('A rule has ended.', { persist: true });
  tellAfterReload('An exit has ended.', { persist: true, key: 'exits' });
  keepNoticesOf('me@x.in');

  const signIn = (next: string) => {
    signedIn.email = next;
    act(showNoticesOfLastPage);
  };
  signIn('');
  await screen.findByText('A rule has ended.');
  signIn(email);
  await vi.waitFor(() => expect(screen.queryAllByText(/has ended/)).toHaveLength(isTold ? 2 : 0));
  expect(keptForNextPage().includes('exits')).toBe(isTold);
});
