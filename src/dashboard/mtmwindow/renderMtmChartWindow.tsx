import { createRoot } from 'react-dom/client';
import { ipcBridge } from '../../shell/bridge/page';
import { WindowTheme } from '../../ui/page';
import { MtmHistoryWindow } from './MtmHistoryWindow';

/** The start data comes once, when the page has loaded: call this in the page's first turn. */
export const renderMtmChartWindow = (): void => {
  const root = createRoot(document.getElementById('root')!);
  ipcBridge()?.on('mtmChartWindow_data', (_event, { theme = 'dark', ...start }) =>
    root.render(
      <WindowTheme mode={theme}>
        <MtmHistoryWindow {...start} />
      </WindowTheme>,
    ),
  );
};
