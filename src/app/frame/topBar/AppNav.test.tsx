// @vitest-environment jsdom

import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { MemoryRouter, useLocation, useNavigate } from 'react-router';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  positionsStoryKey,
  primaryBrokerKey,
  storedAccessToken,
} from '../../../model';
import {
  clearAllLocalStorageData,
  getStoredValue,
  InstrumentStoreProvider,
  setLocalStorageData,
} from '../../../model/page';
import { userDataKey, userSettingsKey } from '../../../model/user/keys';
import { storedSpotWiseSlTarget } from '../../../orderupdates';
import { readSlTarget, writeSlTarget } from '../../../orderupdates/page';
import { type AutoDeltaRule, storedTimeBasedEntryRules } from '../../../rules';
import {
  changeAtmLevel,
  changeMtmRecord,
  storedMtmRecord,
  writeAutoDeltaRule,
  writeSpotLevel,
} from '../../../rules/page';
import { storedAtmSlTarget, storedAutoDeltaRule } from '../../../rules/storedKeys';
import { NoticeProvider } from '../../../ui/notices/NoticeProvider';
import { ThemeProviderWithContext } from '../../../ui/theme/ThemeProviderWithContext';
import { UtilityStoreProvider } from '../../../ui/utilityStore';
import { openDesktop } from '../../testing/desktop';
import { forgetUser } from '../startupLoad';
import { AppNav } from './AppNav';

const panel = vi.hoisted(() => ({ mounted: 0 }));
vi.mock('../../../dashboard/page', async () => {
  const { useEffect } = await import('react');
  const InstrumentSelectionPanel = () => {
    useEffect(() => void panel.mounted++, []);
    return <span>NIFTY</span>;
  };
  return { InstrumentSelectionPanel };
});

const reload = vi.fn();
const raiseResetKey = vi.fn();
let cache: QueryClient;
let desktop: ReturnType<typeof openDesktop>;
let isRefused = false;
let userId = 7;
let goTo: ReturnType<typeof useNavigate>;

const answer = (body: object) => () => {
  if (isRefused) throw new Error('refused');
  return { data: body };
};

const Address = () => {
  goTo = useNavigate();
  return <output>{useLocation().pathname}</output>;
};

const open = (isPaperMode: number, accounts: Partial<BrokerAccount>[] = [], width = 1280) => {
  vi.stubGlobal('matchMedia', (query: string) => ({
    matches: width <= Number(/max-width:\s*([\d.]+)/.exec(query)?.[1] ?? 0),
    addEventListener: () => {},
    removeEventListener: () => {},
  }));
  cache = new QueryClient({ defaultOptions: { queries: { staleTime: Number.POSITIVE_INFINITY } } });
  cache.setQueryData(userSettingsKey, { isPaperMode, hedge_interval: 4 });
  cache.setQueryData(brokerAccountsKey, { data: accounts as BrokerAccount[] });
  cache.setQueryData(userDataKey, { data: { user_id: userId } } as never);
  render(
    <QueryClientProvider client={cache}>
      <MemoryRouter initialEntries={['/dashboard']}>
        <ThemeProviderWithContext>
          <UtilityStoreProvider>
            <NoticeProvider>
              <InstrumentStoreProvider>
                <AppNav setContextResetKey={raiseResetKey} />
                <Address />
              </InstrumentStoreProvider>
            </NoticeProvider>
          </UtilityStoreProvider>
        </ThemeProviderWithContext>
      </MemoryRouter>
    </QueryClientProvider>,
  );
};

const press = (name: string, role = 'button') => userEvent.click(screen.getByRole(role, { name }));
const saved = () =>
  desktop.invoke.mock.calls.flatMap(([channel, call]) => (channel === 'upsertUserSetting' ? [call] : []));

beforeEach(() => {
  vi.clearAllMocks();
  panel.mounted = 0;
  isRefused = false;
  vi.stubGlobal('location', { ...location, reload });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  applyDeploymentSettings({
    model: { storeHashKey: '0123456789ABCDEF0123' },
    logging: {},
    app: {},
  } as DeploymentSettings);
  setLocalStorageData(storedAccessToken, 'token');
  setLocalStorageData(storedTimeBasedEntryRules, []);
  desktop = openDesktop({ upsertUserSetting: answer({}), userLogout: answer({}) });
});

afterEach(() => {
  cleanup();
  desktop.close();
  clearAllLocalStorageData();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

describe('the switch between paper and live trading', () => {
  it('goes live with the whole record, and without the rules of paper trading', async () => {
    open(1, [{ id: 1 }]);
    changeMtmRecord(cache, 'SL', { value: '5000' });
    changeAtmLevel(cache, 'SL', { value: '180' });
    writeAutoDeltaRule(cache, { maxCount: '20' } as AutoDeltaRule);
    writeSpotLevel(cache, 42, {
      value: '24600',
      qty: '1',
      instrumentId: 42,
      type: 'SL',
      instrument: 'NIFTY',
    });
    await press('Paper Trade', 'switch');
    await waitFor(() => expect(reload).toHaveBeenCalledOnce());
    expect(saved()).toEqual([
      {
        reqPayload: {
          isPaperMode: 0,
          hedge_interval: 4,
          predefined_mtm_sl: null,
          predefined_mtm_target: null,
        },
        authToken: 'token',
      },
    ]);
    expect(storedMtmRecord('SL')?.value).toBeNull();
    expect(getStoredValue(storedTimeBasedEntryRules)).toBeNull();
    expect(getStoredValue(storedAtmSlTarget('SL'))).toBeNull();
    expect(getStoredValue(storedAutoDeltaRule)).toBeNull();
    expect(getStoredValue(storedSpotWiseSlTarget)).toBeNull();
  });

  it('ends the live MTM limit at once, and names it on each live page until the trader has read it', async () => {
    const NOTICE = /^The switch to paper trading has ended 1 MTM limit\./;
    const next = (isPaperMode: number, user = 7) => {
      window.dispatchEvent(new Event('pagehide'));
      cleanup();
      userId = user;
      setLocalStorageData(storedAccessToken, 'token');
      open(isPaperMode, [{ id: 1 }]);
    };
    open(0, [{ id: 1 }]);
    cache.setQueryData(primaryBrokerKey, { id: 1 } as BrokerAccount);
    cache.setQueryData(positionsStoryKey(1), { data: [{ instrumentId: 42, netQuantity: -65 }] } as never);
    changeMtmRecord(cache, 'SL', { value: '-5000' });
    await press('Paper Trade', 'switch');
    await press('Switch');
    await waitFor(() => expect(reload).toHaveBeenCalledOnce());
    expect(saved()).toMatchObject([{ reqPayload: { isPaperMode: 1, predefined_mtm_sl: null } }]);
    expect(storedMtmRecord('SL')?.value).toBeNull();

    next(1);
    forgetUser(cache);
    for (const _ of ['first', 'reloaded']) {
      next(0, 8);
      next(0);
      await screen.findByText(NOTICE);
    }
    await press('Close');
    next(0);
    await expect(screen.findByText(NOTICE, {}, { timeout: 100 })).rejects.toThrow();
  });

  it('needs an account to go live, and leads to where one is added', async () => {
    open(1);
    await press('Paper Trade', 'switch');
    await screen.findByText('Please add broker credentials or broker credentials are invalid');
    expect((await screen.findByRole('tab', { name: 'Broker' })).ariaSelected).toBe('true');
    expect(saved()).toEqual([]);
  });

  it('changes nothing when the change cannot be saved, and says so', async () => {
    isRefused = true;
    open(0);
    await press('Paper Trade', 'switch');
    await screen.findByText(/^Save Settings failed\./);
    expect(reload).not.toHaveBeenCalled();
    expect(getStoredValue(storedTimeBasedEntryRules)).toEqual([]);
  });
});

it.each([false, true])('signs out on this machine, refused by the service: %s', async (refused) => {
  isRefused = refused;
  open(0);
  await press('Settings');
  await press('Logout', 'tab');
  await waitFor(() => expect(reload).toHaveBeenCalledOnce());
  expect(desktop.invoke).toHaveBeenCalledWith('userLogout', 'token');
  expect(raiseResetKey).toHaveBeenCalledTimes(refused ? 0 : 1);
  expect(getStoredValue(storedAccessToken)).toBeNull();
  expect(cache.getQueryData(userSettingsKey)).toBeFalsy();
  await waitFor(() => expect(document.querySelector('output')?.textContent).toBe('/login'));
});

it.each([
  ['Paper Trade', 'switch', 'Switch'],
  ['Logout', 'tab', 'Logout'],
])('asks before "%s" ends a stop loss of an open position', async (name, role, confirmLabel) => {
  open(1, [{ id: 1 }]);
  cache.setQueryData(primaryBrokerKey, { id: -1 } as BrokerAccount);
  cache.setQueryData(positionsStoryKey(-1), { data: [{ instrumentId: 42, netQuantity: -65 }] } as never);
  writeSlTarget(cache, 'sl', 42, { value: '150', trailing: false, isManual: true, qty: null });
  if (role === 'tab') await press('Settings');
  await press(name, role);
  await screen.findByText('Positions are open, and this ends 1 stop loss.');
  await press('Cancel');
  expect(reload).not.toHaveBeenCalled();
  expect(readSlTarget(cache, 'sl', 42)?.value).toBe('150');

  await waitFor(() => expect(screen.queryByText(/^Positions are open/)).toBeNull());
  await press(name, role);
  await press(confirmLabel);
  await waitFor(() => expect(reload).toHaveBeenCalledOnce());
});

it('closes the settings when the page changes', async () => {
  open(0);
  await press('Settings');
  expect(screen.getByRole('tab', { name: 'Setting' })).toBeTruthy();
  act(() => void goTo('/elsewhere'));
  await waitFor(() => expect(screen.queryByRole('tab', { name: 'Setting' })).toBeNull());
  expect(screen.queryByRole('button', { name: 'Refresh' })).toBeNull();
});

it('has one panel, which goes on in a narrow window while its drawer is shut', async () => {
  open(0, [], 800);
  const shown = await screen.findByText('NIFTY');
  await press('Open instruments panel');
  expect(shown.closest('.MuiDrawer-paper')).toBeTruthy();
  await userEvent.keyboard('{Escape}');
  await waitFor(() => expect(shown.closest('[aria-hidden=true]')).toBeTruthy());
  expect(panel.mounted).toBe(1);
});
