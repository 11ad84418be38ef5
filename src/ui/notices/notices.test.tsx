// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { saveErrorNotification } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { logInfo } from '../../shell/logging/page';
import { NoticeProvider } from './NoticeProvider';

vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  saveErrorNotification: vi.fn(),
}));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn() }));

type Listener = (event: object, notice: unknown) => void;

const listeners = new Map<string, Listener>();
const send = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  globalThis.ipcBridge = {
    send,
    on: (channel: string, listener: Listener) => listeners.set(channel, listener),
    off: (channel: string) => listeners.delete(channel),
  } as unknown as IpcBridge;
  render(<NoticeProvider>page</NoticeProvider>);
});

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  expect(listeners.size).toBe(0);
  globalThis.ipcBridge = undefined;
});

it('shows a notice, tells the other windows once, and closes it', async () => {
  const key = 'order-1';
  act(() => void enqueueSnackbar('Order Failed', { key, variant: 'error', brokerId: 'AB12' }));
  expect((await screen.findByRole('alert')).textContent).toContain('Order Failed');
  const options = { variant: 'error', key, brokerId: 'AB12' };
  expect(send).toHaveBeenCalledExactlyOnceWith('enqueue-snackbar', { message: 'Order Failed', options });
  const line = { message: 'Order Failed', variant: 'error', brokerId: 'AB12' };
  expect(saveErrorNotification).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(line));
  expect(logInfo).toHaveBeenCalledExactlyOnceWith('Notice', line);

  await userEvent.click(screen.getByRole('button', { name: 'Close' }));
  await vi.waitFor(() => expect(screen.queryByRole('alert')).toBeNull());
});

it('names the accounts unless the text does, and those with the same words together', async () => {
  act(() => {
    for (const [brokerId, text] of [
      ['ER', 'XTS1 : Order rejected'],
      ['RE', 'XTS2 : Order rejected'],
      ['Kotak', 'KOTAK has no answer'],
    ])
      enqueueSnackbar(text, { key: `${brokerId} ${text}`, brokerId });
  });
  expect(saveErrorNotification).toHaveBeenCalledTimes(3);
  expect((await screen.findAllByRole('alert')).map((alert) => alert.textContent)).toEqual([
    expect.stringContaining('ER, RE: Order rejected'),
    expect.stringMatching(/^KOTAK/),
  ]);
});

it('tells once of a limit that several accounts have reached', async () => {
  act(() => {
    for (const [brokerId, client] of Object.entries({ Half: 'XTS2', Double: 'XTS3' }))
      enqueueSnackbar(`Order Cancelled: NIFTY 130 Limit reached for ${client}`, { brokerId });
  });
  expect((await screen.findAllByRole('alert')).map((alert) => alert.textContent)).toEqual([
    'Half, Double: Order Cancelled: NIFTY 130 Limit reached✕',
  ]);
});

it('says the same anew for another account once the first notice fades', () => {
  vi.useFakeTimers();
  const reject = (brokerId: string) =>
    act(() => void enqueueSnackbar('Order rejected', { key: brokerId, brokerId }));
  reject('Half');
  act(() => void vi.advanceTimersByTime(2100));
  reject('Double');
  expect(screen.getAllByRole('alert').map((alert) => alert.textContent)).toContain('Double: Order rejected✕');
});

it('reads the text of notices that are no text', async () => {
  act(() => {
    enqueueSnackbar({ message: 42 });
    enqueueSnackbar(<b>Exit {3} legs</b>);
  });
  await screen.findByText('42');
  expect(send.mock.calls.map(([, notice]) => notice.message)).toEqual(['42', 'Exit 3 legs']);
});

it('shows the notices of other windows and sends none back', async () => {
  const options = { variant: 'warning', key: 'positions-1', brokerId: 'AB12' };
  for (const notice of [undefined, {}, 'plain text', { message: 'from positions', options }]) {
    act(() => listeners.get('enqueue-snackbar')?.({}, notice));
  }
  act(() => listeners.get('show-snackbar')?.({}, { message: 'from positions', options }));
  expect((await screen.findAllByRole('alert')).map((alert) => alert.textContent)).toEqual([
    expect.stringContaining('plain text'),
    expect.stringContaining('from positions'),
  ]);
  expect(send).not.toHaveBeenCalled();
  expect(saveErrorNotification).not.toHaveBeenCalled();
});

it('logs a notice of the main process', async () => {
  const options = { variant: 'warning', key: 'main-1', fromIpc: false };
  act(() => listeners.get('enqueue-snackbar')?.({}, { message: 'Close it first', options }));
  await screen.findByRole('alert');
  expect(saveErrorNotification).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ message: 'Close it first', variant: 'warning' }),
  );
});

it('lets notices wait their turn beside one that stays open, and logs them all at once', () => {
  vi.useFakeTimers();
  const shown = () => screen.queryAllByRole('alert').map((alert) => alert.textContent.replace('✕', ''));
  const pass = (milliseconds: number) => {
    for (let time = 0; time < milliseconds; time += 50) act(() => void vi.advanceTimersByTime(50));
  };
  act(() => {
    enqueueSnackbar('No prices', { persist: true });
    for (const text of ['first', 'second', 'third', 'third', 'fourth', 'fifth']) enqueueSnackbar(text);
  });
  expect(saveErrorNotification).toHaveBeenCalledTimes(6);
  pass(1950);
  expect(shown()).toEqual(['No prices', 'first', 'second']);
  pass(2000);
  expect(shown()).toEqual(['No prices', 'third', 'fourth']);
  pass(2000);
  expect(shown()).toEqual(['No prices', 'fifth']);
  pass(3000);
  expect(shown()).toEqual(['No prices']);
});

it('lets no error wait for what is none', () => {
  vi.useFakeTimers();
  act(() => {
    for (const text of ['first', 'second', 'third', 'fourth']) enqueueSnackbar(text);
    enqueueSnackbar('Order rejected', { variant: 'error' });
  });
  act(() => void vi.advanceTimersByTime(2100));
  const shown = screen.getAllByRole('alert').map((alert) => alert.textContent);
  expect(shown).toContainEqual(expect.stringContaining('Order rejected'));
  expect(shown).not.toContainEqual(expect.stringContaining('fourth'));
});
