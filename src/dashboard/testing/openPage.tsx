import { QueryClientProvider } from '@tanstack/react-query';
import { act, render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { vi } from 'vitest';
import { ContextProviders } from '../../app/frame/ContextProviders';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  followClock,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import {
  createQueryCache,
  type InstrumentStore,
  type OrderStore,
  useInstrumentStoreContext,
  useOrderStoreContext,
} from '../../model/page';

applyDeploymentSettings({
  model: { storeHashKey: '0123456789ABCDEF0123' },
  marketData: { priceFeedUrl: 'http://127.0.0.1:9' },
} as DeploymentSettings);

interface Stores {
  instruments: InstrumentStore;
  orders: OrderStore;
}

const StoreReader = ({ stores }: { stores: Stores }) => {
  stores.instruments = useInstrumentStoreContext();
  stores.orders = useOrderStoreContext();
  return null;
};

interface PageOptions {
  settings?: UserSettings;
  accounts?: Partial<BrokerAccount>[];
  /** Local time of 10 August 2026, at which the clock stands. */
  time?: string;
}

/** A part of the dashboard on the main page, in the middle of a trading day. */
export const openPage = async (content: ReactNode, options: PageOptions = {}) => {
  const { settings = {}, accounts = [], time = '10:00:00' } = options;
  followClock({ time: new Date(`2026-08-10T${time}`).getTime(), at: Date.now(), rate: 0 });
  vi.stubGlobal('matchMedia', () => ({
    matches: false,
    addEventListener: vi.fn(),
    removeEventListener: vi.fn(),
  }));

  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      postMessage() {}
      terminate() {}
    },
  );

  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: accounts as BrokerAccount[] });
  const stores = {} as Stores;
  const { unmount } = render(
    <QueryClientProvider client={cache}>
      <ContextProviders>
        <StoreReader stores={stores} />
        {content}
      </ContextProviders>
    </QueryClientProvider>,
  );
  await act(async () => {});
  return { cache, stores, close: unmount };
};
