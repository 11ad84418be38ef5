import { createRoot } from 'react-dom/client';
import { BrowserRouter, HashRouter } from 'react-router';
import { inDesktop } from '../../shell/bridge/page';
import { connectPageGateway } from '../../shell/gateway/page';
import { App } from './App';
import { startAgain } from './guards/startAgain';
import { isReturnPage, ReturnPages } from './ReturnPages';

export const mountApp = (): void => {
  if (!inDesktop()) connectPageGateway();
  // The desktop program serves files alone, so there the route stands behind the "#".
  const Router = inDesktop() ? HashRouter : BrowserRouter;
  const onUncaughtError = (failure: unknown) => {
    console.error(failure);
    startAgain();
  };
  createRoot(document.getElementById('root')!, { onUncaughtError }).render(
    <Router>{isReturnPage(location.pathname) ? <ReturnPages /> : <App />}</Router>,
  );
};
