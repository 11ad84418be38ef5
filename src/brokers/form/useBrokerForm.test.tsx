// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, render, renderHook, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { sandboxSettings } from '../../../sandbox/settings';
import { applyDeploymentSettings } from '../../model';
import { InstrumentStoreProvider } from '../../model/page';
import { useBrokerForm } from './useBrokerForm';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn() }));

const account = {
  brokerServer: 'AngleOne',
  brokerName: 'AngleOne' as const,
  brokerId: 'AB12',
  password: 'wrong',
  InteractiveApiKey: 'key',
  InteractiveSecretKey: 'secret',
  InteractiveUrl: 'https://broker.example',
};
const saveAccount = vi.fn(async () => ({ isError: true, message: 'Invalid password' }) as const);

const Form = () => {
  const { fields, saveBrokerCredentials, otpDialog } = useBrokerForm('list', saveAccount);
  return (
    <>
      <form aria-label="Account">{fields}</form>
      <button type="button" onClick={() => saveBrokerCredentials(account, vi.fn())}>
        Save
      </button>
      {otpDialog}
    </>
  );
};

it('keeps the reason of a refused login where he types until the next try, and not the old code', async () => {
  applyDeploymentSettings(sandboxSettings('http://sandbox', ''));
  render(
    <QueryClientProvider client={new QueryClient()}>
      <InstrumentStoreProvider>
        <Form />
      </InstrumentStoreProvider>
    </QueryClientProvider>,
  );
  await userEvent.click(screen.getByText('Save'));
  await userEvent.keyboard('123456{Enter}');
  const dialog = screen.getByRole('dialog');
  await within(dialog).findByText('Invalid password');
  const boxes = within(dialog).getAllByRole<HTMLInputElement>('textbox');
  expect(boxes.map(({ value }) => value).join('')).toBe('');
  expect(document.activeElement).toBe(boxes[0]);

  await userEvent.click(screen.getByText('Cancel'));
  within(screen.getByRole('form')).getByText('Invalid password');

  account.brokerServer = 'Greek';
  saveAccount.mockReturnValueOnce(new Promise(() => {}));
  await userEvent.click(screen.getByText('Save'));
  expect(saveAccount).toHaveBeenCalledTimes(2);
  expect(screen.queryByText('Invalid password')).toBeNull();
});

it('saves a key that was pasted on the set-up page without the blanks around it', async () => {
  applyDeploymentSettings(sandboxSettings('http://sandbox', ''));
  const cache = new QueryClient();
  const { result } = renderHook(() => useBrokerForm('setUp', saveAccount), {
    wrapper: ({ children }) => (
      <QueryClientProvider client={cache}>
        <InstrumentStoreProvider>{children}</InstrumentStoreProvider>
      </QueryClientProvider>
    ),
  });
  const pasted = { ...account, brokerServer: 'Multitrade-JainamC', InteractiveSecretKey: ' secret ' };
  await act(async () => void result.current.saveBrokerCredentials(pasted, vi.fn()));
  expect(saveAccount).toHaveBeenLastCalledWith(expect.objectContaining({ InteractiveSecretKey: 'secret' }));
});
