import type { OneWayChannels } from '../shell/channels';
import type { AppWindow, Platform } from '../shell/platform';
import type { IpcNotice, PositionWindowData, SpotWindowData } from '../shell/records';
import { reloadAfterCrash } from './pageCrashes';
import { isTaken, type RelayedChannel } from './relayedMessages';

/** Opens the side windows, and connects them to the main page. All messages between these go through here. */
export const registerWindowChannels = (platform: Platform, mainWindow: () => AppWindow | undefined): void => {
  registerPayoffWindow(platform, mainWindow);
  registerSpotWindow(platform);
  const positionWindow = registerPositionWindow(platform);
  registerMtmWindow(platform);
  relayActions(platform, mainWindow);
  mirrorNotices(platform, () => [positionWindow(), mainWindow()]);
  platform.handle('open-win', (_, hash) => void platform.openWindow({ page: 'index', hash }));
};

/** Passes a window's message on if the channel takes it. */
const relay = <Channel extends RelayedChannel>(
  platform: Platform,
  channel: Channel,
  pass: (value: OneWayChannels[Channel][0], from: AppWindow) => void,
) =>
  platform.listen(channel, (from, ...[value]) => {
    if (isTaken(channel, value)) pass(value, from);
  });

/** After every load, gives the window's page its start data and then removes the loading overlay. */
const greet = (window: AppWindow, pushStartData: () => void) => {
  window.onLoaded(() => {
    pushStartData();
    window.push('removeLoading');
  });
  reloadAfterCrash(window, window.close);
};

const earlierLegsNotice: IpcNotice = {
  message: 'The payoff window still shows its earlier legs. Close it first.',
  options: { variant: 'warning', key: 'earlier-payoff', fromIpc: false },
};

const registerPayoffWindow = (platform: Platform, mainWindow: () => AppWindow | undefined) => {
  let window: AppWindow | undefined;
  let showsAnOrder = false;

  platform.listen('open-window-b', (_, data) => {
    if (window?.isOpen()) {
      if (showsAnOrder || data.customOrders) mainWindow()?.push('enqueue-snackbar', earlierLegsNotice);
      return window.bringToFront();
    }
    showsAnOrder = data.customOrders !== undefined;
    const opened = platform.openWindow({
      page: 'secondWindow',
      size: { width: 700, height: 600 },
      alwaysOnTop: true,
    });
    greet(opened, () => opened.push('winB_theme', data));
    window = opened;
  });
  relay(platform, 'window-b-positions', (data) => window?.push('receive-in-window-b', data));
};

const registerSpotWindow = (platform: Platform) => {
  let window: AppWindow | undefined;
  let kept: SpotWindowData | undefined;

  const pushStartData = () => {
    if (kept) window?.push('spotWindow_theme', { initialTab: 0, selectedSymbol: 'NIFTY', ...kept });
  };

  platform.listen('open-spot-window', (_, data) => {
    kept = data;
    if (window?.isOpen()) {
      window.bringToFront();
      return pushStartData();
    }
    window = platform.openWindow({
      page: 'spotWindow',
      query: {
        initialTab: String(data.initialTab ?? 0),
        selectedSymbol: data.selectedSymbol ?? 'NIFTY',
      },
      size: { width: 1050, height: 720 },
      minimumSize: { width: 620, height: 380 },
      alwaysOnTop: data.alwaysOnTop !== false,
    });
    greet(window, pushStartData);
    window.onClosed(() => {
      kept = undefined;
    });
  });

  platform.listen('spot-window-ready', pushStartData);
  platform.handle('get-spot-window-data', () => kept ?? null);
  platform.handle('is-spot-window-open', () => window?.isOpen() ?? false);
  relay(platform, 'spot-window-data', (data) => window?.push('receive-in-spot-window', data));
};

const registerPositionWindow = (platform: Platform) => {
  let window: AppWindow | undefined;
  let kept: PositionWindowData | undefined;

  const pushStartData = () => {
    if (!kept) return;
    const { theme, brokerData, indexContractExpirations, userSettings } = kept;
    window?.push('positionWindow', { theme, brokerData, indexContractExpirations, userSettings });
  };

  platform.listen('open-position-window', (_, data) => {
    kept = data;
    if (window?.isOpen()) {
      if (data.alwaysOnTop !== undefined) window.setAlwaysOnTop(data.alwaysOnTop);
      window.bringToFront();
      return pushStartData();
    }
    window = platform.openWindow({
      page: 'brokerPositions',
      size: platform.screenSize(),
      maximized: true,
      alwaysOnTop: data.alwaysOnTop !== false,
      developerTools: platform.developmentServer !== undefined,
    });
    greet(window, pushStartData);
    window.onClosed(() => {
      kept = undefined;
    });
  });

  platform.listen('position-window-ready', pushStartData);
  platform.handle('get-position-window-data', () => kept ?? null);
  platform.handle('is-position-window-open', () => window?.isOpen() ?? false);
  relay(platform, 'position-window-data', (data) => {
    if (kept) kept = { ...kept, ...presentFields(data) };
    window?.push('receive-in-position-window', data);
  });

  return () => window;
};

const presentFields = <Data extends object>(data: Data) =>
  Object.fromEntries(Object.entries(data).filter(([, value]) => value !== undefined)) as Data;

const registerMtmWindow = (platform: Platform) => {
  let window: AppWindow | undefined;

  platform.listen('open-mtmhistory-window', (_, data) => {
    if (window?.isOpen()) return window.bringToFront();
    const opened = platform.openWindow({
      page: 'mtmChartWindow',
      size: { width: 700, height: 500 },
      alwaysOnTop: true,
      developerTools: platform.developmentServer !== undefined,
    });
    greet(opened, () => opened.push('mtmChartWindow_data', data));
    window = opened;
  });
  platform.handle('is-mtmhistory-window-open', () => window?.isOpen() ?? false);
  relay(platform, 'mtmhistory-window-data', (data) => window?.push('receive-in-mtmhistory-window', data));
};

/** Passes on what the user does in a side window, because the main page carries it out. */
const relayActions = (platform: Platform, mainWindow: () => AppWindow | undefined) => {
  platform.listen('auto-reconcile-clicked', () => mainWindow()?.push('auto-reconcile'));
  platform.listen('refresh-page-clicked', () => mainWindow()?.push('refresh-page'));
  relay(platform, 'execute-exit-clicked', (accountId) => mainWindow()?.push('execute-exit', accountId));
  relay(platform, 'update-broker-multiplier', (change) => mainWindow()?.push('broker-multiplier', change));
  relay(platform, 'mtmhistory-window-selectedBroker', (accountId) =>
    mainWindow()?.push('mtmhistory-selected-broker', accountId),
  );
};

/** A notice shown in one window appears in the others that show notices, never again in its own. */
const mirrorNotices = (platform: Platform, windows: () => (AppWindow | undefined)[]) => {
  for (const channel of ['enqueue-snackbar', 'show-snackbar'] as const)
    relay(platform, channel, (notice, from) => {
      for (const window of windows()) if (window !== from) window?.push('enqueue-snackbar', notice);
    });
};
