// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { demoUsers, type Sandbox } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { accountSlTargetKey } from '../../execution';
import { accountsToLogIn } from '../../execution/page';
import {
  type BrokerAccount,
  brokerAccountsKey,
  InstrumentIntervals,
  storedAccessToken,
  xtsMarketSessionKey,
} from '../../model';
import { clearAllLocalStorageData, getUserData, setLocalStorageData } from '../../model/page';
import { userDataKey, userSettingsKey } from '../../model/user/keys';
import { readSlTarget, writeSlTarget } from '../../orderupdates/page';
import { changeMtmRecord, storedMtmRecord } from '../../rules/page';
import { askAccountService, upsertUserSettings } from '../../shell/account/page';
import { seedSettings } from '../seedSettings';
import { answerWithoutSettings } from '../testing/withoutSettings';
import { loadAccount } from './startupLoad';

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
});
afterAll(() => sandbox.stop());
afterEach(() => {
  clearAllLocalStorageData();
  sandbox.faults.clear();
});

const signIn = async (place: number) => {
  const { email, password } = demoUsers[place]!;
  const { access_token, brokercredentials } = await askAccountService('userLogin', { email, password });
  setLocalStorageData(storedAccessToken, access_token);
  return brokercredentials ?? [];
};

it('seeds settings, profile, limits and accounts, the copying ones with new sessions', async () => {
  const before = await signIn(1);
  await upsertUserSettings({ nifty_interval: '100' });
  const cache = new QueryClient();
  expect(await loadAccount(cache)).toBe('restored');
  expect(cache.getQueryData(userSettingsKey)).toMatchObject({ isPaperMode: 0 });
  expect(InstrumentIntervals.NIFTY).toBe(100);
  expect(cache.getQueryData(userDataKey)?.data.email).toBe(demoUsers[1]!.email);

  const accounts = cache.getQueryData(brokerAccountsKey)!.data;
  const isNew = ({ token }: BrokerAccount, place: number) =>
    token!.interactive_token !== before[place]!.token!.interactive_token;
  // The other copying accounts log in on their brokers' own pages.
  const renewed = accounts.filter(isNew).map(({ tag, brokerName }) => tag ?? brokerName);
  expect(renewed).toEqual(['Primary', 'Half', 'Double', 'Kotak', 'multitrade', 'Greek']);
  expect(cache.getQueryData(accountSlTargetKey(accounts[1]!.id))).toBeDefined();
  const [primary] = accounts;
  expect(cache.getQueryData(xtsMarketSessionKey)).toMatchObject({
    interactive_token: primary!.token!.interactive_token,
    market_url: primary!.MarketUrl,
    interactiveUserId: primary!.interactiveUserId,
  });
});

it('keeps the accounts as they are when no broker opens a session', async () => {
  await signIn(1);
  sandbox.faults.set('xts', { kind: 'refuse' });
  const cache = new QueryClient();
  expect(await loadAccount(cache)).toBe('restored');
  expect(cache.getQueryData(brokerAccountsKey)?.data).toHaveLength(10);
});

it('lets stop losses act only as they were meant, on paper or live, when another copy has switched the account', async () => {
  await signIn(1);
  const level = (value: string) => ({ value, trailing: false, isManual: true, qty: null });
  const begin = async (isPaperMode: number) => {
    await upsertUserSettings({ isPaperMode });
    await loadAccount(new QueryClient());
    return [readSlTarget(new QueryClient(), 'sl', 42)?.value, storedMtmRecord('SL')?.value];
  };
  await begin(0);
  writeSlTarget(new QueryClient(), 'sl', 42, level('150'));
  expect(await begin(1)).toEqual([undefined, undefined]);
  writeSlTarget(new QueryClient(), 'sl', 42, level('90'));
  changeMtmRecord(new QueryClient(), 'SL', { value: '-500' });
  sessionStorage.clear();
  expect(await begin(1)).toEqual(['90', '-500']);
  expect(Object.values(sessionStorage).join()).toContain('Live positions are not watched');
  expect(await begin(0)).toEqual(['150', undefined]);
});

it('asks for settings that do not come with the account, and opens nothing before it has them', async () => {
  await signIn(1);
  await upsertUserSettings({ isPaperMode: 1 });
  const wire = answerWithoutSettings();
  sandbox.faults.set('pavona', { kind: 'refuse', on: 'getSetting', status: 403, times: 1 });
  const cache = new QueryClient();
  expect(await loadAccount(cache)).toBe('unreachable');
  expect(getUserData().access_token).not.toBe('');
  expect(await loadAccount(cache)).toBe('restored');
  expect(cache.getQueryData(userSettingsKey)).toMatchObject({ isPaperMode: 1 });
  wire.mockRestore();
  await upsertUserSettings({ isPaperMode: 0 });
});

it('leaves the accounts of a user without any to the screens', async () => {
  await signIn(0);
  const cache = new QueryClient();
  expect(await loadAccount(cache)).toBe('seeded');
  expect(cache.getQueryData(brokerAccountsKey)).toBeUndefined();
});

it('asks nobody while nobody is signed in', async () => {
  sandbox.faults.set('pavona', { kind: 'dropRequest' });
  expect(await loadAccount(new QueryClient())).toBe('signedOut');
});

it('logs in the copying accounts that need nobody for it', () => {
  const servers = ['XTS-Morvel', 'AngleOne', 'Zerodha', 'Upstox', 'Kambala', 'XTS-NirmalBang', 'Kotak'];
  const accounts = servers.map((brokerServer) => ({ brokerServer, copyTradeStatus: 1 }) as BrokerAccount);
  const alone = { brokerServer: 'XTS-Morvel', copyTradeStatus: 0 } as BrokerAccount;
  expect(accountsToLogIn([alone, ...accounts])).toEqual([accounts[0], accounts[1], accounts[6]]);
});

it.each([
  ['100', 100],
  ['', 50],
  [0, 50],
  ['0.00', 50],
  [null, 50],
])('takes the strike interval %j as %d points', (nifty_interval, points) => {
  InstrumentIntervals.NIFTY = 50;
  seedSettings(new QueryClient(), { nifty_interval });
  expect(InstrumentIntervals.NIFTY).toBe(points);
});
