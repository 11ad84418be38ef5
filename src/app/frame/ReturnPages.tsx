import CssBaseline from '@mui/material/CssBaseline';
import { QueryClientProvider } from '@tanstack/react-query';
import { Suspense, useState } from 'react';
import { Route, Routes } from 'react-router';
import { createQueryCache } from '../../model/page';
import { NoticeProvider, ThemeProviderWithContext } from '../../ui/page';
import { ErrorBoundary } from './guards/ErrorBoundary';
import { KambalaRedirect, UpstoxRedirect, ZerodhaRedirect } from './screens';

export const isReturnPage = (pathname: string): boolean => pathname.endsWith('-redirect');

/**
 * The pages to which a broker's own login page leads back. They open only the account that has logged in, and trade
 * nothing: all stop losses wait for the page that follows.
 */
export const ReturnPages = () => {
  const [cache] = useState(createQueryCache);
  return (
    <QueryClientProvider client={cache}>
      <ErrorBoundary>
        <ThemeProviderWithContext>
          <NoticeProvider>
            <CssBaseline />
            <Suspense>
              <Routes>
                <Route path="/upstox-redirect" element={<UpstoxRedirect />} />
                <Route path="/zerodha-redirect" element={<ZerodhaRedirect />} />
                <Route path="/kambala-redirect" element={<KambalaRedirect />} />
              </Routes>
            </Suspense>
          </NoticeProvider>
        </ThemeProviderWithContext>
      </ErrorBoundary>
    </QueryClientProvider>
  );
};
