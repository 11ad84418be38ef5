// @vitest-environment jsdom
import { QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { openDesktop } from '../../app/testing/desktop';
import { createStandingNotice } from '../../marketdata/page';
import { createQueryCache } from '../../model/page';
import { usePositionWindowFeeder } from './windowFeeders';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  useInstrumentStoreContext: () => ({ primaryBroker: { id: 1, brokerName: 'xts' } }),
}));

it('tells the positions window why no stop can act', async () => {
  const desktop = openDesktop({ 'is-position-window-open': () => true });
  createStandingNotice().show('no prices', 'Primary');
  const cache = createQueryCache();
  const { unmount } = renderHook(usePositionWindowFeeder, {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  const fed = expect.objectContaining({ standingNotice: 'Primary: no prices' });
  await vi.waitFor(() => expect(desktop.send).toHaveBeenCalledWith('position-window-data', fed));
  unmount();
  desktop.close();
});
