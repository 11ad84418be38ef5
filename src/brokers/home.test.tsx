// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen } from '@testing-library/react';
import { MemoryRouter, Route, Routes } from 'react-router';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openDesktop } from '../app/testing/desktop';
import { applyDeploymentSettings, type DeploymentSettings, storedAccessToken } from '../model';
import { clearAllLocalStorageData, InstrumentStoreProvider, setLocalStorageData } from '../model/page';
import { Home } from './Home';

const drawForm = vi.hoisted(() => vi.fn(() => null));
vi.mock('./form/CredentialFields', () => ({ CredentialFields: drawForm }));

let desktop: ReturnType<typeof openDesktop>;

beforeEach(() => {
  vi.clearAllMocks();
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  setLocalStorageData(storedAccessToken, 'token');
});
const open = (fetchUserProfile: () => Promise<unknown>) => {
  desktop = openDesktop({ fetchUserProfile });
  render(
    <QueryClientProvider client={new QueryClient({ defaultOptions: { queries: { retryDelay: 1 } } })}>
      <InstrumentStoreProvider>
        <MemoryRouter>
          <Routes>
            <Route path="/" element={<Home />} />
            <Route path="/verify" element="code" />
          </Routes>
        </MemoryRouter>
      </InstrumentStoreProvider>
    </QueryClientProvider>,
  );
};
afterEach(() => {
  cleanup();
  desktop.close();
  clearAllLocalStorageData();
});

const profile = (isEmailVerified: number) => async () => ({
  data: { data: { email: 'a@b.in', isEmailVerified } },
});

it('never draws the form for a user whose address is not verified', async () => {
  open(profile(0));
  await screen.findByText('code');
  expect(drawForm).not.toHaveBeenCalled();
});

it.each([
  ['the address is verified', profile(1)],
  ['the profile cannot be read', () => Promise.reject(new Error('offline'))],
])('draws it when %s', async (_, answer) => {
  open(answer);
  await vi.waitFor(() => expect(drawForm).toHaveBeenCalled());
});
