import type { ErrorInfo } from 'react';
import { createRoot } from 'react-dom/client';
import { BrowserRouter, HashRouter } from 'react-router';
import { inDesktop } from '../../shell/bridge/page';
import { connectPageGateway } from '../../shell/gateway/page';
import { logError } from '../../shell/logging/page';
import { keepDoubleClicks } from '../../ui/page';
import { App } from './App';
import { startAgain } from './guards/startAgain';
import { isReturnPage, ReturnPages } from './ReturnPages';

export const mountApp = (): void => {
  if (!inDesktop()) connectPageGateway();
  keepDoubleClicks();
  // The desktop program serves files alone, so there the route stands behind the "#".
  const Router = inDesktop() ? HashRouter : BrowserRouter;
  const onUncaughtError = (failure: unknown) => {
    console.error(failure);
    startAgain();
  };
  // React has drawn the page at its second attempt. By default it would report the first one to the window, and the
  // message about an error would cover a sound page.
  const onRecoverableError = (failure: unknown, { componentStack }: ErrorInfo) => {
    const { cause = failure } = failure as Error;
    console.error(cause);
    logError('The page was drawn only at the second attempt', { failure: String(cause), componentStack });
  };
  createRoot(document.getElementById('root')!, { onUncaughtError, onRecoverableError }).render(
    <Router>{isReturnPage(location.pathname) ? <ReturnPages /> : <App />}</Router>,
  );
};
