// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { enqueueSnackbar } from 'notistack';
import type { ReactNode } from 'react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { sandboxSettings } from '../../../sandbox/settings';
import { openDesktop } from '../../app/testing/desktop';
import { BrokerServerMapper } from '../../gateway';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  primaryBrokerKey,
  storedAccessToken,
} from '../../model';
import { InstrumentStoreProvider, setLocalStorageData } from '../../model/page';
import { useCredentials } from './useCredentials';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn() }));

const Accounts = () => {
  const { openForm, credentialDialogs } = useCredentials((request) => request);
  return (
    <>
      <button type="button" onClick={() => openForm()}>
        Create
      </button>
      {credentialDialogs}
    </>
  );
};

const userId = () => screen.getByLabelText<HTMLInputElement>('User ID');
const account = { brokerName: 'Zerodha', brokerServer: 'Zerodha', token: { interactive_token: 'new' } };

it.each([
  ['done', { data: [1, 2].map((id) => ({ ...account, id })) }],
  ['refused', { isError: true, message: 'Invalid secret' }],
])('leaves the form of the next account as it is when a slow login is %s', async (_, reply) => {
  applyDeploymentSettings(sandboxSettings('http://sandbox', ''));
  let logIn = (_redirect: object) => {};
  const desktop = openDesktop({
    redirectToTsBrowser: () => new Promise((resolve) => (logIn = resolve)),
    createZerodhaToken: async () => ({ data: reply }),
  });
  onTestFinished(desktop.close);
  const { unmount } = render(
    <QueryClientProvider client={new QueryClient()}>
      <InstrumentStoreProvider>
        <Accounts />
      </InstrumentStoreProvider>
    </QueryClientProvider>,
  );
  onTestFinished(unmount);
  await userEvent.click(screen.getByText('Create'));
  await userEvent.click(screen.getByRole('combobox'));
  await userEvent.click(screen.getByRole('option', { name: 'Zerodha' }));
  for (const field of screen.getAllByLabelText(/User ID|Interactive/))
    fireEvent.change(field, { target: { value: 'ZX12' } });
  await userEvent.click(screen.getByText('Save'));
  await userEvent.click(screen.getByLabelText('Close'));

  await userEvent.click(screen.getByText('Create'));
  fireEvent.change(userId(), { target: { value: 'NEXT' } });
  vi.mocked(enqueueSnackbar).mockClear();
  logIn({ request_token: 'code' });
  await vi.waitUntil(() => vi.mocked(enqueueSnackbar).mock.calls.length > 0);
  await userEvent.click(userId());
  expect(userId().value).toBe('NEXT');
  expect(screen.queryByText('Invalid secret')).toBeNull();
});

it.each(['Multitrade-JainamC', 'Zerodha'])(
  'goes on in a new session of %s when the account service has not answered',
  async (brokerServer) => {
    applyDeploymentSettings(sandboxSettings('http://sandbox', ''));
    setLocalStorageData(storedAccessToken, 'user-token');
    const primary: BrokerAccount = {
      id: 7,
      role: 'primary',
      brokerName: BrokerServerMapper[brokerServer]!.brokerName,
      brokerServer,
      interactiveUserId: 'M1',
      InteractiveApiKey: 'key',
      InteractiveSecretKey: 'secret',
      InteractiveUrl: 'https://broker.example',
      token: { interactive_token: 'ended' },
    };
    const token = { interactive_token: 'new' };
    const unanswered = () => Promise.reject(new Error('other side closed'));
    const desktop = openDesktop({
      fetchInteractiveLogin: async () => ({ user_session: {}, token_Data: token }),
      createUserBroker: unanswered,
      redirectToTsBrowser: async () => ({ request_token: 'code' }),
      createZerodhaToken: unanswered,
      // Only a session that the service has opened itself is in its list.
      fetchBrokerCredentials: async () => ({
        data: { data: [brokerServer === 'Zerodha' ? { ...primary, token } : primary] },
      }),
    });
    onTestFinished(desktop.close);
    const cache = new QueryClient();
    cache.setQueryData(brokerAccountsKey, { data: [primary] });
    const wrapper = ({ children }: { children: ReactNode }) => (
      <QueryClientProvider client={cache}>
        <InstrumentStoreProvider>{children}</InstrumentStoreProvider>
      </QueryClientProvider>
    );
    const { result, unmount } = renderHook(() => useCredentials((request) => request), { wrapper });
    onTestFinished(unmount);
    act(() => result.current.logInAgain(primary));
    await expect.poll(() => cache.getQueryData(primaryBrokerKey)?.token).toEqual(token);
  },
);
