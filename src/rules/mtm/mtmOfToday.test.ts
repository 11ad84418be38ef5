// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { accountSlTargetKey, mtmKey } from '../../execution';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  followClock,
  pause,
} from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { checkAccountLimits } from '../engines/accountLimits';
import type { MtmRange } from '../records';
import { noteMtm } from './mtmOfToday';

vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(() => 'notice'),
}));

const COPY = { id: 2, interactiveUserId: 'SON', copyTradeStatus: 1 } as BrokerAccount;
const exit = vi.fn();
let cache: QueryClient;

/** What the main process keeps from one run to the next. */
const kept: Record<string, MtmRange | string> = {};
const bridge = {
  invoke: async (channel: string, accountId: number, range: MtmRange) => {
    if (channel === 'get-mtm-ranges') return { ...kept };
    kept[accountId] = range;
  },
} as unknown as IpcBridge;

const setClock = (time: string) => followClock({ time: new Date(time).getTime(), at: 0, rate: 0 });
const startPage = async () => {
  cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [COPY] });
  cache.setQueryData(accountSlTargetKey(2), { sl: 5000 });
  look(0);
  await pause(0);
};
const look = (mtm: number) => {
  cache.setQueryData(mtmKey(2), { data: mtm });
  noteMtm(cache, 2, mtm);
  checkAccountLimits(cache, exit);
  return exit.mock.calls.length;
};

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  vi.clearAllMocks();
});
afterEach(() => {
  globalThis.ipcBridge = undefined;
  followClock();
  clearAllLocalStorageData();
});

test.each([
  ['the desktop program', bridge],
  ['a plain browser', undefined],
])('%s knows a locked profit of today after a restart, and names one of yesterday', async (_, present) => {
  globalThis.ipcBridge = present;
  setClock('2026-08-10T10:00:00');
  await startPage();
  expect(look(5100)).toBe(0);

  await startPage();
  setClock('2026-08-10T15:30:00');
  expect(look(4900)).toBe(0);
  setClock('2026-08-10T15:29:59');
  expect(look(4900)).toBe(1);

  // A page that has been left open shows yesterday's MTM until the opening.
  setClock('2026-08-11T09:14:59');
  await startPage();
  expect(look(5100)).toBe(1);
  setClock('2026-08-11T09:15:00');
  expect(look(-100)).toBe(1);
  await pause(0);
  expect(look(4000)).toBe(1);
  const notices = () =>
    vi.mocked(enqueueSnackbar).mock.calls.filter(([text]) => String(text).includes('lies above'));
  expect(notices()).toHaveLength(1);
  look(5001);
  expect(closeSnackbar).toHaveBeenCalledWith('notice');
  expect(look(4999)).toBe(2);
});

test('a target on the way back from a loss of yesterday waits for one of today', async () => {
  setClock('2026-08-11T10:00:00');
  await startPage();
  cache.setQueryData(accountSlTargetKey(2), { target: -500 });
  expect(look(-100)).toBe(0);
  expect(enqueueSnackbar).toHaveBeenCalledWith(expect.stringContaining('lies below'), expect.anything());
  expect([look(-600), look(-400)]).toEqual([0, 1]);
});

test('a stop loss acts at once that is saved after the MTM has fallen below it', async () => {
  setClock('2026-08-11T09:15:02');
  await startPage();
  cache.setQueryData(accountSlTargetKey(2), {});
  expect([look(2100), look(900)]).toEqual([0, 0]);
  cache.setQueryData(accountSlTargetKey(2), { sl: 1200 });
  expect(look(900)).toBe(1);
});

test('a profit that an earlier version has locked today stays locked', async () => {
  globalThis.ipcBridge = bridge;
  kept[2] = '2026-08-11';
  setClock('2026-08-11T10:00:00');
  await startPage();
  expect(look(4900)).toBe(1);
});
