// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { subscriptionNoticeEntry } from '../../../gateway';
import { subscriptionLimitKey } from '../../../marketdata';
import { applyDeploymentSettings, type DeploymentSettings } from '../../../model';
import { clearAllLocalStorageData, getStoredValue } from '../../../model/page';
import { noteSubscriptionLimit } from '../../../shell/gateway/page';
import { NoticeProvider } from '../../../ui/notices/NoticeProvider';
import { openDesktop } from '../../testing/desktop';
import { BrokerNotAllowed } from './BrokerNotAllowed';
import { FloatingCommunityButton } from './FloatingCommunityButton';
import { Footer } from './Footer';

vi.mock('../../../model/page', async (original) => ({
  ...(await original<object>()),
  saveErrorNotification: vi.fn(),
}));

let cache: QueryClient;

const open = (content: ReactNode, path = '/dashboard', app: object = {}) => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' }, app } as DeploymentSettings);
  return render(
    <QueryClientProvider client={cache}>
      <MemoryRouter initialEntries={[path]}>
        <NoticeProvider>{content}</NoticeProvider>
      </MemoryRouter>
    </QueryClientProvider>,
  );
};

beforeEach(() => {
  cache = new QueryClient();
});
afterEach(() => {
  cleanup();
  clearAllLocalStorageData();
});

it('says that the XTS limit is reached until the user has closed the support dialog', async () => {
  open(<Footer />);
  noteSubscriptionLimit(12);
  act(() => void cache.setQueryData(subscriptionLimitKey, { remainingLimit: '12', notify: true }));
  await screen.findByText('You have reached your XTS Subscribe Limit, Please Contact Support');
  const dialog = await screen.findByRole('dialog', { name: 'Need Help?' });
  await userEvent.keyboard('{Escape}');
  expect(dialog.isConnected).toBe(true);

  await userEvent.click(await screen.findByRole('button', { name: 'Close' }));
  await waitFor(() => expect(dialog.isConnected).toBe(false));
  expect(cache.getQueryData(subscriptionLimitKey)).toBeUndefined();
  noteSubscriptionLimit(11);
  expect(getStoredValue(subscriptionNoticeEntry)).toBe(false);
});

it('offers only what the installation has an address for', () => {
  const { unmount } = open(<Footer />, '/my-login', { termsAddress: 'https://x.test/terms' });
  expect(screen.getAllByRole('link').map((link) => link.textContent)).toEqual(['Terms']);
  unmount();
  open(<Footer />, '/my-login', { installerAddress: 'https://x.test/setup' });
  expect(screen.getAllByRole('link').map((link) => link.textContent)).toEqual(['Windows', 'macOS']);
});

it('opens the support dialog from the community button', async () => {
  open(<FloatingCommunityButton />);
  await userEvent.hover(screen.getByRole('button', { name: 'Community and Support Links' }));
  await userEvent.click(await screen.findByRole('menuitem', { name: 'Support' }));
  expect(await screen.findByRole('dialog', { name: 'Need Help?' })).toBeTruthy();
});

it('keeps the community links open with the first click, and closes them with the second', async () => {
  open(<FloatingCommunityButton />);
  const button = screen.getByRole('button', { name: 'Community and Support Links' });
  const isOpen = () => button.getAttribute('aria-expanded');
  await userEvent.hover(button);
  await waitFor(() => expect(isOpen()).toBe('true'));
  await userEvent.click(button);
  expect(isOpen()).toBe('true');
  await userEvent.click(button);
  expect(isOpen()).toBe('false');
});

it('leads from the desktop to the browser when a broker cannot be served', async () => {
  const desktop = openDesktop();
  open(<BrokerNotAllowed />, '/not-allowed', { webAddress: 'https://web.x.test/app' });
  expect(screen.getByRole('main').textContent).toContain(
    'Broker is not eligible for the Desktop App. Please use Pavona on web.x.test or Logout',
  );
  await userEvent.click(screen.getByRole('button', { name: 'Open In Browser' }));
  expect(desktop.invoke).toHaveBeenCalledWith('redirectToBrowser', 'https://web.x.test/app');
  desktop.close();
});
