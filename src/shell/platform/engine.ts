import { type ChildProcess, spawn } from 'node:child_process';
import { release } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import { EnginePipe, type EngineSession } from './enginePipe';
import type { Size } from './platform';

export interface EngineOptions {
  executable: string;
  profileFolder: string;
  /** The page server's address. Every window starts on its blank page. */
  origin: string;
  /** Without a screen, for tests. */
  headless: boolean;
  debuggingPort?: number;
}

/** A page as the engine opened it, before it shows anything. */
export interface OpenedPage {
  targetId: string;
  session: EngineSession;
}

const BLANK_PAGE = '/blank.html';

/** The page on which every window starts. */
export const isBlankPage = (address: string) => new URL(address).pathname === BLANK_PAGE;

/** The system's browser as a window system: it opens pages without a browser's bars, and no others. */
export class Engine {
  readonly #pipe: EnginePipe;
  readonly #process: ChildProcess;
  readonly #expected = new Map<string, (targetId: string) => void>();
  readonly #known = new Set<string>();
  readonly #isolatedSessions = new Set<string>();
  readonly #closeListeners = new Map<string, () => void>();
  readonly #firstPage: Promise<string>;
  readonly #origin: string;
  #pageCount = 0;
  #strayListener: (address: string) => void = () => {};

  constructor({ executable, profileFolder, origin, headless, debuggingPort }: EngineOptions) {
    this.#origin = origin;
    const firstAddress = this.#blankAddress();
    this.#process = spawn(
      executable,
      [
        ...engineArguments(profileFolder, headless),
        ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
        `--app=${firstAddress}`,
      ],
      // Ctrl-C goes to the whole group; the engine has to outlive it until the main process has shut its sockets.
      { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], detached: process.platform !== 'win32' },
    );
    const [, , , output, input] = this.#process.stdio;
    this.#pipe = new EnginePipe(output as Writable, input as Readable);
    this.#firstPage = this.#expectPage(firstAddress);
    this.#watchPages();
  }

  /** Settles when the engine's process has ended; rejects when it could not be started. */
  readonly ended = () =>
    new Promise<void>((settle, fail) => {
      if (this.#process.exitCode !== null) return settle();
      this.#process.once('exit', () => settle()).once('error', fail);
    });

  get processId(): number {
    return this.#process.pid ?? 0;
  }

  get browser(): EngineSession {
    return this.#pipe.browser;
  }

  /** The page that the engine has started with. */
  async firstPage(): Promise<OpenedPage> {
    return this.#attach(await this.#firstPage);
  }

  /** One more window. Only an open page can open one without a browser's bars. */
  async openPage(opener: EngineSession | undefined, size?: Size): Promise<OpenedPage> {
    if (!opener) return this.#openThroughTab(size);
    const address = this.#blankAddress();
    const opened = this.#expectPage(address);
    await openPopup(opener, address, size);
    return this.#attach(await opened);
  }

  /** A window in a session of its own, which ends with `closeSession`. */
  async openIsolatedPage(size: Size): Promise<OpenedPage & { closeSession: () => void }> {
    const { browserContextId } = await this.browser.send('Target.createBrowserContext', {
      disposeOnDetach: true,
    });
    this.#isolatedSessions.add(browserContextId);
    const page = await this.#openThroughTab(size, browserContextId);
    return {
      ...page,
      closeSession: () => this.browser.tell('Target.disposeBrowserContext', { browserContextId }),
    };
  }

  /** Where no page is open yet, a minimized tab opens the window and goes. */
  async #openThroughTab(size?: Size, browserContextId?: string): Promise<OpenedPage> {
    const { targetId } = await this.browser.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      newWindow: true,
      windowState: 'minimized',
    });
    const tab = await this.#attach(targetId);
    const page = await this.openPage(tab.session, size);
    this.browser.tell('Target.closeTarget', { targetId });
    return page;
  }

  /** Speaks with a page's worker that the engine has attached by itself. */
  workerSession(sessionId: string): EngineSession {
    return this.#pipe.session(sessionId);
  }

  onPageClosed(targetId: string, listener: () => void): void {
    this.#closeListeners.set(targetId, listener);
  }

  /** Called with the address of every page that was opened past this class; it is closed again. */
  onStrayPage(listener: (address: string) => void): void {
    this.#strayListener = listener;
  }

  async stop(): Promise<void> {
    this.browser.tell('Browser.close');
    const forced = setTimeout(() => this.#process.kill('SIGKILL'), 3000);
    await this.ended();
    clearTimeout(forced);
  }

  #blankAddress(): string {
    this.#pageCount += 1;
    return `${this.#origin}${BLANK_PAGE}?${this.#pageCount}`;
  }

  #expectPage(address: string): Promise<string> {
    return new Promise((settle) => this.#expected.set(address, settle));
  }

  async #attach(targetId: string): Promise<OpenedPage> {
    this.#known.add(targetId);
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    return { targetId, session: this.#pipe.session(sessionId) };
  }

  #watchPages() {
    const look = ({ targetInfo }: { targetInfo: Protocol.Target.TargetInfo }) => {
      const { type, targetId, url, browserContextId = '' } = targetInfo;
      if (type !== 'page' || this.#known.has(targetId) || !url || url === 'about:blank') return;
      const expected = this.#expected.get(url);
      this.#expected.delete(url);
      if (expected) return expected(targetId);
      // A broker's login page may open what it likes in its own session.
      if (url.startsWith('devtools:') || this.#isolatedSessions.has(browserContextId)) return;
      this.browser.tell('Target.closeTarget', { targetId });
      this.#strayListener(url);
    };
    this.browser.on('Target.targetCreated', look);
    this.browser.on('Target.targetInfoChanged', look);
    this.browser.on('Target.targetDestroyed', ({ targetId }) => this.#reportClosed(targetId));
    this.#process.on('exit', () => {
      for (const targetId of [...this.#closeListeners.keys()]) this.#reportClosed(targetId);
    });
    this.browser.tell('Target.setDiscoverTargets', { discover: true });
  }

  #reportClosed(targetId: string) {
    const listener = this.#closeListeners.get(targetId);
    this.#closeListeners.delete(targetId);
    listener?.();
  }
}

const openPopup = async (opener: EngineSession, address: string, size?: Size) => {
  const features = ['popup', 'noopener', ...(size ? [`width=${size.width}`, `height=${size.height}`] : [])];
  // The page's own window.open is refused; an isolated world still has the engine's.
  const { frameTree } = await opener.send('Page.getFrameTree');
  const { executionContextId } = await opener.send('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
  });
  await opener.send('Runtime.evaluate', {
    expression: `void open(${JSON.stringify(address)}, '', '${features.join()}')`,
    contextId: executionContextId,
    userGesture: true,
  });
};

const engineArguments = (profileFolder: string, headless: boolean): string[] => [
  '--remote-debugging-pipe',
  `--user-data-dir=${profileFolder}`,
  '--class=Pavona',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-extensions',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-features=Translate,MediaRouter',
  '--password-store=basic',
  '--use-mock-keychain',
  // Rules run on timers: a hidden or covered window keeps its full rate.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  ...(headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
  // The engine refuses to run as root with its sandbox on.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  // The graphics drivers of Windows 7 are not up to it.
  ...(process.platform === 'win32' && release().startsWith('6.1') ? ['--disable-gpu'] : []),
];
