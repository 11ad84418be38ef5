// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { failedBrokersKey, stopOrderPlacementKey } from '../../../execution';
import { OrderLatencyProvider } from '../../../execution/page';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  positionsStoryKey,
  primaryBrokerKey,
  storedAccessToken,
  storedEmail,
} from '../../../model';
import {
  clearAllLocalStorageData,
  deleteMtmDatabase,
  getStoredValue,
  getUserData,
  InstrumentStoreProvider,
  setLocalStorageData,
  TimeStoreProvider,
} from '../../../model/page';
import { isBrokerEnableTriggredKey } from '../../../model/user/keys';
import { ruleDescriptionsKey, storedAtmEntryRules } from '../../../rules';
import { tellAfterReload } from '../../../ui/page';
import { openDesktop } from '../../testing/desktop';
import { FamilyActions } from '../FamilyActions';
import { forgetUser } from '../startupLoad';
import { DownloadProgressModal } from './DownloadProgressModal';
import { keepEarlyLink } from './earlyLink';

const accounts = [
  { id: 1, brokerName: 'xts', role: 'primary' },
  { id: 12, brokerName: 'xts', interactiveUserId: 'AB12', multiplier: 2, nifty_multiplier: 3 },
] as unknown as BrokerAccount[];

vi.mock('../../../model/page', async (original) =>
  (await import('../../signin/testing/withoutHistory')).withoutHistory(original),
);

const notify = vi.hoisted(() => vi.fn());
vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: notify }));

let cache: QueryClient;
let desktop: ReturnType<typeof openDesktop>;
const preloadAPI = vi.fn(async () => {});
const reload = vi.fn();

const userOf: Record<string, string> = { 'mine-anew': 'me@x.in', foreign: 'you@x.in' };

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal('location', { ...location, reload });
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')));
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  applyDeploymentSettings({
    model: { storeHashKey: '0123456789ABCDEF0123' },
    logging: {},
  } as DeploymentSettings);
  setLocalStorageData(storedAccessToken, 'mine');
  setLocalStorageData(storedEmail, 'Me@x.in');
  setLocalStorageData(storedAtmEntryRules, { data: [] });
  desktop = openDesktop({
    updateUserBrokerCredentials: () => ({ data: { data: accounts } }),
    updateMultipleUserBrokerCredentials: () => ({ data: { data: accounts } }),
    fetchBrokerCredentials: () => ({ data: { data: accounts } }),
    userPreload: (token) => {
      if (!userOf[token]) throw new Error('refused');
      return { data: { user_data: { email: userOf[token] } } };
    },
  });
  cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  open();
});

const open = () =>
  render(
    <QueryClientProvider client={cache}>
      <InstrumentStoreProvider>
        <TimeStoreProvider>
          <OrderLatencyProvider>
            <DownloadProgressModal preloadAPI={preloadAPI} />
            <FamilyActions />
          </OrderLatencyProvider>
        </TimeStoreProvider>
      </InstrumentStoreProvider>
    </QueryClientProvider>,
  );

afterEach(() => {
  cleanup();
  expect(desktop.listening()).toBe(0);
  desktop.close();
  clearAllLocalStorageData();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('looks for an update once, and shows its download as soon as there is some', async () => {
  expect(desktop.invoke.mock.calls.filter(([channel]) => channel === 'check-update')).toHaveLength(1);
  const progress = { transferred: 0, total: 2 ** 20, bytesPerSecond: 0 };
  act(() => desktop.push('download-progress', { ...progress, percent: 0 }));
  expect(screen.queryByRole('dialog')).toBeNull();
  act(() => desktop.push('download-progress', { ...progress, percent: 50 }));
  await userEvent.keyboard('{Escape}');
  expect(screen.getByRole('dialog', { name: 'Downloading Update' }).textContent).toContain('50%0 / 1 MB');
});

it('gives the screen back when a download fails, and says nothing of a failed look for one', async () => {
  const fail = () => act(() => desktop.push('update-status', { message: 'Update failed', error: 'cut' }));
  fail();
  act(() => desktop.push('download-progress', { percent: 50, transferred: 1, total: 2, bytesPerSecond: 1 }));
  fail();
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(notify).toHaveBeenCalledExactlyOnceWith('Update failed: cut', { variant: 'error', persist: true });
});

it('has the next start ask for positions that lose their rules with the program, but not for those of a former user', async () => {
  const watchedUntil = () =>
    desktop.send.mock.calls.findLast(([channel]) => channel === 'watched-until')?.[1];
  cache.setQueryData(primaryBrokerKey, accounts[0]);
  cache.setQueryData(ruleDescriptionsKey, [{ desc: '', queryKey: ['Rules', 'Straddle'], strike: '' }]);
  const data = [{ netQuantity: -65, expiry: '18AUG2026' }];
  cache.setQueryData(positionsStoryKey(1), { data } as never);
  await expect.poll(watchedUntil).toBe(new Date('2026-08-18T15:30').getTime());
  forgetUser(cache);
  expect(watchedUntil()).toBe(0);
});

it('exits an account once, however often it is asked', () => {
  for (const _ of [1, 2]) desktop.push('execute-exit', 12);
  expect(desktop.invoke.mock.calls.filter(([channel]) => channel === 'fetchXtsOrderBook')).toHaveLength(1);
  expect(cache.getQueryData(stopOrderPlacementKey)).toEqual({ 12: true });
  expect(notify).toHaveBeenCalledWith(
    expect.stringContaining('Exit triggered for broker'),
    expect.anything(),
  );
});

it('tells the positions window of the dialog that asks about an exit, and begins none meanwhile', async () => {
  cache.setQueryData(failedBrokersKey, [{ broker: accounts[1]! }]);
  await screen.findByRole('alertdialog');
  desktop.push('execute-exit', 12);
  const told = [expect.stringContaining('"Retry exit" or "Cancel" in the main window'), expect.anything()];
  expect(notify.mock.calls).toEqual([told, told]);
});

it('exits an account that is asked for before the list of accounts has come', async () => {
  cleanup();
  cache.removeQueries({ queryKey: brokerAccountsKey });
  open();
  desktop.push('execute-exit', 12);
  await waitFor(() => expect(cache.getQueryData(stopOrderPlacementKey)).toHaveProperty('12'));
});

describe('multipliers changed in another window', () => {
  const saved = (channel: string) =>
    desktop.invoke.mock.calls.flatMap(([name, call]) =>
      name === channel ? [(call as { reqPayload: unknown }).reqPayload] : [],
    );

  it('clears what is null and leaves alone what is absent', async () => {
    desktop.push('broker-multiplier', { id: 12, nifty_multiplier: null });
    await waitFor(() => expect(cache.getQueryData(isBrokerEnableTriggredKey)).toBe(true));
    expect(saved('updateUserBrokerCredentials')).toEqual([{ id: 12, nifty_multiplier: null }]);
  });

  it('says when they cannot be saved', async () => {
    desktop.invoke.mockRejectedValueOnce(new Error('offline'));
    desktop.push('broker-multiplier', { id: 12, multiplier: 4 });
    await waitFor(() =>
      expect(notify).toHaveBeenCalledWith('Failed to update multipliers', { variant: 'error' }),
    );
  });

  it('saves several accounts with one call', async () => {
    const items = [{ id: 12, multiplier: 4 }];
    desktop.push('broker-multiplier', items);
    desktop.push('broker-multiplier', { data: [] });
    await waitFor(() => expect(saved('updateMultipleUserBrokerCredentials')).toEqual([{ data: items }]));
  });
});

describe('a link that signs in', () => {
  const follow = (token: string) =>
    act(async () => desktop.push('deeplink-url', `pavona://open?access_token=${token}`));

  const agree = async (label: string) => {
    await userEvent.click(await screen.findByRole('button', { name: label }));
    await waitFor(() => expect(reload).toHaveBeenCalledOnce());
    expect(preloadAPI).toHaveBeenCalledOnce();
  };

  it('is followed, too, when it came before the page was ready', async () => {
    cleanup();
    keepEarlyLink();
    await follow('mine-anew');
    open();
    await agree('Sign in again');
    expect(getUserData().access_token).toBe('mine-anew');
  });

  /** Whether the page after the reload shows what the last one has left. */
  const isToldToNext = () => {
    cleanup();
    tellAfterReload('A rule has ended.', { persist: true });
    open();
    return notify.mock.calls.some(([text]) => text === 'A rule has ended.');
  };

  it('goes on with a new token of the same user', async () => {
    await follow('mine-anew');
    expect(getUserData().access_token).toBe('mine');
    await agree('Sign in again');
    expect(getUserData().access_token).toBe('mine-anew');
    expect(getStoredValue(storedAtmEntryRules)).toEqual({ data: [] });
    expect([isToldToNext(), vi.mocked(deleteMtmDatabase).mock.calls]).toEqual([true, []]);
  });

  it('asks before it puts another user in the place of this one, and takes no rules and notices along', async () => {
    await follow('foreign');
    expect(getUserData().access_token).toBe('mine');
    await agree('Switch user');
    expect(getUserData().access_token).toBe('foreign');
    expect(getStoredValue(storedAtmEntryRules)).toBeNull();
    expect(isToldToNext()).toBe(false);
    expect(deleteMtmDatabase).toHaveBeenCalledOnce();
  });

  it('loads the page of another user also where the history cannot be deleted', async () => {
    vi.mocked(deleteMtmDatabase).mockRejectedValueOnce(new Error('The disk is full.'));
    await follow('foreign');
    await agree('Switch user');
  });

  it('asks, with the name of its user, also while nobody is signed in', async () => {
    clearAllLocalStorageData();
    await follow('foreign');
    expect((await screen.findByRole('dialog', { name: 'Sign in?' })).textContent).toContain('you@x.in');
    await userEvent.keyboard('{Enter}');
    expect([getUserData().access_token, preloadAPI.mock.calls]).toEqual(['', []]);
    await agree('Sign in');
    expect(getUserData().access_token).toBe('foreign');
  });

  it.each(['refused', ''])('changes nothing with the token "%s"', async (token) => {
    await follow(token);
    expect(getUserData().access_token).toBe('mine');
    expect(preloadAPI).not.toHaveBeenCalled();
  });

  it('is never printed', async () => {
    await act(async () => desktop.push('deeplink-url', 'pavona://[?access_token=secret'));
    expect(console.error).toHaveBeenCalledWith('Invalid URL:', expect.anything());
    expect(String(vi.mocked(console.error).mock.calls)).not.toContain('secret');
  });
});
