// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { SnackbarProvider } from 'notistack';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model';
import { leaveForBroker } from './loginSteps';
import { KambalaRedirect } from './returnPages';
import { finishKambala } from './returns';

vi.mock('./returns');

afterEach(() => {
  cleanup();
  sessionStorage.clear();
  vi.unstubAllGlobals();
});

const LINK = 'pavona://open?access_token=user-token';
const saved = () => Promise.resolve('user-token');
const refused = () => Promise.reject(new Error('Invalid code'));

it.each([
  ['/dashboard', 'code=good', saved, { replaced: ['/dashboard'], opened: [], told: '' }],
  [
    '/dashboard',
    'code=bad',
    refused,
    { replaced: ['/dashboard'], opened: [], told: 'Kambala: Invalid code' },
  ],
  ['/dashboard', 'status=cancelled', saved, { replaced: ['/dashboard'], opened: [], told: '' }],
  ['/login', 'code=morning', saved, { replaced: ['/login'], opened: [], told: '' }],
  ['', 'code=new', saved, { replaced: [], opened: [LINK], told: '' }],
])(
  'a login that began on "%s" in this tab and comes back with %s',
  async (pathname, query, finish, expected) => {
    applyDeploymentSettings({
      app: { brokerLoginPages: {} },
      gateway: {},
      marketData: {},
      model: { storeHashKey: 'test' },
    } as DeploymentSettings);
    const [assign, replace] = [vi.fn(), vi.fn()];
    vi.stubGlobal('location', { ...location, pathname, assign, replace });
    if (pathname) leaveForBroker({ address: 'https://broker.test' } as never, { brokerServer: 'Kambala' });
    assign.mockClear();
    vi.mocked(finishKambala).mockImplementation(finish);
    render(
      <QueryClientProvider client={new QueryClient()}>
        <SnackbarProvider>
          <MemoryRouter initialEntries={[`/kambala-redirect?${query}`]}>
            <KambalaRedirect />
          </MemoryRouter>
        </SnackbarProvider>
      </QueryClientProvider>,
    );
    if (expected.opened.length > 0) await screen.findByText(/This window will automatically close/);
    else await waitFor(() => expect(replace).toHaveBeenCalled());
    expect(replace.mock.calls.flat()).toEqual(expected.replaced);
    expect(assign.mock.calls.flat()).toEqual(expected.opened);
    expect(Object.values(sessionStorage).join()).toContain(expected.told);
  },
);
