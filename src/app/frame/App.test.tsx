// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { MemoryRouter, useLocation } from 'react-router';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { demoUsers, type Sandbox } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { storedAccessToken } from '../../model';
import { clearAllLocalStorageData, getStoredValue, getUserData, setLocalStorageData } from '../../model/page';
import { storedAtmEntryRules } from '../../rules';
import { askAccountService } from '../../shell/account/page';
import { App } from './App';

// These screens need a real browser, and would begin in whichever test is running when their code has loaded.
vi.mock('./screens', async (original) => ({
  ...(await original<object>()),
  Dashboard: () => null,
  InstrumentSelectionPanel: () => null,
  FamilyActions: () => null,
}));

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
});
afterAll(() => sandbox.stop());

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  clearAllLocalStorageData();
  sandbox.faults.clear();
});

const signIn = async () => {
  const { email, password } = demoUsers[1]!;
  const reply = await askAccountService('userLogin', { email, password });
  setLocalStorageData(storedAccessToken, reply.access_token);
  setLocalStorageData(storedAtmEntryRules, { data: [] });
};

const Address = () => <output>{useLocation().pathname}</output>;

const open = (path: string) =>
  render(
    <MemoryRouter initialEntries={[path]}>
      <App />
      <Address />
    </MemoryRouter>,
  );

const endsOn = (path: string) =>
  waitFor(() => expect(document.querySelector('output')?.textContent).toBe(path));

it.each(['/', '/verify', '/dashboard'])(
  'leads from %s to the login while nobody is signed in',
  async (path) => {
    open(path);
    await endsOn('/login');
  },
);

it('leads a signed-in user from the login to the dashboard', async () => {
  await signIn();
  open('/login');
  await endsOn('/dashboard');
  expect(await screen.findByRole('button', { name: 'Settings' })).toBeTruthy();
});

it('forgets a user whom the service refuses', async () => {
  await signIn();
  setLocalStorageData(storedAccessToken, 'of another day');
  open('/dashboard');
  await endsOn('/login');
  expect(getStoredValue(storedAtmEntryRules)).toBeNull();
  expect(await screen.findByText(/sign-in has ended, and with it the stop losses/)).toBeTruthy();
});

it.each(['refuse', 'garbage', 'dropRequest'] as const)(
  'keeps sign-in and rules while the service cannot be reached (%s)',
  async (kind) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    await signIn();
    const end = sandbox.faults.set('pavona', { kind, on: 'preload', status: 500 });
    open('/dashboard');
    await userEvent.click(await screen.findByRole('button', { name: 'Retry' }));
    const retry = await screen.findByRole<HTMLButtonElement>('button', { name: 'Retry' });
    await vi.waitUntil(() => !retry.disabled);
    expect(screen.queryByText('Pavona')).toBeNull();

    end();
    await userEvent.click(retry);
    expect(await screen.findByRole('button', { name: 'Settings' })).toBeTruthy();
    expect(getStoredValue(storedAtmEntryRules)).toEqual({ data: [] });
  },
);

it('signs in again at the user’s wish, without the former rules', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await signIn();
  sandbox.faults.set('pavona', { kind: 'refuse', on: 'preload', status: 503 });
  const reload = vi.fn();
  vi.stubGlobal('location', { ...location, reload });
  open('/dashboard');
  await userEvent.click(await screen.findByRole('button', { name: 'Sign in again' }));
  expect(reload).toHaveBeenCalledOnce();
  expect(getUserData().access_token).toBe('');
  expect(getStoredValue(storedAtmEntryRules)).toBeNull();
});

it('says that stop losses cannot act while the start takes long, and goes on by itself', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await signIn();
  sandbox.faults.set('pavona', { kind: 'refuse', on: 'upsert-multiple', times: 3, status: 502 });
  sandbox.faults.set('xts', { kind: 'late', on: 'user/session', times: 1, delay: 6000 });
  open('/dashboard');
  expect(await screen.findByText(/Stop losses and limits cannot act/, {}, { timeout: 5000 })).toBeTruthy();
  expect(await screen.findByRole('button', { name: 'Settings' }, { timeout: 20_000 })).toBeTruthy();
}, 30_000);
