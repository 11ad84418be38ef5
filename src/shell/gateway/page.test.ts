// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { remainingSubscriptionsEntry, subscriptionNoticeEntry } from '../../gateway';
import { callAPI } from '../../gateway/requestCore';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model/deployment';
import { getStoredValue, setLocalStorageData } from '../../model/page';
import { askBroker, connectPageGateway, noteNewSession } from './page';

const fetched = vi.fn<typeof fetch>();

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: 'key' }, logging: {} } as DeploymentSettings);
  vi.stubGlobal('fetch', fetched);
  localStorage.clear();
  connectPageGateway();
});
afterEach(() => {
  vi.unstubAllGlobals();
  fetched.mockReset();
});

const stored = () => [getStoredValue(subscriptionNoticeEntry), getStoredValue(remainingSubscriptionsEntry)];

test('a scarce subscription limit is noted until the user has put the notice away', async () => {
  fetched.mockImplementation(async () =>
    Response.json({ result: { Remaining_Subscription_Count: 12 } }, { status: 400 }),
  );
  const subscribe = () => callAPI({ url: 'https://xts.test/instruments/subscription' }).catch(() => {});

  await subscribe();
  expect(stored()).toEqual([true, 12]);

  localStorage.clear();
  setLocalStorageData(subscriptionNoticeEntry, false);
  await subscribe();
  expect(stored()).toEqual([false, null]);
});

test("what has no address does not go to the page's own server", async () => {
  await expect(callAPI({ url: '/user/session', data: { secretKey: 'hidden' } })).rejects.toMatch(
    'Invalid URL',
  );
  expect(fetched).not.toHaveBeenCalled();
});

test('a broker is asked through the main process where there is one', async () => {
  const call = {
    reqPayload: {},
    broker: {
      id: 1,
      brokerServer: 'XTS-Other',
      brokerName: 'xts',
      token: { interactive_url: 'https://xts.test' },
    },
  } as const;
  fetched.mockImplementation(async () => Response.json({ type: 'success' }));
  expect(await askBroker('fetchXtsOrderBook', call)).toEqual({ data: { type: 'success' } });
  expect(fetched).toHaveBeenCalledOnce();

  const invoke = vi.fn().mockResolvedValue({ data: 'from the main process' });
  vi.stubGlobal('ipcBridge', { invoke });
  expect(await askBroker('fetchXtsOrderBook', call)).toEqual({ data: 'from the main process' });
  expect(invoke).toHaveBeenCalledWith('fetchXtsOrderBook', call);
  expect(fetched).toHaveBeenCalledOnce();
});

test('a broker is asked with the session that was opened last, whichever one the caller still holds', async () => {
  const invoke = vi.fn().mockResolvedValue({});
  vi.stubGlobal('ipcBridge', { invoke });
  const broker = {
    id: 2,
    brokerServer: 'XTS-Other',
    brokerName: 'xts',
    token: { interactive_token: 'ended' },
  } as const;
  noteNewSession(broker, { interactive_token: 'new' });
  await askBroker('fetchXtsOrderBook', { reqPayload: {}, broker });
  expect(invoke.mock.lastCall?.[1].broker.token).toEqual({ interactive_token: 'new' });
});
