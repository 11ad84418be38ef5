import type { Push } from '../shell/channels';
import type { AppWindow } from '../shell/platform';

/** Lets code that was given no window speak to the main page. What comes before there is one is dropped. */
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
