// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  storedAccessToken,
} from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { withNewSession } from '../../shell/gateway/page';
import { createBroker } from './brokerAccounts';
import { createMultipleBrokerCredentials } from './saveSessions';
import {
  forgetSessions,
  isBeingLoggedIn,
  isLoggedInByReload,
  isSessionUnsaved,
  openSession,
  refusedLoginOf,
} from './sessions';

const account = (id: number): BrokerAccount => ({ id, brokerName: 'xts', brokerServer: `server ${id}` });

const invoke = vi.fn();
const cache = new QueryClient();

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
  expect(await createMultipleBrokerCredentials(accounts, cache)).toEqual([account(1), account(2)]);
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

it('saves nothing when no account could log in', async () => {
  invoke.mockResolvedValueOnce({ isError: true, message: 'Wrong password' });
  expect(await createMultipleBrokerCredentials([account(1)], cache)).toEqual([]);
  expect(invoke).toHaveBeenCalledOnce();
});

it('saves each by itself where the account service refuses one of them, and asks again until it has all', async () => {
  const accounts = [account(20), account(21), account(22)];
  let refused = [21];
  const sent: number[][] = [];
  invoke.mockImplementation(async (channel: string, { reqPayload }) => {
    if (channel !== 'createMultipleUserBroker') return session;
    const ids = reqPayload.raw_datas.map(({ data }: { data: BrokerAccount }) => data.id);
    sent.push(ids);
    if (ids.some((id: number) => refused.includes(id)))
      throw new Error(JSON.stringify({ isError: true, message: 'Bad', statusCode: 500 }));
    return { data: { data: accounts } };
  });
  vi.useFakeTimers();
  expect(await createMultipleBrokerCredentials(accounts, cache)).toEqual(accounts);
  expect(sent).toEqual([[20, 21, 22], [20], [21], [22]]);
  expect(accounts.filter(isSessionUnsaved)).toEqual([account(21)]);
  refused = [];
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(sent.slice(4)).toEqual([[21]]);
  expect(accounts.filter(isSessionUnsaved)).toEqual([]);
});

it('asks a broker that has not answered once more, and no other', async () => {
  const answers = [{ isError: true, message: 'No answer within 10 s', isUnanswered: true }, session];
  invoke.mockImplementation(async (channel: string, call: BrokerAccount) => {
    if (channel === 'createMultipleUserBroker') return { data: { data: [account(5), account(6)] } };
    return call.id === 5 ? answers.shift() : session;
  });
  await createMultipleBrokerCredentials([account(5), account(6)], cache);
  const asked = invoke.mock.calls.slice(0, -1).map(([, { id }]) => id);
  expect(asked).toEqual([5, 6, 5]);
  expect(invoke.mock.lastCall?.[1].reqPayload.raw_datas).toHaveLength(2);
});

const putOff = { isError: true, message: 'Service Unavailable', isUnanswered: true, isAway: true };

it.each<[string, time: string, first: object, refused: (boolean | undefined)[], logins: number]>([
  ['keeps a session that works', '10:00', putOff, [false], 1],
  ['replaces one that the broker refuses', '10:00', putOff, [true, true], 2],
  ['keeps one that was refused once only', '10:00', putOff, [true, false], 1],
  ['leaves it alone until the broker tells', '10:00', putOff, [undefined, false], 1],
  ['replaces one that gets no answer at all', '10:00', putOff, Array(5).fill(undefined), 2],
  ['replaces that of the day before ahead of the opening', '08:31', putOff, [], 2],
  ['goes on after a time-out, as the broker may end it yet', '10:00', { ...putOff, isAway: false }, [], 2],
])('behind a busy gateway it %s', async (_, time, first, refused, logins) => {
  vi.useFakeTimers({ now: new Date(`2026-08-10T${time}:00`) });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(forgetSessions);
  invoke.mockResolvedValue(session).mockResolvedValueOnce(first);
  const kept = { ...account(80), token: { interactive_token: 'kept' } };
  const login = openSession(kept, async () => refused.shift());
  await vi.runAllTimersAsync();
  expect(await login).not.toHaveProperty('isError');
  expect([invoke.mock.calls.length, refused]).toEqual([logins, []]);
  expect(isSessionUnsaved(kept)).toBe(logins > 1);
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
  const restored = createMultipleBrokerCredentials([account(30)], cache);
  await createBroker(account(30), cache);
  answerLate(session);
  await restored;
  expect(invoke).not.toHaveBeenCalledWith('createMultipleUserBroker', expect.anything());
});

it('offers no reload that would only repeat a login: while it goes on, and once it is refused', async () => {
  const kept = { ...account(40), copyTradeStatus: 1, token: { interactive_token: 'kept' } };
  invoke.mockResolvedValue({ isError: true, message: 'Wrong MPIN' });
  const login = createMultipleBrokerCredentials([kept], cache);
  expect(isBeingLoggedIn(kept)).toBe(true);
  await login;
  expect([isBeingLoggedIn(kept), isLoggedInByReload(kept), refusedLoginOf(kept)]).toEqual([
    false,
    false,
    'Wrong MPIN',
  ]);
  expect(isLoggedInByReload({ ...kept, token: { interactive_token: 'opened by hand' } })).toBe(true);
});

it('trades with a new session wherever a list still names one that it has ended', async () => {
  const listed = (token: string) => ({ ...account(50), token: { interactive_token: token } });
  const open = async (from: string, to: string) => {
    invoke.mockResolvedValueOnce({ ...session, token_Data: { interactive_token: to } });
    invoke.mockResolvedValueOnce({ data: { data: [listed(to)] } });
    await createMultipleBrokerCredentials([listed(from)], cache);
  };
  await open('first', 'second');
  await open('second', 'third');
  const sessions = ['first', 'second', 'opened elsewhere'].map(listed).map(withNewSession);
  expect(sessions).toEqual(['third', 'third', 'opened elsewhere'].map(listed));
});

it('saves an account once more that has been changed during a slow save, which would put it back', async () => {
  const present = { ...account(60), copyTradeStatus: 1 };
  cache.setQueryData(brokerAccountsKey, { data: [present] });
  const saved: unknown[] = [];
  invoke.mockImplementation(async (channel: string, { reqPayload }) => {
    if (channel !== 'createMultipleUserBroker') return session;
    const [{ data }] = reqPayload.raw_datas;
    saved.push(data.copyTradeStatus);
    cache.setQueryData(brokerAccountsKey, { data: [{ ...present, copyTradeStatus: 0 }] });
    return { data: { data: [data] } };
  });
  const [kept] = await createMultipleBrokerCredentials([present], cache);
  expect([saved, kept?.copyTradeStatus]).toEqual([[1, 0], 0]);
});

it('trades with a session that the trader has opened by hand, whatever a list still names', async () => {
  const listed = (token: string) => ({ ...account(70), token: { interactive_token: token } });
  cache.setQueryData(brokerAccountsKey, { data: [listed('first')] });
  const byHand = { ...session, token_Data: { interactive_token: 'by hand' } };
  invoke.mockResolvedValueOnce(byHand).mockRejectedValueOnce(new Error('The account service is away'));
  await expect(createBroker(account(70), cache)).rejects.toThrow();
  expect(withNewSession(listed('first'))).toEqual(listed('by hand'));

  // The account service may refuse to save another client in its place.
  invoke
    .mockResolvedValueOnce(session)
    .mockRejectedValueOnce(new Error('This client belongs to another user'));
  await expect(createBroker({ ...account(70), interactiveUserId: 'OTHER' }, cache)).rejects.toThrow();
  expect(withNewSession(listed('first'))).toEqual(listed('first'));
});
