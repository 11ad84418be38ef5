import { QueryClientProvider } from '@tanstack/react-query';
import { render } from '@testing-library/react';
import { SnackbarProvider } from 'notistack';
import { type ReactNode, useEffect, useState } from 'react';
import type { Sandbox } from '../../../sandbox';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type InstrumentData,
} from '../../model';
import {
  createQueryCache,
  getInstrumentData,
  type InstrumentStore,
  InstrumentStoreProvider,
  OrderStoreProvider,
  useInstrumentStoreContext,
} from '../../model/page';
import { connectPageGateway } from '../../shell/gateway/page';
import { BrokerMarketSubscription } from '../BrokerMarketSubscription';
import {
  type InstrumentTokenStore,
  InstrumentTokenStoreProvider,
  useInstrumentTokenStoreContext,
} from '../tokenStore';

interface Stores {
  instruments: InstrumentStore;
  tokens: InstrumentTokenStore;
}

const Feed = ({ stores }: { stores: Stores }) => {
  stores.instruments = useInstrumentStoreContext();
  stores.tokens = useInstrumentTokenStoreContext();
  const [data, setData] = useState<InstrumentData>();
  useEffect(() => void getInstrumentData().then(setData), []);
  return data && <BrokerMarketSubscription {...data} />;
};

/** The main page in a plain browser, with the market data of its primary account and nothing else but `content`. */
export const openFeedPage = (sandbox: Sandbox, account?: BrokerAccount, content?: ReactNode) => {
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  const cache = createQueryCache();
  if (account) cache.setQueryData(brokerAccountsKey, { data: [account] });
  const stores = {} as Stores;
  const page = render(
    <QueryClientProvider client={cache}>
      <SnackbarProvider>
        <InstrumentStoreProvider>
          <OrderStoreProvider>
            <InstrumentTokenStoreProvider>
              <Feed stores={stores} />
              {content}
            </InstrumentTokenStoreProvider>
          </OrderStoreProvider>
        </InstrumentStoreProvider>
      </SnackbarProvider>
    </QueryClientProvider>,
  );
  return { cache, stores, text: () => page.baseElement.textContent, close: page.unmount };
};
