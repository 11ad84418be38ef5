import type { ReactNode } from 'react';
import { OrderLatencyProvider } from '../../execution/page';
import { InstrumentTokenStoreProvider, WebSocketProvider } from '../../marketdata/page';
import { InstrumentStoreProvider, OrderStoreProvider, TimeStoreProvider } from '../../model/page';
import { PriceRulesProvider } from '../../rulescreens/page';
import { NoticeProvider, ThemeProviderWithContext, UtilityStoreProvider } from '../../ui/page';
import { ErrorBoundary } from './guards/ErrorBoundary';

interface ContextProvidersProps {
  children: ReactNode;
  /** Another key builds everything inside anew. */
  resetKey?: number;
}

/** The stores that every screen of the main page can read. Each provider may read those around it. */
export const ContextProviders = ({ children, resetKey = 0 }: ContextProvidersProps) => (
  <ErrorBoundary key={resetKey}>
    <ThemeProviderWithContext>
      <UtilityStoreProvider>
        <InstrumentStoreProvider>
          <OrderStoreProvider>
            <TimeStoreProvider>
              <InstrumentTokenStoreProvider>
                <OrderLatencyProvider>
                  <NoticeProvider>
                    <PriceRulesProvider>
                      <WebSocketProvider>{children}</WebSocketProvider>
                    </PriceRulesProvider>
                  </NoticeProvider>
                </OrderLatencyProvider>
              </InstrumentTokenStoreProvider>
            </TimeStoreProvider>
          </OrderStoreProvider>
        </InstrumentStoreProvider>
      </UtilityStoreProvider>
    </ThemeProviderWithContext>
  </ErrorBoundary>
);
