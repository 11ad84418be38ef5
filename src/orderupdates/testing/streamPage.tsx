import { render } from '@testing-library/react';
import { MemoryRouter, useLocation } from 'react-router';
import type { Sandbox } from '../../../sandbox';
import { quoteKey } from '../../marketdata';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  positionsStoryKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { createQueryCache, type InstrumentStore, useInstrumentStoreContext } from '../../model/page';
import { connectPageGateway } from '../../shell/gateway/page';
import { StreamProviders } from './StreamProviders';

interface StreamPageOptions {
  accounts?: BrokerAccount[];
  settings?: UserSettings;
}

interface Stores {
  instruments?: InstrumentStore;
  path?: string;
}

const Store = ({ stores }: { stores: Stores }) => {
  stores.path = useLocation().pathname;
  stores.instruments = useInstrumentStoreContext();
  return null;
};

/** The main page with nothing on it but the order streams of its accounts; the first is the primary. */
export const openStreamPage = (
  sandbox: Sandbox,
  { accounts = [], settings = {} }: StreamPageOptions = {},
) => {
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  for (const contract of sandbox.market.contracts) {
    cache.setQueryData(quoteKey(contract.ids.xts), sandbox.market.price(contract));
  }
  const stores: Stores = {};
  const page = render(
    <StreamProviders cache={cache}>
      <Store stores={stores} />
    </StreamProviders>,
    { wrapper: MemoryRouter },
  );
  return {
    cache,
    /** The stores as they stand. */
    store: () => stores.instruments!,
    /** Net quantity by symbol, without what is flat. */
    holdings: (accountId: number): Record<string, number> =>
      Object.fromEntries(
        (cache.getQueryData(positionsStoryKey(accountId))?.data ?? [])
          .filter((row) => row.netQuantity !== 0)
          .map((row) => [row.tradingSymbol, row.netQuantity]),
      ),
    path: () => stores.path,
    notices: () => page.baseElement.textContent,
    close: page.unmount,
  };
};
