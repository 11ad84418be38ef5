import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { EngineWindow } from './appWindow';
import { ChannelHandlers } from './channelHandlers';
import { Engine } from './engine';
import { areLeftUnwatched, isAnotherCopyRunning, receiveLinks, registerLinkScheme } from './links';
import { EngineLoginView } from './loginView';
import type { PageServer } from './pageServer';
import type { AppWindow, Platform, Size, WindowOptions } from './platform';
import {
  makeInstanceFolder,
  noteWatched,
  removeOldInstances,
  removeStoredData,
  userDataFolder,
} from './profiles';
import { RESTART } from './restart';
import { fitToScreen } from './screenZoom';
import { Signal } from './signal';
import { blockSuspension, openExternal } from './system';

interface DesktopOptions {
  /** Holds package.json and the built program. */
  programFolder: string;
  /** The browser to open windows with. */
  browser: string;
  pageServer: PageServer;
  developmentServer?: string;
  /** Without a screen, for tests. */
  headless: boolean;
  /** Lets a test drive the windows from outside; 0 takes a free port. */
  debuggingPort?: number;
  /** A link that the program was started with. */
  link?: string;
  /** Called when everything here has ended. */
  exit(code: number): void;
}

/** The desktop on the browser engine that the user's system has. */
export const startDesktop = (options: DesktopOptions): Platform => {
  const { programFolder, pageServer, developmentServer } = options;
  const { version } = JSON.parse(readFileSync(join(programFolder, 'package.json'), 'utf8'));
  const bridge = readFileSync(join(programFolder, 'dist/windowBridge.js'), 'utf8');
  // A development server does not serve the settings, so they come with the bridge.
  const script = developmentServer ? pageServer.handover() + bridge : bridge;
  const origin = developmentServer ? new URL(developmentServer).origin : pageServer.origin;

  const unwatched = areLeftUnwatched();
  const engine = new Engine({
    executable: options.browser,
    profileFolder: makeInstanceFolder(),
    blankPage: `${origin}/blank.html`,
    cookie: pageServer.cookie,
    headless: options.headless,
    debuggingPort: options.debuggingPort,
  });
  const channels = new ChannelHandlers();
  const windows = new Set<EngineWindow>();
  const addressOpened = new Signal<string>();
  const activated = new Signal();
  const allClosed = new Signal();
  let screen: Size = { width: 0, height: 0 };
  let isFirstPageTaken = false;

  const prepare = async () => {
    const { session } = await engine.firstPage;
    const { browser } = engine;
    const [{ result }] = await Promise.all([
      session.send('Runtime.evaluate', {
        expression: '({ width: screen.width, height: screen.height })',
        returnByValue: true,
      }),
      // From then on the engine refuses all other permissions.
      browser.send('Browser.grantPermissions', {
        origin,
        permissions: ['notifications', 'clipboardSanitizedWrite'],
      }),
      browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
    ]);
    screen = result.value;
    // The start does not wait for the zoom: without it everything works, but less fits on the screen.
    fitToScreen(engine, screen.width).catch((error) =>
      console.warn('The pages keep their size:', error.message),
    );
  };
  let isEnding = false;
  const isReady = prepare().catch((error) => {
    if (!isEnding) throw error;
    // The user has quit during the start. That is no failure, and nothing more may happen.
    return new Promise<void>(() => {});
  });

  const openWindow = (windowOptions: WindowOptions): AppWindow => {
    const address = pageAddress(origin, windowOptions);
    const opener = [...windows].find((window) => window.isOpen() && window.page)?.page;
    const page = isFirstPageTaken
      ? engine.openPage(opener, address, windowOptions.size)
      : isReady.then(() => engine.firstPage);
    isFirstPageTaken = true;
    const source = { address, script };
    const window = new EngineWindow(engine, page, source, windowOptions);
    windows.add(window);
    window.onMessage((message) => channels.hear(window, message));
    window.onClosed(() => {
      windows.delete(window);
      if (windows.size === 0) allClosed.call();
    });
    return window;
  };

  // The middle mouse button and the system's dock open pages without asking our scripts.
  engine.onStrayPage((address) => {
    const [window] = windows;
    if (window) window.refuseOpening(address);
    else activated.call();
  });
  engine.onNetworkRestart(() => {
    for (const window of windows) window.loadIfLost();
  });
  receiveLinks((link) => addressOpened.call(link));
  isReady.then(removeOldInstances, () => {});

  const end = async (exitCode: number) => {
    if (isEnding) return;
    isEnding = true;
    await engine.stop();
    await removeStoredData();
    pageServer.stop();
    options.exit(exitCode);
  };

  return {
    version,
    packaged: !existsSync(join(programFolder, 'src')),
    programFolder,
    logFile: join(userDataFolder(), 'pavona.log'),
    developmentServer,
    whenReady: () => isReady,
    screenSize: () => screen,
    openWindow,
    openLoginView: (viewOptions) => new EngineLoginView(engine, viewOptions),
    handle: channels.handle,
    listen: channels.listen,
    showMessageBox: (window, box) => (window as EngineWindow).showMessageBox(box),
    notify: ({ title, body }) => [...windows][0]?.notify(title, body) ?? { close: () => {} },
    openExternal,
    noteWatched,
    blockSuspension,
    isAnotherCopyRunning,
    areLeftUnwatched: () => unwatched,
    registerLinkScheme: (scheme) => {
      const command = [process.execPath, join(programFolder, 'scripts/start.mjs')];
      registerLinkScheme(scheme, command).catch((error) =>
        console.warn('Links do not open the program:', error.message),
      );
    },
    onOpenAddress: (listener) => {
      addressOpened.add(listener);
      if (options.link) listener(options.link);
    },
    onDownloadEnded: (listener) =>
      engine.browser.on('Browser.downloadProgress', ({ state, filePath = 'the download folder' }) => {
        if (state !== 'inProgress') listener(state === 'completed' ? filePath : undefined);
      }),
    onActivate: (listener) => activated.add(listener),
    onAllWindowsClosed: (listener) => allClosed.add(listener),
    quit: () => void end(0),
    restart: () => void end(RESTART),
  };
};

const pageAddress = (origin: string, { page, query = {}, hash = '' }: WindowOptions): string => {
  const address = new URL(page === 'index' ? '/' : `/${page}.html`, origin);
  address.search = new URLSearchParams(query).toString();
  address.hash = hash;
  return address.href;
};
