import type { Push } from '../shell/channels';
import type { AppWindow } from '../shell/platform';

/** Lets code that knows no window send to the main page. Messages are dropped while there is no main window. */
class MainWindowHolder {
  constructor(private readonly mainWindow?: AppWindow) {}

  sendToRenderer: Push = (channel, ...values) => this.mainWindow?.push(channel, ...values);
  getMainWindow = (): AppWindow | undefined => this.mainWindow;
}

let holder = new MainWindowHolder();

export const getMainWindowHolder = (): MainWindowHolder => holder;

export const setMainWindowHolder = (mainWindow?: AppWindow): void => {
  holder = new MainWindowHolder(mainWindow);
};
