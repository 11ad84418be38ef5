// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  storedAccessToken,
  userSettingsKey,
  xtsMarketSessionKey,
} from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { logInfo } from '../../shell/logging/page';
import { accountSlTargetKey } from '../keys';
import {
  createBroker,
  getPrimaryBrokerFromBrokerData,
  loadBrokerAccounts,
  updateBrokerCredentials,
} from './brokerAccounts';

vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn() }));

const account = (id: number, more: Partial<BrokerAccount> = {}): BrokerAccount => ({
  id,
  brokerName: 'xts',
  brokerServer: `server ${id}`,
  sl: -id,
  target: id,
  token: { interactive_token: `token ${id}` },
  ...more,
});

let cache: QueryClient;
const invoke = vi.fn();

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  globalThis.ipcBridge = { invoke } as unknown as IpcBridge;
  setLocalStorageData(storedAccessToken, 'user-token');
  cache = new QueryClient();
  invoke.mockReset();
  vi.mocked(logInfo).mockClear();
});

afterEach(() => {
  clearAllLocalStorageData();
  globalThis.ipcBridge = undefined;
});

describe('loading the accounts', () => {
  it('keeps the limits of each account', async () => {
    invoke.mockResolvedValue({ data: { data: [account(7), account(8)] } });
    expect((await loadBrokerAccounts(cache))?.data).toHaveLength(2);
    expect(invoke).toHaveBeenCalledWith('fetchBrokerCredentials', 'user-token');
    expect(cache.getQueryData(accountSlTargetKey(8))).toEqual({ sl: -8, target: 8 });
  });

  it('does without a request when nobody is signed in', async () => {
    setLocalStorageData(storedAccessToken, null);
    expect(await loadBrokerAccounts(cache)).toBeNull();
    expect(invoke).not.toHaveBeenCalled();
  });

  it('takes a reply without a list for a failure, not for a user without accounts', async () => {
    invoke.mockResolvedValue({ data: '<html>Bad gateway</html>' });
    await expect(loadBrokerAccounts(cache)).rejects.toThrow('without a list of accounts');
  });
});

describe('the primary account', () => {
  it.each([
    [
      'the first one marked',
      [account(1), account(2, { role: 'primary' }), account(3, { role: 'primary' })],
      2,
    ],
    ['the first one when none is marked', [account(4), account(5)], 4],
  ])('is %s', (_which, list, id) => {
    const primary = getPrimaryBrokerFromBrokerData(list, cache);
    expect(primary).toMatchObject({ id, masterId: id });
    expect(cache.getQueryData(brokerAccountsKey)?.data).toHaveLength(list.length);
    expect(cache.getQueryData(xtsMarketSessionKey)).toMatchObject({
      interactive_token: `token ${id}`,
      access_token: 'user-token',
    });
  });

  it('trades on paper in paper mode, in the cached list too', () => {
    cache.setQueryData(userSettingsKey, { isPaperMode: '1' });
    const list = [account(11), account(12, { role: 'primary', token: null })];
    const onPaper = { id: -1, masterId: 12, isPaperTrade: true, tempName: 'PaperTrade', brokerName: 'xts' };
    expect(getPrimaryBrokerFromBrokerData(list, cache, false)).toMatchObject({
      ...onPaper,
      token: { access_token: 'user-token' },
    });
    expect(cache.getQueryData(brokerAccountsKey)?.data[1]).toMatchObject(onPaper);
    expect(cache.getQueryData(accountSlTargetKey(12))).toEqual({ sl: -12, target: 12 });
    expect(cache.getQueryData(xtsMarketSessionKey)).toBeUndefined();
    expect(list[1]?.id).toBe(12);
  });

  it('is never chosen from nothing', () => {
    cache.setQueryData(brokerAccountsKey, { data: [account(1)] });
    expect(() => getPrimaryBrokerFromBrokerData([], cache)).toThrow();
    expect(cache.getQueryData(brokerAccountsKey)?.data).toHaveLength(1);
  });
});

describe('the log', () => {
  const lines = () => vi.mocked(logInfo).mock.calls.map(([text, context]) => [text, context ?? {}]);

  it('names the account of each change once, however often the list is read', () => {
    const before = [
      account(1, { role: 'primary', copyTradeStatus: 1 }),
      account(2, { tag: 'Sunil', copyTradeStatus: 1, multiplier: 1 }),
      account(3, { tag: 'Half', copyTradeStatus: 0, multiplier: 0.5, nifty_multiplier: null }),
    ];
    cache.setQueryData(userSettingsKey, { isPaperMode: '1' });
    cache.setQueryData(brokerAccountsKey, { data: before });
    const change = (id: number, fields: Partial<BrokerAccount>) => {
      const list = cache.getQueryData(brokerAccountsKey)!.data;
      getPrimaryBrokerFromBrokerData(
        list.map((each) => (each.id === id ? { ...each, ...fields } : each)),
        cache,
      );
    };
    change(2, { copyTradeStatus: 0 });
    change(2, { sl: -100 });
    change(3, { copyTradeStatus: 1, multiplier: 1, nifty_multiplier: 0 });
    // The accounts are read anew before the answer to a change has come.
    const data = [before[0]!, before[1]!, account(3, { tag: 'Half', copyTradeStatus: 1, multiplier: 2 })];
    cache.setQueryData(brokerAccountsKey, { data });
    getPrimaryBrokerFromBrokerData(data, cache);
    expect(lines()).toEqual([
      ['Copying switched off for Sunil', {}],
      ['Copying switched on for Half', {}],
      ['Multiplier changed for Half', { multiplier: { from: 0.5, to: 1 } }],
      ['Copying switched on for Sunil', {}],
      ['Multiplier changed for Half', { multiplier: { from: 1, to: 2 } }],
    ]);
  });
});

describe('an answer that others have overtaken', () => {
  /** The accounts at the service. Each answer lists them as they were when the page asked. */
  let saved: BrokerAccount[];
  let requests: Promise<{ data?: BrokerAccount[] } | null>[];
  let answers: (() => void)[];

  const turn = (id: number, copyTradeStatus: number) =>
    updateBrokerCredentials({ id, copyTradeStatus }, cache);

  beforeEach(() => {
    saved = [account(7), account(8), account(9)].map((each) => ({ ...each, copyTradeStatus: 1 }));
    cache.setQueryData(brokerAccountsKey, { data: saved });
    answers = [];
    invoke.mockImplementation((_, { reqPayload }) => {
      saved = saved.map((each) => (each.id === reqPayload?.id ? { ...each, ...reqPayload } : each));
      const reply = { data: { data: saved } };
      return new Promise((answer) => answers.push(() => answer(reply)));
    });
  });

  /** Answers the request, and at once whatever the page then asks. Gives who copies on this page. */
  const take = async (place: number) => {
    invoke.mockImplementation(async () => ({ data: { data: saved } }));
    answers[place]!();
    getPrimaryBrokerFromBrokerData((await requests[place])!.data!, cache);
    return cache.getQueryData(brokerAccountsKey)!.data.map(({ copyTradeStatus }) => copyTradeStatus);
  };

  it('switches no other account on again', async () => {
    requests = [turn(8, 0), turn(9, 0)];
    await take(1);
    expect(await take(0)).toEqual([1, 0, 0]);
  });

  it('brings no deleted account back', async () => {
    requests = [turn(9, 0)];
    saved = saved.toSpliced(1, 1);
    getPrimaryBrokerFromBrokerData(saved, cache);
    expect(await take(0)).toEqual([1, 0]);
  });

  it('undoes no change when it was only read', async () => {
    requests = [loadBrokerAccounts(cache), turn(8, 0)];
    await take(1);
    expect(await take(0)).toEqual([1, 0, 1]);
  });

  it.each([
    { last: 0, first: 1 },
    { last: 1, first: 0 },
  ])('leaves an account as the service has kept it: %j', async ({ first, last }) => {
    requests = [turn(8, 0), turn(8, 1)];
    await take(first);
    expect(await take(last)).toEqual([1, 1, 1]);
  });
});

it('fails with what the account service says in place of a list', async () => {
  invoke.mockResolvedValue({ data: { data: { message: 'This account is locked' } } });
  const change = updateBrokerCredentials({ id: 7, multiplier: 2 }, cache);
  await expect(change).rejects.toThrow('This account is locked');
});

describe('a new account', () => {
  it('answers the refused login of a new account and saves nothing', async () => {
    const refusal = { isError: true, message: 'Wrong password' };
    invoke.mockResolvedValue(refusal);
    expect(await createBroker({ brokerServer: 'XTS-Other' }, cache)).toEqual(refusal);
    expect(invoke).toHaveBeenCalledOnce();
  });

  it('does not switch an account on again that was switched off during its login', async () => {
    const copying = account(7, { copyTradeStatus: 1, multiplier: 2 });
    cache.setQueryData(brokerAccountsKey, { data: [copying] });
    invoke.mockImplementation(async () => {
      cache.setQueryData(brokerAccountsKey, { data: [{ ...copying, copyTradeStatus: 0, multiplier: 1 }] });
      return { data: {}, token_Data: {} };
    });
    await createBroker({ ...copying, tag: 'Typed' }, cache);
    expect(invoke.mock.lastCall?.[1].reqPayload.data).toMatchObject({
      tag: 'Typed',
      copyTradeStatus: 0,
      multiplier: 1,
    });
  });
});
