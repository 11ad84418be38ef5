// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { sandboxSettings } from '../../../sandbox/settings';
import { openDesktop } from '../../app/testing/desktop';
import { applyDeploymentSettings, type BrokerAccount, BrokersAlias } from '../../model';
import { withNewSession } from '../../shell/gateway/page';
import { useWebLogins } from './webLogins';

const save = vi.fn((_request: { reqPayload: object }): unknown => ({ data: {} }));
let desktop: ReturnType<typeof openDesktop>;
afterEach(() => desktop.close());

const openLogins = () => {
  applyDeploymentSettings(sandboxSettings('http://sandbox', ''));
  desktop = openDesktop({
    createZerodhaToken: save,
    exchangeUpstoxCode: () => ({ data: { access_token: 'new' } }),
    storeUpstoxToken: save,
  });
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={new QueryClient()}>{children}</QueryClientProvider>
  );
  return renderHook(() => useWebLogins(vi.fn()), { wrapper }).result.current;
};

it.each(['Zerodha', 'Upstox'] as const)('takes a cleared alias out of an account at %s', async (server) => {
  await openLogins()[server]({ id: 7, tag: null }).openSession('code');
  expect(save.mock.lastCall?.[0].reqPayload).toMatchObject({ id: 7, tag: '' });
});

it('trades on at Upstox in a new session that the account service has not saved', async () => {
  const account: BrokerAccount = {
    id: 8,
    brokerName: BrokersAlias.UPSTOX,
    brokerServer: 'Upstox',
    token: { interactive_token: 'ended' },
  };
  save.mockReturnValueOnce(Promise.reject(new Error('other side closed')));
  await expect(openLogins().Upstox(account).openSession('code')).rejects.toThrow();
  expect(withNewSession(account).token).toEqual({ interactive_token: 'new' });
});
