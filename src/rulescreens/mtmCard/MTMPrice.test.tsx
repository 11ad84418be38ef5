// @vitest-environment jsdom
import { act, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { demoUsers, type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { pause, positionsStoryKey, primaryBrokerKey, storedAccessToken } from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import { slTargetKey } from '../../orderupdates';
import { writeSlTarget } from '../../orderupdates/page';
import { InteractiveTestWorker } from '../../orderupdates/testing/port';
import { isExitTriggredKey, mtmSlTargetKey } from '../../rules';
import { changeMtmRecord, saveLastStep } from '../../rules/page';
import { openRulesPage } from '../../rules/testing/rulesPage';
import { accountService } from '../../shell/account';
import { askAccountService, upsertUserSettings } from '../../shell/account/page';
import { MTMPrice } from './MTMPrice';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

const OPTION = 'NIFTY 18AUG2026 CE 24500';

let sandbox: Sandbox;
let client: TradingAccount;
let page: Awaited<ReturnType<typeof openRulesPage>>;

let authToken = '';
/** The stop loss that the account service keeps. */
const savedLevel = async () =>
  (await accountService.fetchUserSettings({ authToken })).data.predefined_mtm_sl ?? null;

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  sandbox = await startSandbox();
  client = sandbox.exchange.open('xts');
  const contract = sandbox.market.contract(OPTION)!;
  client.carry(contract, -130, Math.round(sandbox.market.price(contract)));
  const settings = { isNetWise: 1, exit_all_cooldown: 1 };
  page = await openRulesPage(sandbox, client, { settings, children: <MTMPrice /> });
  const { email, password } = demoUsers[1]!;
  authToken = (await askAccountService('userLogin', { email, password }))?.access_token ?? '';
  setLocalStorageData(storedAccessToken, authToken);
  await upsertUserSettings(settings);
  await moveTo(24_490);
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  clearAllLocalStorageData();
  vi.unstubAllGlobals();
});

/** Moves the market until the card shows the gain or loss. */
const moveTo = async (NIFTY: number) => {
  sandbox.market.step({ NIFTY });
  await vi.waitFor(() => {
    act(() => page.tick());
    expect(page.text()).toMatch(NIFTY < 24_500 ? /MTM :[\d,.]*[1-9]/ : /MTM :-/);
  });
};

/** Gives the account service time to store what it has been told. */
const answered = () => pause(1000);

test('an MTM that is not known does not pass for 0', async () => {
  const story = positionsStoryKey(page.cache.getQueryData(primaryBrokerKey)!.id);
  const [row] = page.cache.getQueryData(story)!.data;
  page.cache.setQueryData(story, { data: [{ ...row!, marketFeedId: 0 }] });
  await vi.waitFor(() => {
    act(() => page.tick());
    expect(page.text()).toContain('MTM :–');
  });
  // The level may have been passed long ago, and would close everything once the MTM is known.
  await userEvent.setup().type(screen.getByRole('textbox', { name: 'Target' }), '500{Enter}');
  await vi.waitFor(() => expect(page.text()).toContain('Current MTM not available'));
  expect(page.cache.getQueryData(mtmSlTargetKey('Target'))?.value ?? null).toBeNull();
});

test('a level is saved where it makes sense, and kept for the next start', async () => {
  const user = userEvent.setup();
  const field = screen.getByRole('textbox', { name: 'SL' });
  await user.type(field, '9,00,000{Enter}');
  expect(page.text()).toContain('SL should be less then current MTM');
  await vi.waitFor(() => expect(field).toHaveProperty('value', ''));
  expect(field.getAttribute('aria-invalid')).toBe('true');

  await user.type(field, '-5,000{Enter}');
  await vi.waitFor(() => expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBe('-5000'));
  expect(await savedLevel()).toBe(-5000);
  expect(field).toHaveProperty('value', '-5000');

  await user.type(field, '7{Escape}');
  expect(field).toHaveProperty('value', '-5000');
  // Choosing another action changes neither the level nor the high from which it trails.
  changeMtmRecord(page.cache, 'SL', { highestMtmSeen: 99_000 });
  screen.getByRole('combobox', { name: 'SL action' }).focus();
  await user.keyboard('{Enter}{ArrowDown}{Enter}');
  await answered();
  const record = page.cache.getQueryData(mtmSlTargetKey('SL'));
  expect(record).toMatchObject({ value: '-5000', qty: '0.75', highestMtmSeen: 99_000 });

  await user.click(screen.getByRole('button', { name: 'Clear SL' }));
  await vi.waitFor(() => expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBeNull());
  expect(await savedLevel()).toBeNull();
});

test('what is typed after a click, a refused level or Escape stands alone', async () => {
  const user = userEvent.setup();
  const field = screen.getByRole('textbox', { name: 'Target' });
  const target = () => page.cache.getQueryData(mtmSlTargetKey('Target'))?.value;
  await user.type(field, '50000{Enter}');
  await vi.waitFor(() => expect(target()).toBe('50000'));
  await user.clear(field);
  await user.type(field, '-90000{Enter}');
  await vi.waitFor(() => expect(field).toHaveProperty('value', '50000'));
  await user.keyboard('6');
  expect(field).toHaveProperty('value', '6');
  await user.keyboard('{Escape}70000{Enter}');
  await vi.waitFor(() => expect(target()).not.toBe('50000'));
  expect(target()).toBe('70000');
  await user.click(field);
  await user.keyboard('90000{Enter}');
  await vi.waitFor(() => expect(target()).not.toBe('70000'));
  expect(target()).toBe('90000');
});

test('a level that is cleared while it is being saved is none', async () => {
  const waiting: (() => void)[] = [];
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (...call: Parameters<typeof fetch>) => {
    if (String(call[0]).includes('/settings/upsert')) await new Promise<void>((go) => waiting.push(go));
    return fetch(...call);
  });
  const user = userEvent.setup();
  const field = screen.getByRole('textbox', { name: 'SL' });
  await user.type(field, '-5000{Enter}');
  await user.click(screen.getByRole('button', { name: 'Clear SL' }));
  waiting[0]!();
  await vi.waitFor(() => expect(waiting).toHaveLength(2));
  await user.type(field, '-6');
  waiting[1]!();
  await vi.waitUntil(() => page.cache.getQueryData(mtmSlTargetKey('SL'))?.value === null);
  await answered();
  expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBeNull();
  expect(field).toHaveProperty('value', '-6');
});

describe('a trailing stop loss', () => {
  const trailFrom = (value: string) =>
    act(() => changeMtmRecord(page.cache, 'SL', { value, isManual: true, trailing: true }));
  const record = () => page.cache.getQueryData(mtmSlTargetKey('SL'));
  const stopLoss = () => Number(record()?.value);
  /** Gains twice, and waits in between: the first gain only anchors the stop loss, and so would two gains at once. */
  const gainTwice = async () => {
    for (const NIFTY of [24_480, 24_470]) {
      const high = record()?.highestMtmSeen;
      await moveTo(NIFTY);
      await vi.waitUntil(() => record()?.highestMtmSeen !== high);
    }
  };

  test('has its last step saved before the trader signs out', async () => {
    trailFrom('-9000');
    await gainTwice();
    await vi.waitFor(async () => expect(Number(await savedLevel())).toBe(stopLoss()));
    const saved = stopLoss();
    await moveTo(24_450);
    await vi.waitFor(() => expect(stopLoss()).toBeGreaterThan(saved));
    await answered();
    expect(await savedLevel()).toBe(saved);
    await saveLastStep(page.cache);
    expect(await savedLevel()).toBe(stopLoss());
  });

  test('that moves while he saves another level is not saved over it', async () => {
    trailFrom('-9000');
    sandbox.faults.set('pavona', { kind: 'late', on: '/settings/upsert', delay: 1000 });
    const user = userEvent.setup();
    await user.type(screen.getByRole('textbox', { name: 'SL' }), '{Control>}a{/Control}-5000{Enter}');
    await gainTwice();
    await vi.waitFor(() => expect(stopLoss()).toBeGreaterThan(-9000), { interval: 5 });
    await vi.waitFor(() => expect(stopLoss()).toBe(-5000), 5000);
    await pause(2500);
    expect(await savedLevel()).toBe(-5000);
  });
});

test('a reached stop loss closes everything once, and with it every other rule', async () => {
  const id = Number(sandbox.market.contract(OPTION)!.ids.xts);
  sandbox.faults.set('xts', { kind: 'late', on: 'POST /xts/interactive/orders', delay: 400 });
  const user = userEvent.setup();
  await user.type(screen.getByRole('textbox', { name: 'SL' }), '-1000{Enter}');
  await vi.waitFor(() => expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBe('-1000'));
  act(() => writeSlTarget(page.cache, 'sl', id, { value: 9000 }));

  // The flag is up for a second only.
  let wasFlagUp = false;
  page.cache.getQueryCache().subscribe(() => {
    wasFlagUp ||= page.cache.getQueryData(isExitTriggredKey) === true;
  });

  await moveTo(24_700);
  await vi.waitUntil(() => wasFlagUp);
  for (const NIFTY of [24_710, 24_720, 24_730]) await moveTo(NIFTY);
  await vi.waitFor(() => {
    expect(page.text()).toContain('MTM SL reached');
    expect(client.holdings()).toEqual({});
  });
  expect(client.orders.map(({ side, quantity }) => `${side} ${quantity}`)).toEqual(['BUY 130']);
  expect(page.cache.getQueryData(slTargetKey('sl', id))?.data.value ?? null).toBeNull();
  await vi.waitFor(async () => expect(await savedLevel()).toBeNull());
  await vi.waitFor(() => expect(page.cache.getQueryData(isExitTriggredKey)).toBe(false));
});

test('a reached stop loss is named though the account service cannot save that it has ended', async () => {
  await userEvent.setup().type(screen.getByRole('textbox', { name: 'SL' }), '-1000{Enter}');
  await vi.waitFor(() => expect(levels()[0]).toBe('-1000'));
  sandbox.faults.set('pavona', { kind: 'refuse', on: '/settings/upsert' });
  await moveTo(24_700);
  await vi.waitFor(() => expect(page.text()).toContain('MTM SL reached'));
});

test('a level that is being saved while another one is reached does not close the positions again', async () => {
  const user = userEvent.setup();
  const field = screen.getByRole('textbox', { name: 'SL' });
  await user.type(field, '-1000{Enter}');
  await vi.waitFor(() => expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBe('-1000'));

  sandbox.faults.set('pavona', { kind: 'late', on: '/settings/upsert', delay: 500 });
  sandbox.faults.set('xts', { kind: 'late', on: 'POST /xts/interactive/orders', delay: 3000 });
  client.depth = 0;
  await user.clear(field);
  await user.type(field, '-2000{Enter}');
  await moveTo(24_700);
  await vi.waitFor(() => expect(client.orders).toHaveLength(1));
  await pause(1500);
  await moveTo(24_750);
  expect(client.orders).toHaveLength(1);
  client.depth = Number.POSITIVE_INFINITY;
  await moveTo(24_760);
  await vi.waitFor(async () => expect(await savedLevel()).toBeNull(), 20_000);
  expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBeNull();
  expect(client.orders).toHaveLength(1);
});

test.each([
  { kind: 'late' as const, delay: 1000 },
  { kind: 'refuse' as const, times: 3 },
])('a position that its own stop loss is closing is closed once ($kind)', async (fault) => {
  const user = userEvent.setup();
  await user.type(screen.getByRole('textbox', { name: 'SL' }), '-1000{Enter}');
  await vi.waitFor(() => expect(page.cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBe('-1000'));
  const contract = sandbox.market.contract(OPTION)!;
  const stopLoss = { value: sandbox.market.price(contract) + 10, qty: '1 E' };
  act(() => writeSlTarget(page.cache, 'sl', Number(contract.ids.xts), stopLoss));

  sandbox.faults.set('xts', { ...fault, on: 'POST /xts/interactive/orders' });
  await moveTo(24_700);
  await vi.waitFor(() => expect(page.text()).toContain('MTM SL reached'));
  await vi.waitFor(() => expect(client.holdings()).toEqual({}));
  await pause(1500);
  expect(client.orders.map(({ side, quantity }) => `${side} ${quantity}`)).toEqual(['BUY 130']);
});

const levels = () =>
  (['SL', 'Target'] as const).map((kind) => page.cache.getQueryData(mtmSlTargetKey(kind))?.value);
const ordered = () => client.orders.map(({ side, quantity }) => `${side} ${quantity}`);

test('a target that exits a part leaves the stop loss, also for the next start', async () => {
  const user = userEvent.setup();
  await user.type(screen.getByRole('textbox', { name: 'SL' }), '-90000{Enter}');
  await user.type(screen.getByRole('textbox', { name: 'Target' }), '3000{Enter}');
  await vi.waitFor(() => expect(levels()).toEqual(['-90000', '3000']));
  act(() => changeMtmRecord(page.cache, 'Target', { qty: '0.5' }));
  await moveTo(24_300);
  await vi.waitFor(() => expect(page.text()).toContain('MTM Target reached'));
  expect(ordered()).toEqual(['BUY 65']);
  expect(levels()).toEqual(['-90000', null]);
  expect(await savedLevel()).toBe(-90_000);
});

test('a refused exit leaves every stop loss, and the exits by hand', async () => {
  const id = Number(sandbox.market.contract(OPTION)!.ids.xts);
  const user = userEvent.setup();
  await user.type(screen.getByRole('textbox', { name: 'SL' }), '-1000{Enter}');
  await vi.waitFor(() => expect(levels()[0]).toBe('-1000'));
  act(() => writeSlTarget(page.cache, 'sl', id, { value: 9000, qty: '1 Away1' }));
  sandbox.faults.set('xts', { kind: 'refuse', on: 'POST /xts/interactive/orders', times: 40 });
  await moveTo(24_700);
  await vi.waitFor(
    () => expect(page.text()).toContain(`the MTM SL is passed, but the exit of ${OPTION} has failed`),
    9000,
  );
  expect(levels()[0]).toBe('-1000');
  expect(page.cache.getQueryData(slTargetKey('sl', id))?.data).toMatchObject({ value: 9000, qty: '1 E' });
  expect(page.cache.getQueryData(isExitTriggredKey)).toBe(false);

  sandbox.faults.clear();
  await vi.waitFor(() => expect(client.holdings()).toEqual({}), 20_000);
  await vi.waitFor(() => expect(levels()).toEqual([null, null]));
});

test('a profit that was locked on an earlier day acts once it is reached anew', async () => {
  act(() => changeMtmRecord(page.cache, 'SL', { value: '4000', isManual: true }));
  await vi.waitFor(() => expect(page.text()).toContain('the MTM SL of 4000 lies above'));
  expect(ordered()).toEqual([]);
  await moveTo(24_200);
  await vi.waitFor(() => expect(page.text()).not.toContain('lies above'));
  await moveTo(24_480);
  await vi.waitFor(() => expect(ordered()).toEqual(['BUY 130']));
});
