import { disconnectXtsMarketSocket } from '../marketdata/main';
import { now } from '../model/clock';
import type { AppWindow, MessageBox, Platform } from '../shell/platform';
import { loggerEvent } from './logFiles';
import { getMainWindowHolder, setMainWindowHolder } from './mainWindowHolder';
import { registerNotifications } from './notifications';
import { keepMainPage } from './pageCrashes';
import { registerIpcGroups } from './requests';
import { scheduleDailySessionExpiry } from './sessionExpiry';
import { wsXtsRegister } from './sockets/register';
import { disconnectXtsInteractiveSockets } from './sockets/xtsInteractive';
import { setupAutoUpdater } from './updater';

/** A link that came before there was a main window. */
let pendingLink: string | undefined;

const besideAnother: MessageBox = {
  kind: 'warning',
  title: 'Pavona is already running',
  message:
    'Two copies on the same accounts carry out every stop loss, limit and copy twice, and that opens positions. Unless this one is for accounts of its own, close it: your stop losses are in the other.',
};

const leftUnwatched: MessageBox = {
  kind: 'warning',
  title: 'Please check your positions',
  message:
    'Some were open when Pavona last ended. Their stop losses, targets, rules and exits have ended with it.',
};

/**
 * Opens the main window and, in the same turn, registers all that its page may ask for. A second main window
 * takes the registrations over from the first.
 */
export const createMainWindow = (platform: Platform): void => {
  const isDevelopment = platform.developmentServer !== undefined;
  const window = platform.openWindow({
    page: 'index',
    size: platform.screenSize(),
    maximized: true,
    developerTools: isDevelopment,
  });

  window.onLoaded(() => {
    window.push('main-process-message', new Date(now()).toLocaleString());
    if (pendingLink) window.push('deeplink-url', pendingLink);
    pendingLink = undefined;
  });
  window.onNextLoad(async () => {
    if (await platform.areLeftUnwatched()) await platform.showMessageBox(window, leftUnwatched);
    if (await platform.isAnotherCopyRunning()) await platform.showMessageBox(window, besideAnother);
  });
  keepMainPage(platform, window);
  platform.listen('removeLoading', (from) => from.push('removeLoading'));
  platform.listen('watched-until', (_, time) => platform.noteWatched(time));
  window.onOpenRefused((address) => {
    if (!address.startsWith('https:')) return;
    platform.openExternal(address).catch((error) => console.error('The browser does not open:', error));
  });

  registerIpcGroups(platform);
  wsXtsRegister(platform, window);
  loggerEvent(platform);
  registerNotifications(platform);
  if (!isDevelopment) setupAutoUpdater(platform, window);
  scheduleDailySessionExpiry(platform, window);

  window.onClosing(async () => closeBrokerSockets(window));
  window.onClosed(platform.quit);
  setMainWindowHolder(window);
};

const closeBrokerSockets = (window: AppWindow) => {
  try {
    disconnectXtsMarketSocket(window.push);
    disconnectXtsInteractiveSockets(window.push, '');
  } catch (error) {
    console.error('Error disconnecting WebSocket:', error);
  }
};

/** A link that the system has given to the program. */
export const receiveLink = (link: string): void => {
  const window = getMainWindowHolder().getMainWindow();
  if (!window) {
    pendingLink = link;
    return;
  }
  window.push('deeplink-url', link);
  window.bringToFront();
};
