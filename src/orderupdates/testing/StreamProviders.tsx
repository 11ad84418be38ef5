import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { SnackbarProvider } from 'notistack';
import type { ReactNode } from 'react';
import { OrderLatencyProvider } from '../../execution/page';
import { InstrumentStoreProvider, OrderStoreProvider, TimeStoreProvider } from '../../model/page';
import { useWhatReloadCutOff } from '../../rules/page';
import { MultiBrokerSubscriptions } from '../MultiBrokerSubscriptions';

const LastPage = () => void useWhatReloadCutOff();

/** The order streams of all accounts, with no more of the page than they need. Notices stay until they are read. */
export const StreamProviders = ({ cache, children }: { cache: QueryClient; children?: ReactNode }) => (
  <QueryClientProvider client={cache}>
    <SnackbarProvider maxSnack={20} autoHideDuration={null}>
      <InstrumentStoreProvider>
        <OrderStoreProvider>
          <TimeStoreProvider>
            <OrderLatencyProvider>
              <LastPage />
              {children}
              <MultiBrokerSubscriptions />
            </OrderLatencyProvider>
          </TimeStoreProvider>
        </OrderStoreProvider>
      </InstrumentStoreProvider>
    </SnackbarProvider>
  </QueryClientProvider>
);
