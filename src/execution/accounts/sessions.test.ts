// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  type DeploymentSettings,
  storedAccessToken,
} from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { createBroker } from './brokerAccounts';
import {
  createMultipleBrokerCredentials,
  isBeingLoggedIn,
  isLoggedInByReload,
  isSessionUnsaved,
  refusedLoginOf,
} from './sessions';

const account = (id: number): BrokerAccount => ({ id, brokerName: 'xts', brokerServer: `server ${id}` });

const invoke = vi.fn();

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  globalThis.ipcBridge = { invoke } as unknown as IpcBridge;
  setLocalStorageData(storedAccessToken, 'user-token');
  invoke.mockReset();
});

afterEach(() => {
  clearAllLocalStorageData();
  globalThis.ipcBridge = undefined;
});

const session = { user_session: {}, token_Data: { interactive_token: 'new' } };

it('saves the sessions that were opened, whatever became of the others', async () => {
  invoke.mockImplementation(async (channel: string, call: BrokerAccount) => {
    if (channel === 'createMultipleUserBroker') return { data: { data: [account(1), account(2)] } };
    if (call.id === 2) return { isError: true, message: 'Wrong password' };
    if (call.id === 3) throw new Error('timeout');
    return session;
  });
  const accounts = [account(1), account(2), account(3), account(4)];
  expect(await createMultipleBrokerCredentials(accounts)).toEqual({
    isError: false,
    success: [account(1), account(2)],
    failed: [
      { broker: 'server 2', error: 'Wrong password' },
      { broker: 'server 3', error: 'timeout' },
    ],
  });
  expect(invoke.mock.calls.filter(([channel]) => channel === 'createMultipleUserBroker')).toEqual([
    [
      'createMultipleUserBroker',
      {
        reqPayload: {
          raw_datas: [accounts[0], accounts[3]].map((data) => ({ data, token_response: session })),
        },
        authToken: 'user-token',
      },
    ],
  ]);
});

it('saves nothing when no account could log in, and never rejects', async () => {
  invoke.mockResolvedValueOnce({ isError: true, message: 'Wrong password' });
  expect(await createMultipleBrokerCredentials([account(1)])).toMatchObject({ success: [] });
  expect(invoke).toHaveBeenCalledOnce();

  invoke.mockResolvedValueOnce(session).mockRejectedValue(new Error('offline'));
  vi.useFakeTimers();
  const restored = createMultipleBrokerCredentials([account(1)]);
  await vi.runAllTimersAsync();
  expect(await restored).toEqual({
    isError: true,
    message: 'Parallel verification failed',
    error: 'offline',
  });
  vi.useRealTimers();

  invoke.mockReset().mockResolvedValue({ data: { data: [account(1)] } });
  expect(await createMultipleBrokerCredentials([account(1)])).toMatchObject({ success: [account(1)] });
  expect(invoke.mock.calls.map(([channel]) => channel)).toEqual(['createMultipleUserBroker']);
});

it('saves each by itself where the account service refuses one of them, and none where it fails at all', async () => {
  const accounts = [account(20), account(21), account(22)];
  let refused = [20, 21, 22];
  invoke.mockImplementation(async (channel: string, { reqPayload }) => {
    if (channel !== 'createMultipleUserBroker') return session;
    if (reqPayload.raw_datas.some(({ data }: { data: BrokerAccount }) => refused.includes(data.id)))
      throw new Error(JSON.stringify({ isError: true, message: 'Bad', statusCode: 500 }));
    return { data: { data: accounts } };
  });
  vi.useFakeTimers();
  const logIn = async () => {
    const restored = createMultipleBrokerCredentials(accounts);
    await vi.runAllTimersAsync();
    return restored;
  };
  expect(await logIn()).toMatchObject({ isError: true });
  refused = [21];
  expect(await logIn()).toMatchObject({
    isError: false,
    success: accounts,
    failed: [{ broker: 'server 21' }],
  });
  expect(accounts.filter(isSessionUnsaved)).toEqual([account(21)]);
  vi.useRealTimers();
});

it('asks a broker that has not answered once more, and no other', async () => {
  const answers = [{ isError: true, message: 'No answer within 10 s', isUnanswered: true }, session];
  invoke.mockImplementation(async (channel: string, call: BrokerAccount) => {
    if (channel === 'createMultipleUserBroker') return { data: { data: [account(5), account(6)] } };
    return call.id === 5 ? answers.shift() : session;
  });
  await createMultipleBrokerCredentials([account(5), account(6)]);
  const asked = invoke.mock.calls.slice(0, -1).map(([, { id }]) => id);
  expect(asked).toEqual([5, 6, 5]);
  expect(invoke.mock.lastCall?.[1].reqPayload.raw_datas).toHaveLength(2);
});

it('saves no late session over the one that the trader has opened by hand meanwhile', async () => {
  let answerLate = (_login: object): void => {};
  const late = new Promise((resolve) => {
    answerLate = resolve;
  });
  invoke.mockImplementation(async (channel: string, call: { is_preload?: boolean }) => {
    if (channel !== 'fetchInteractiveLogin') return { data: { data: [account(30)] } };
    return call.is_preload ? late : session;
  });
  const restored = createMultipleBrokerCredentials([account(30)]);
  await createBroker(account(30), new QueryClient());
  answerLate(session);
  await restored;
  expect(invoke).not.toHaveBeenCalledWith('createMultipleUserBroker', expect.anything());
});

it('offers no reload that would only repeat a login: while it goes on, and once it is refused', async () => {
  const kept = { ...account(40), copyTradeStatus: 1, token: { interactive_token: 'kept' } };
  invoke.mockResolvedValue({ isError: true, message: 'Wrong MPIN' });
  const login = createMultipleBrokerCredentials([kept]);
  expect(isBeingLoggedIn(kept)).toBe(true);
  await login;
  expect([isBeingLoggedIn(kept), isLoggedInByReload(kept), refusedLoginOf(kept)]).toEqual([
    false,
    false,
    'Wrong MPIN',
  ]);
  expect(isLoggedInByReload({ ...kept, token: { interactive_token: 'opened by hand' } })).toBe(true);
});
