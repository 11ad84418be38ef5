// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { sandboxSettings } from '../../../sandbox/settings';
import { openDesktop } from '../../app/testing/desktop';
import { applyDeploymentSettings } from '../../model';
import { useWebLogins } from './webLogins';

it.each(['Zerodha', 'Upstox'] as const)('takes a cleared alias out of an account at %s', async (server) => {
  applyDeploymentSettings(sandboxSettings('http://sandbox', ''));
  const save = vi.fn((_request: { reqPayload: object }) => ({ data: {} }));
  const desktop = openDesktop({
    createZerodhaToken: save,
    exchangeUpstoxCode: () => ({ data: { access_token: 'session' } }),
    storeUpstoxToken: save,
  });
  onTestFinished(desktop.close);
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={new QueryClient()}>{children}</QueryClientProvider>
  );
  const { result } = renderHook(() => useWebLogins(vi.fn()), { wrapper });
  await result.current[server]({ id: 7, tag: null }).openSession('code');
  expect(save.mock.lastCall?.[0].reqPayload).toMatchObject({ id: 7, tag: '' });
});
