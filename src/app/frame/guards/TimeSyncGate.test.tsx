// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { followClock } from '../../../model';
import { openDesktop } from '../../testing/desktop';
import { TimeSyncGateManager } from './TimeSyncGate';
import { formatDiff } from './TimeSyncGateDialog';

const LOCAL = Date.parse('2026-08-10T10:00:00Z');
beforeEach(() => followClock({ time: LOCAL, at: 0, rate: 0 }));

let close = () => {};
afterEach(() => {
  cleanup();
  close();
  followClock();
});

const open = (answers: Parameters<typeof openDesktop>[0]) => {
  const desktop = openDesktop({
    'get-system-privileges': () => ({ isWindows: true, isAdmin: true }),
    ...answers,
  });
  close = desktop.close;
  render(<TimeSyncGateManager />);
  return desktop;
};
const secondsAway = (seconds: number) => () => new Date(LOCAL + seconds * 1000).toISOString();

it.each([
  ['300 s apart', secondsAway(-300), null],
  ['301 s apart', secondsAway(301), 'Current difference: 0h 5m 1s'],
  ['2 h apart', secondsAway(-7200), 'Current difference: 2h 0m 0s'],
  ['a time that cannot be read', () => 'soon', 'Pavona needs correct system time'],
  ['a clock that cannot be asked', () => Promise.reject(new Error('gone')), null],
])('decides on %s', async (_, getServerTime, shown) => {
  const desktop = open({ getServerTime });
  await waitFor(() => expect(desktop.invoke).toHaveBeenCalledWith('get-system-privileges'));
  if (shown) {
    const dialog = await screen.findByRole('dialog', { name: 'System time is not synced' });
    expect(dialog.textContent).toContain(shown);
    expect(dialog.textContent?.includes('NaN')).toBe(false);
  } else expect(screen.queryByRole('dialog')).toBeNull();
});

it('stays until a new check passes, whatever the repair says', async () => {
  let isRight = false;
  let repair = { ok: true, message: '' };
  open({
    getServerTime: () => secondsAway(isRight ? 0 : 400)(),
    'attempt-sync-time': () => repair,
  });
  const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }));
  await press('Auto-fix (Admin)');
  expect((await screen.findByRole('alert')).textContent).toBe('Updated. Please re-check.');
  repair = { ok: false, message: '' };
  await press('Auto-fix (Admin)');
  await waitFor(() => expect(screen.getByRole('alert').textContent).toBe('Could not auto-fix.'));

  await userEvent.keyboard('{Escape}');
  await press('Re-check');
  expect(await screen.findByRole('dialog')).toBeTruthy();
  expect(screen.queryByRole('alert')).toBeNull();
  isRight = true;
  await press('Re-check');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

it.each([
  [3725, '1h 2m 5s'],
  [59.9, '0h 0m 59s'],
  [-5, '0h 0m 0s'],
])('writes %d seconds as %s', (seconds, text) => expect(formatDiff(seconds)).toBe(text));
