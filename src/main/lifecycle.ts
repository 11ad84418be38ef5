import type { Platform } from '../shell/platform';
import type { IpcNotice } from '../shell/records';
import { connectMainGateway } from './gateway';
import { createMainWindow, receiveLink } from './mainWindow';
import { getMainWindowHolder, setMainWindowHolder } from './mainWindowHolder';
import { registerInteractivePort } from './sockets/interactivePort';
import { registerWindowChannels } from './windows';

const LINK_SCHEME = 'pavona';

const downloadNotice = (path: string | undefined): IpcNotice =>
  path
    ? { message: `Saved to ${path}`, options: { variant: 'success', key: path, fromIpc: false } }
    : {
        message: 'The file could not be saved',
        options: { variant: 'error', key: 'download', fromIpc: false },
      };

/** The program from its start to its end, on whatever desktop it is given. */
export const runProgram = async (platform: Platform): Promise<void> => {
  const mainWindow = () => getMainWindowHolder().getMainWindow();
  connectMainGateway(mainWindow);
  registerWindowChannels(platform, mainWindow);

  platform.onOpenAddress(receiveLink);
  platform.onDownloadEnded((path) => mainWindow()?.push('enqueue-snackbar', downloadNotice(path)));
  platform.onActivate(() => {
    if (!mainWindow()) createMainWindow(platform);
  });
  platform.onAllWindowsClosed(() => {
    setMainWindowHolder();
    if (process.platform !== 'darwin') platform.quit();
  });

  await platform.whenReady();
  platform.registerLinkScheme(LINK_SCHEME);
  registerInteractivePort(platform);
  createMainWindow(platform);
  platform.blockSuspension();
};
