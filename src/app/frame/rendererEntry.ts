import { getInstrumentData } from '../../model/page';
import { startLogService } from '../../shell/logging/page';
import { usePercentageLoading } from '../overlays';
import { keepEarlyLink } from './pushes/earlyLink';

/**
 * Starts the main page. The instrument files take longest, so they are on their way before the screens' code is
 * there, and go on loading while the first screen already stands.
 */
export const rendererEntry = async (): Promise<void> => {
  startLogService();
  keepEarlyLink();
  const { appendLoading, removeLoading, setPercent } = usePercentageLoading();
  appendLoading();
  void getInstrumentData(setPercent).finally(removeLoading);
  const { mountApp } = await import('./mountApp');
  mountApp();
};
