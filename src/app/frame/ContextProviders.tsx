import type { ReactNode } from 'react';
import { OrderLatencyProvider } from '../../execution/page';
import { InstrumentTokenStoreProvider, WebSocketProvider } from '../../marketdata/page';
import { InstrumentStoreProvider, OrderStoreProvider, TimeStoreProvider } from '../../model/page';
import { PriceRulesProvider } from '../../rulescreens/page';
import { NoticeProvider, ThemeProviderWithContext, UtilityStoreProvider } from '../../ui/page';
import { ErrorBoundary } from './guards/ErrorBoundary';

interface ContextProvidersProps {
  children: ReactNode;
  /** Another key builds all that stands below anew. */
  resetKey?: number;
}

/** What every screen of the main page can ask. Each provider reads those around it. */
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
