import { pause } from '../../model';
import { getInstrumentData } from '../../model/page';
import { inDesktop, ipcBridge } from '../../shell/bridge/page';
import { startLogService } from '../../shell/logging/page';
import { usePercentageLoading } from '../overlays';
import { keepInstrumentFiles } from './keepInstrumentFiles';
import { keepTimersOnTime } from './keepTimersOnTime';
import { keepEarlyLink } from './pushes/earlyLink';

/** The cover goes after this time: the page beneath may have to tell that stop losses cannot act. */
const LONGEST_COVER_MS = 8000;

/**
 * Starts the main page. The instrument files take longest, so they are on their way before the screens' code is
 * there, and go on loading while the first screen already stands.
 */
export const rendererEntry = async (): Promise<void> => {
  if (!inDesktop()) keepTimersOnTime();
  startLogService();
  keepEarlyLink();
  const { appendLoading, removeLoading, setPercent } = usePercentageLoading();
  appendLoading();
  const bridge = ipcBridge();
  if (bridge) keepInstrumentFiles(bridge);
  void Promise.race([getInstrumentData(setPercent), pause(LONGEST_COVER_MS)]).finally(removeLoading);
  const { mountApp } = await import('./mountApp');
  mountApp();
};
