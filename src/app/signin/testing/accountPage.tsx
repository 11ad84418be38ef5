import { QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { MemoryRouter, Route, Routes, useLocation } from 'react-router';
import { afterAll, afterEach, expect } from 'vitest';
import { openSandbox } from '../../../../sandbox/testing/openSandbox';
import {
  clearAllLocalStorageData,
  createQueryCache,
  InstrumentStoreProvider,
  OrderStoreProvider,
} from '../../../model/page';
import { NoticeProvider } from '../../../ui/notices/NoticeProvider';
import { ThemeProviderWithContext } from '../../../ui/theme/ThemeProviderWithContext';

/** The services behind the screens, for all tests of a file. */
export const sandbox = await openSandbox();
afterAll(() => sandbox.stop());

afterEach(() => {
  cleanup();
  clearAllLocalStorageData();
  sandbox.faults.clear();
});

const Address = () => <output>{useLocation().pathname}</output>;

/** A page that shows one screen at its address, and at every other address only that address. */
export const openAccountPage = (path: string, element: ReactNode) => {
  const cache = createQueryCache();
  render(
    <QueryClientProvider client={cache}>
      <MemoryRouter initialEntries={[path]}>
        <ThemeProviderWithContext>
          <InstrumentStoreProvider>
            <OrderStoreProvider>
              <NoticeProvider>
                <Routes>
                  <Route path={path.split('?')[0]} element={element} />
                  <Route path="*" element={null} />
                </Routes>
                <Address />
              </NoticeProvider>
            </OrderStoreProvider>
          </InstrumentStoreProvider>
        </ThemeProviderWithContext>
      </MemoryRouter>
    </QueryClientProvider>,
  );
  return cache;
};

export const address = () => document.querySelector('output')?.textContent;
export const notices = () => screen.queryAllByRole('alert').map(({ textContent }) => textContent);
/** A button may be busy for a moment after the notice of its failure, and takes no press until then. */
export const press = async (name: string, role = 'button') => {
  const target = () => screen.getByRole<HTMLButtonElement>(role, { name });
  await waitFor(() => expect(target().disabled).not.toBe(true));
  await userEvent.click(target());
};

export const type = async (label: string, text: string) => {
  await userEvent.clear(screen.getByLabelText(label));
  await userEvent.paste(text);
};
