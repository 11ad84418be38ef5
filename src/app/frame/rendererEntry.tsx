import { createRoot } from 'react-dom/client';
import { BrowserRouter, HashRouter } from 'react-router';
import { connectPageGateway } from '../../gateway/page';
import { getInstrumentData } from '../../model/page';
import { inDesktop } from '../../shell/bridge/page';
import { startLogService } from '../../shell/logging/page';
import { usePercentageLoading } from '../overlays';
import { App } from './App';
import { keepEarlyLink } from './pushes/earlyLink';

/** Starts the main page. The instrument files go on loading while the first screen already stands. */
export const rendererEntry = (): void => {
  startLogService();
  if (!inDesktop()) connectPageGateway();
  keepEarlyLink();
  const root = createRoot(document.getElementById('root')!);

  const { appendLoading, removeLoading, setPercent } = usePercentageLoading();
  appendLoading();
  void getInstrumentData(setPercent).finally(removeLoading);

  // The desktop program serves files alone, so there the route stands behind the "#".
  const Router = inDesktop() ? HashRouter : BrowserRouter;
  root.render(
    <Router>
      <App />
    </Router>,
  );
};
