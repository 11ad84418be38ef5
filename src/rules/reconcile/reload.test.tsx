// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { failedBrokersKey } from '../../execution';
import { isStopped } from '../../execution/page';
import { sideOrdersOf } from '../../execution/underway';
import type { BrokerAccount, UserSettings } from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import {
  LOT,
  notices,
  openFamilyPage,
  option,
  shortenWaits,
  signInFamily,
  trade,
} from '../testing/familyPage';
import { legFor } from './corrections';
import { accountById } from './family';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));

const CALL = option('CE', 24_500);

let sandbox: Sandbox;
let primary: TradingAccount;
/** The family account, with the id 2. */
let member: TradingAccount;
let accounts: BrokerAccount[];
let page: Awaited<ReturnType<typeof openFamilyPage>>;

beforeEach(async () => {
  vi.clearAllMocks();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  sandbox = await startSandbox();
  primary = sandbox.exchange.open('Zerodha', { clientCode: 'HEAD' });
  member = sandbox.exchange.open('Kambala', { clientCode: 'SON' });
});
afterEach(async () => {
  dispatchEvent(new Event('pagehide'));
  page.close();
  clearAllLocalStorageData();
  sessionStorage.clear();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const open = async (settings: UserSettings = {}) => {
  page = await openFamilyPage(sandbox, accounts, { settings });
};
const reload = async () => {
  dispatchEvent(new Event('pagehide'));
  page.close();
  vi.clearAllMocks();
  await open();
};
const signIn = async (fields: Partial<BrokerAccount> = {}) => {
  ({ accounts } = await signInFamily(sandbox, [primary, member], (place) => (place ? fields : {})));
};
const account = () => accountById(page.cache, 2)!;
const failed = () => page.cache.getQueryData(failedBrokersKey)!;
const exitByPrimary = (lots: number) =>
  page.hands.placeLegs({ orders: [{ ...legFor(CALL, lots * LOT), isExit: true }] });

it('a safe exit that a reload cuts off waits for the user, and the account stays stopped', async () => {
  trade(member, CALL, -2);
  member.depth = 0;
  await signIn();
  await open();
  page.hands.executeSafeExit(account());
  await vi.waitUntil(() => member.orders.length === 2);
  await reload();
  expect([failed().map(({ broker, details }) => [broker.id, details]), isStopped(page.cache, 2)]).toEqual([
    [[2, undefined]],
    true,
  ]);

  member.depth = Number.POSITIVE_INFINITY;
  member.matchAll();
  shortenWaits();
  page.hands.handleManualRetry(account());
  await vi.waitUntil(() => !isStopped(page.cache, 2));
  expect([member.holdings(), member.orders.length, account().copyTradeStatus, failed()]).toEqual([
    {},
    2,
    0,
    [],
  ]);
});

it("the primary's exits reach a stopped account while its safe exit does not run, and its entries do not", async () => {
  trade(primary, CALL, -2);
  trade(member, CALL, -2);
  await signIn();
  await open();
  sandbox.faults.set('kambala', { kind: 'refuse', on: 'PlaceOrder' });
  page.hands.executeSafeExit(account());
  await reload();
  sandbox.faults.clear();
  await page.hands.placeLegs({ orders: [legFor(CALL, -LOT)] });
  expect(member.holdings()).toEqual({ [CALL]: -2 * LOT });
  await exitByPrimary(3);
  await vi.waitUntil(() => !primary.holdings()[CALL]);
  await vi.waitFor(() => expect(member.holdings()).toEqual({}));
});

it('what had not left of an exit that the primary has carried out is gone on with', async () => {
  for (const client of [primary, member]) for (const lots of [-20, -20, -20]) trade(client, CALL, lots);
  await signIn({ rate_limit: 1 });
  await open();
  void exitByPrimary(60);
  await vi.waitUntil(() => sideOrdersOf(page.cache, 2, CALL, 'BUY').unansweredExits === 2145);
  await vi.waitUntil(() => !primary.holdings()[CALL]);
  await reload();
  await vi.waitFor(() => expect(member.holdings()).toEqual({}), 20_000);
});

it('names an exit that the family was to copy from its fill', async () => {
  primary = sandbox.exchange.open('xts', { clientCode: 'HEAD' });
  for (const client of [primary, member]) trade(client, CALL, -2);
  await signIn();
  accounts[0]!.isDirectCopy = 1;
  await open();
  primary.depth = 0;
  await exitByPrimary(2);
  await reload();
  await vi.waitFor(
    () => expect(notices().join()).toMatch(new RegExp(`HEAD.*${CALL} may still be open`)),
    20_000,
  );
});
