// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { forgetSessions, isBeingLoggedIn, isSessionUnsaved } from '../../execution/page';
import { brokerAccountsKey, pause } from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { writeSlTarget } from '../../orderupdates/page';
import { useSyncBrokerSlOrders } from '../../rules/page';
import { LOT, notices, openFamilyPage, option, signInFamily, trade } from '../../rules/testing/familyPage';
import { showNoticesOfLastPage } from '../../ui/page';
import { useAccountChanges } from './useAccountChanges';
import { useCredentials } from './useCredentials';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

const CALL = option('CE', 24_500);

let sandbox: Sandbox;
let primary: TradingAccount;
let page: Awaited<ReturnType<typeof openFamilyPage>>;
const hands = {} as ReturnType<typeof useAccountChanges> &
  Pick<ReturnType<typeof useCredentials>, 'logInAgain'> & { sync: () => Promise<void> };
const reload = vi.fn();

const Hands = () => {
  Object.assign(
    hands,
    useAccountChanges((request) => request),
    useCredentials((request) => request),
    { sync: useSyncBrokerSlOrders() },
  );
  return null;
};

beforeEach(async () => {
  vi.clearAllMocks();
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  sandbox = await startSandbox();
  primary = sandbox.exchange.open('xts', { clientCode: 'HEAD' });
});
afterEach(async () => {
  page.close();
  forgetSessions();
  sessionStorage.clear();
  clearAllLocalStorageData();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const waiting = () => primary.orders.filter(({ status }) => status === 'waiting');

it('keeps no session from being saved with that of an account that has been deleted', async () => {
  const user = await signInFamily(sandbox, [primary, sandbox.exchange.open('xts')]);
  page = await openFamilyPage(sandbox, user.accounts, { children: <Hands /> });
  const [head, son] = user.accounts;
  sandbox.faults.set('pavona', { kind: 'refuse', on: 'upsert-multiple', status: 502 });
  await page.hands.logInAccount(son!);
  await hands.confirmDeleteBroker(son!);
  sandbox.faults.clear();
  await page.hands.logInAccount(head!);
  expect([head, son].map((account) => isSessionUnsaved(account!))).toEqual([false, false]);
});

it('leaves an account off that is switched off while the session of another is being saved', async () => {
  const user = await signInFamily(sandbox, [primary, sandbox.exchange.open('xts')]);
  page = await openFamilyPage(sandbox, user.accounts, { children: <Hands /> });
  const [head, son] = user.accounts;
  sandbox.faults.set('pavona', { kind: 'late', on: 'upsert-multiple', delay: 1500 });
  const login = page.hands.logInAccount(head!);
  await vi.waitUntil(() => isSessionUnsaved(head!) && !isBeingLoggedIn(head!));
  await pause(300);
  await hands.change({ id: son!.id, copyTradeStatus: 0 });
  await login;
  expect(page.cache.getQueryData(brokerAccountsKey)?.data[1]?.copyTradeStatus).toBe(0);
});

it('leaves an account off that is switched off while a token of another is being saved', async () => {
  const user = await signInFamily(sandbox, [primary, sandbox.exchange.open('xts')]);
  page = await openFamilyPage(sandbox, user.accounts, { children: <Hands /> });
  const [head, son] = user.accounts;
  const savedHead = () => sandbox.accountService.store.byEmail(user.email)?.accounts[0];
  sandbox.faults.set('pavona', { kind: 'late', on: 'POST', delay: 1500 });
  hands.logInAgain(head!);
  await vi.waitUntil(() => savedHead()?.token?.interactive_token !== head!.token?.interactive_token);
  await hands.change({ id: son!.id, copyTradeStatus: 0 });
  expect(notices()).toEqual([]);
  await vi.waitUntil(() => notices().length > 0, 5000);
  expect(page.cache.getQueryData(brokerAccountsKey)?.data[1]?.copyTradeStatus).toBe(0);
});

it('takes over with the token of one account that another computer has switched off the other', async () => {
  const user = await signInFamily(sandbox, [primary, sandbox.exchange.open('xts')]);
  page = await openFamilyPage(sandbox, user.accounts, { children: <Hands /> });
  const saved = sandbox.accountService.store.byEmail(user.email)!;
  const accounts = saved.accounts.map((one, place) => (place ? { ...one, copyTradeStatus: 0 } : one));
  sandbox.accountService.store.save({ id: saved.id, accounts });
  sandbox.faults.set('pavona', { kind: 'late', on: 'POST', delay: 500 });
  hands.logInAgain(user.accounts[0]!);
  await vi.waitUntil(() => notices().length > 0, 5000);
  expect(page.cache.getQueryData(brokerAccountsKey)?.data[1]?.copyTradeStatus).toBe(0);
});

/** A trader who has sold a call, with or without a stop order at his broker, and another account. */
const open = async (stopLoss: number | null) => {
  trade(primary, CALL, -2);
  const user = await signInFamily(sandbox, [primary, sandbox.exchange.open('Kambala')]);
  page = await openFamilyPage(sandbox, user.accounts, {
    settings: { isNetWise: 1, sl_broker: 1 },
    children: <Hands />,
  });
  const id = Number(sandbox.market.contract(CALL)!.ids.xts);
  writeSlTarget(page.cache, 'sl', id, { value: stopLoss, isManual: true, qty: '1 E' });
  await hands.sync();
  await vi.waitUntil(() => waiting().length === (stopLoss ? 1 : 0));
  vi.stubGlobal('location', { ...location, reload });
  return {
    accounts: () => sandbox.accountService.store.byEmail(user.email)!.accounts,
    roles: () => sandbox.accountService.store.byEmail(user.email)!.accounts.map(({ role }) => role),
    makePrimary: () => hands.confirmMakePrimaryBroker(user.accounts[1]!),
  };
};

it('takes the stop orders back first, and tells the next page of the stop losses', async () => {
  const { makePrimary, roles } = await open(900);
  sandbox.faults.set('pavona', { kind: 'late', on: 'makePrimary', delay: 500 });
  const change = makePrimary();
  await vi.waitUntil(() => roles()[1] === 'primary');
  await hands.sync();
  await change;
  expect([reload.mock.calls.length, primary.orders.map(({ status }) => status)]).toEqual([
    1,
    ['filled', 'cancelled'],
  ]);
  showNoticesOfLastPage();
  expect(notices()).toEqual(['The stop losses were cleared: another account is the primary now.']);
});

it('puts them back where the account service refuses the change', async () => {
  const { makePrimary } = await open(900);
  sandbox.faults.set('pavona', { kind: 'refuse', on: 'makePrimary' });
  await makePrimary();
  await vi.waitFor(() => expect(waiting()).toMatchObject([{ side: 'BUY', quantity: 2 * LOT }]));
  expect(reload).not.toHaveBeenCalled();
});

it('is not done while one stands that cannot be cancelled', async () => {
  const { makePrimary, roles } = await open(900);
  sandbox.faults.set('xts', { kind: 'refuse', on: 'DELETE' });
  await makePrimary();
  expect(notices()).toEqual([expect.stringContaining('HEAD stays the primary')]);
  expect([roles()[0], waiting().length, reload.mock.calls.length]).toEqual(['primary', 1, 0]);
});

it('leaves the primary on where all of the family is switched off', async () => {
  const { accounts } = await open(null);
  await hands.disableFamily(accounts());
  expect(accounts().map(({ copyTradeStatus }) => copyTradeStatus)).toEqual([1, 0]);
});

it('waits for no broker that is silent, and held none', async () => {
  const { makePrimary } = await open(null);
  sandbox.faults.set('xts', { kind: 'late', delay: 120_000 });
  await makePrimary();
  expect(reload).toHaveBeenCalledOnce();
  showNoticesOfLastPage();
  expect(notices()).toEqual([]);
});
