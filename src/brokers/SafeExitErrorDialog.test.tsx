// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import type { FailedBrokerEntry } from '../execution';
import { SafeExitErrorDialog } from './SafeExitErrorDialog';

afterEach(cleanup);

const failed = (broker: object) =>
  ({ broker, details: { positions: 3, pendingOrders: 1 } }) as unknown as FailedBrokerEntry;

it('asks for each account in turn, by its name', async () => {
  const [onRetry, onCancel] = [vi.fn(), vi.fn()];
  const all = [failed({ id: 1, interactiveUserId: 'AB12' }), failed({ id: 2 })];
  const dialog = (failedBrokers: FailedBrokerEntry[]) => (
    <SafeExitErrorDialog failedBrokers={failedBrokers} onRetry={onRetry} onCancel={onCancel} />
  );
  const { rerender } = render(dialog(all));
  const text = () => screen.getByRole('alertdialog').textContent;
  expect(text()).toContain('2 brokers pending resolution1 of 2AB12 failed to clear');
  expect(text()).toContain('"Cancel" leaves its positions open and lets it copy again');
  await userEvent.keyboard('{Escape}');
  await userEvent.click(screen.getByRole('button', { name: 'Retry exit' }));
  expect(onRetry).toHaveBeenCalledExactlyOnceWith(all[0]!.broker);
  expect(onCancel).not.toHaveBeenCalled();

  rerender(dialog(all.slice(1)));
  expect(text()).toContain('1 broker pending resolution1 of 1Unknown Broker failed to clear');
  rerender(dialog([{ broker: all[0]!.broker }]));
  expect(text()).toContain('AB12 had not ended before the reload');
  expect(text()).not.toContain('5 attempts');
  rerender(dialog([]));
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

it.each(['Cancel', 'Retry exit'])('"%s" answers for one account at a double click', (name) => {
  const answer = vi.fn();
  const all = [failed({ id: 1 }), failed({ id: 2 })];
  const dialog = (failedBrokers: FailedBrokerEntry[]) => (
    <SafeExitErrorDialog failedBrokers={failedBrokers} onRetry={answer} onCancel={answer} />
  );
  const { rerender } = render(dialog(all));
  fireEvent.click(screen.getByRole('button', { name }), { detail: 1 });
  rerender(dialog(all.slice(1)));
  fireEvent.click(screen.getByRole('button', { name }), { detail: 2 });
  expect(answer).toHaveBeenCalledExactlyOnceWith(all[0]!.broker);
});

it('goes on to the next account for a trader who keeps pressing "Retry exit"', () => {
  const retry = vi.fn();
  const all = [failed({ id: 1 }), failed({ id: 2 }), failed({ id: 3 })];
  const dialog = (failedBrokers: FailedBrokerEntry[]) => (
    <SafeExitErrorDialog failedBrokers={failedBrokers} onRetry={retry} onCancel={vi.fn()} />
  );
  const { rerender } = render(dialog(all));
  // The browser counts on until he pauses.
  for (const detail of [1, 2, 3, 3]) {
    fireEvent.click(screen.getByRole('button', { name: 'Retry exit' }), { detail });
    rerender(dialog(all.slice(retry.mock.calls.length)));
  }
  expect(retry.mock.calls.flat()).toEqual(all.map(({ broker }) => broker));
});
