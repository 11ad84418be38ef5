// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { connectGateway, type HttpRequest } from '../../gateway';
import { applyDeploymentSettings, type DeploymentSettings, storedAccessToken } from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import type { IpcBridge } from '../bridge/page';
import { loadUserSettings, upsertUserSettings, userPreloadData } from './accountActions';
import { useAngleOneToken, useUpsertSettings, useUserSettings } from './hooks';

const send = vi.fn(async (_request: HttpRequest) => ({ status: 200, body: '{"hedge_interval":4}' }));
let cache: QueryClient;
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={cache}>{children}</QueryClientProvider>
);

beforeEach(() => {
  cache = new QueryClient();
  applyDeploymentSettings({
    account: { python_server_url: 'https://service/pavona' },
    model: { storeHashKey: '0123456789ABCDEF0123' },
  } as DeploymentSettings);
  connectGateway({ http: { send }, log: () => {}, reportSubscriptionLimit: () => {} });
  send.mockClear();
});

afterEach(() => {
  cleanup();
  clearAllLocalStorageData();
  globalThis.ipcBridge = undefined;
});

describe('in a plain browser', () => {
  it('loads nothing while nobody is signed in', async () => {
    const { result } = renderHook(useUserSettings, { wrapper });
    await waitFor(() => expect(result.current.isSuccess).toBe(true));
    expect(result.current.data).toBeNull();
    expect(await userPreloadData()).toBeNull();
    expect(send).not.toHaveBeenCalled();
  });

  it('asks the service itself, with the token of the moment', async () => {
    setLocalStorageData(storedAccessToken, 'user-token');
    const { result } = renderHook(() => ({ load: useUserSettings(), save: useUpsertSettings() }), {
      wrapper,
    });
    await waitFor(() => expect(result.current.load.data).toEqual({ hedge_interval: 4 }));

    await act(() => result.current.save.mutateAsync({ is_hedge: 1 }));
    expect(send.mock.lastCall?.[0]).toMatchObject({
      method: 'post',
      url: 'https://service/pavona/settings/upsert',
      headers: { authorization: 'Bearer user-token' },
      body: '{"is_hedge":1}',
    });
  });

  it('undoes no later change of the settings with an answer that comes late', async () => {
    let answer = (_reply: { status: number; body: string }) => {};
    send.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
    const first = upsertUserSettings({ is_hedge: 1 });
    send.mockResolvedValueOnce({ status: 200, body: '{"is_hedge":1,"max_quantity":65}' });
    await upsertUserSettings({ max_quantity: 65 });
    answer({ status: 200, body: '{"is_hedge":1,"max_quantity":null}' });
    expect(await first).toEqual({ is_hedge: 1, max_quantity: 65 });
    expect(await upsertUserSettings({ is_hedge: 0 })).toEqual({ hedge_interval: 4 });
  });

  it('takes no empty answer for settings', async () => {
    setLocalStorageData(storedAccessToken, 'user-token');
    send
      .mockResolvedValueOnce({ status: 200, body: '' })
      .mockResolvedValueOnce({ status: 200, body: 'null' });
    await expect(loadUserSettings()).rejects.toThrow('The answer brought no settings.');
    await expect(upsertUserSettings({ is_hedge: 1 })).rejects.toThrow('The answer brought no settings.');
  });

  it('begins live for a user for whom the service has no settings, and not on an empty answer', async () => {
    setLocalStorageData(storedAccessToken, 'user-token');
    const account = { status: 200, body: '{"user_data":{"city":"Pune"}}' };
    send.mockResolvedValueOnce(account).mockResolvedValueOnce({ status: 200, body: '' });
    await expect(userPreloadData()).rejects.toThrow('Your settings could not be loaded.');
    send.mockResolvedValueOnce(account).mockResolvedValueOnce({ status: 200, body: 'null' });
    expect(await userPreloadData()).toEqual({ user_data: { city: 'Pune' }, setting: null });
    send.mockResolvedValueOnce({ status: 200, body: '{"isPaperMode":1}' });
    expect(await loadUserSettings()).toEqual({ isPaperMode: 0 });
  });

  it('reports a failed change once, without another try', async () => {
    send.mockResolvedValue({ status: 500, body: '' });
    const { result } = renderHook(useUpsertSettings, { wrapper });
    await act(() =>
      expect(result.current.mutateAsync({ is_hedge: 1 })).rejects.toContain('"statusCode":500'),
    );
    expect(send).toHaveBeenCalledOnce();
  });
});

it('asks through the main process in the desktop program', async () => {
  const invoke = vi.fn(async () => ({ data: { brokercredentials: [] } }));
  globalThis.ipcBridge = { invoke } as unknown as IpcBridge;
  setLocalStorageData(storedAccessToken, 'user-token');
  const { result } = renderHook(useAngleOneToken, { wrapper });
  const reply = await act(() => result.current.mutateAsync({ totp: '123456', brokerId: 7 }));
  expect(reply).toEqual({ brokercredentials: [] });
  expect(invoke).toHaveBeenCalledExactlyOnceWith('storeAngleOneToken', {
    authToken: 'user-token',
    totp: '123456',
    brokerId: 7,
  });
  expect(send).not.toHaveBeenCalled();
});
