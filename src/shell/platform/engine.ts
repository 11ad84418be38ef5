import { type ChildProcess, spawn } from 'node:child_process';
import { release } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import { EnginePipe, type EngineSession } from './enginePipe';
import type { Size } from './platform';

interface EngineOptions {
  executable: string;
  profileFolder: string;
  /** A page without content, on which the first window waits. */
  blankPage: string;
  /** The cookie that gives access to our pages. */
  cookie: Protocol.Network.CookieParam;
  /** Without a screen, for tests. */
  headless: boolean;
  debuggingPort?: number;
}

export interface OpenedPage {
  targetId: string;
  session: EngineSession;
  /** The page loads nothing until "Runtime.runIfWaitingForDebugger". */
  isHeld: boolean;
}

/** The system's browser as a window system: it opens our pages without a browser's bars, and no others. */
export class Engine {
  readonly blankPage: string;
  readonly firstPage: Promise<OpenedPage>;
  readonly #cookie: Protocol.Network.CookieParam;
  readonly #pipe: EnginePipe;
  readonly #process: ChildProcess;
  /** Callers that wait until a page has opened a window for them, by that page's id. */
  readonly #openings = new Map<string, ((page: OpenedPage) => void)[]>();
  readonly #tabs = new Map<string, OpenedPage>();
  readonly #isolatedSessions = new Set<string>();
  readonly #strays = new Set<string>();
  readonly #closeListeners = new Map<string, () => void>();
  #receiveFirstPage: (page: OpenedPage) => void = () => {};
  #strayListener: (address: string) => void = () => {};
  #networkListener = () => {};
  /** The id of the engine's network process. */
  #networkProcess?: number;

  constructor({ executable, profileFolder, blankPage, cookie, headless, debuggingPort }: EngineOptions) {
    this.blankPage = blankPage;
    this.#cookie = cookie;
    this.#process = spawn(
      executable,
      [
        ...engineArguments(profileFolder, headless),
        ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
        `--app=${blankPage}`,
      ],
      // Detached, since Ctrl-C ends the whole group: the engine stays until the main process has closed its sockets.
      { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], detached: process.platform !== 'win32' },
    );
    const [, , , output, input] = this.#process.stdio;
    this.#pipe = new EnginePipe(output as Writable, input as Readable);
    let complaints = '';
    const hear = (text: Buffer) => {
      complaints += text;
    };
    this.#process.stderr!.on('data', hear);
    this.firstPage = new Promise((settle, fail) => {
      this.#receiveFirstPage = (page) => {
        settle(page);
        this.#process.stderr!.off('data', hear).resume();
      };
      this.#process.once('error', fail);
      // Not "exit", because the engine's last output may come after that.
      this.#process.once('close', (code) => {
        const ended = `${executable} has ended without opening a window (exit code ${code}).`;
        fail(new Error(`${ended}\n${complaints}`.trim()));
      });
    });
    this.#watchPages();
    setInterval(() => this.#lookAtNetwork().catch(() => {}), NETWORK_LOOK_MS).unref();
  }

  get processId(): number {
    return this.#process.pid ?? 0;
  }

  /** Speaks with the engine as a whole. */
  get browser(): EngineSession {
    return this.#pipe.browser;
  }

  /**
   * Gives the engine the cookie for our pages, before every load, because a crash of the engine's network process may
   * lose it. Only a cookie with an expiry date survives, and only once it is on the disk, after half a minute.
   */
  async letIn(): Promise<void> {
    const expires = Date.now() / 1000 + COOKIE_LASTS;
    await this.browser.send('Storage.setCookies', { cookies: [{ ...this.#cookie, expires }] });
  }

  /** Opens a further window and holds its page before it loads. Only a page can open one without a browser's bars. */
  async openPage(opener: OpenedPage | undefined, address: string, size?: Size): Promise<OpenedPage> {
    if (!opener) return this.#openThroughTab(address, size);
    const { targetId, session } = opener;
    return new Promise<OpenedPage>((settle, fail) => {
      this.#openings.set(targetId, [...(this.#openings.get(targetId) ?? []), settle]);
      openPopup(session, address, size).catch((error) => {
        // This caller gets no page, so the opener's next page belongs to the next caller.
        const waiting = this.#openings.get(targetId) ?? [];
        this.#openings.set(
          targetId,
          waiting.filter((other) => other !== settle),
        );
        fail(error);
      });
    });
  }

  /** An empty window in a session of its own, which ends with `closeSession`. */
  async openIsolatedPage(size: Size): Promise<OpenedPage & { closeSession: () => void }> {
    const { browserContextId } = await this.browser.send('Target.createBrowserContext', {
      disposeOnDetach: true,
    });
    this.#isolatedSessions.add(browserContextId);
    const page = await this.#openThroughTab(EMPTY, size, browserContextId);
    page.session.tell('Runtime.runIfWaitingForDebugger');
    return {
      ...page,
      closeSession: () => this.browser.tell('Target.disposeBrowserContext', { browserContextId }),
    };
  }

  /** Runs a script on a page of the engine itself, in a tab that the user does not see. */
  async runOnOwnPage(address: string, expression: string): Promise<void> {
    const { targetId } = await this.browser.send('Target.createTarget', {
      url: EMPTY,
      newWindow: true,
      windowState: 'minimized',
      // Otherwise X11 shows the window for a moment before it is minimized.
      background: true,
    });
    // Closing the tab also ends a script that would run for ever.
    const close = () => this.browser.tell('Target.closeTarget', { targetId });
    const overdue = setTimeout(close, 10_000);
    try {
      const { session } = this.#tabs.get(targetId)!;
      await session.send('Page.navigate', { url: address });
      const { exceptionDetails } = await session.send('Runtime.evaluate', { expression, awaitPromise: true });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
    } finally {
      clearTimeout(overdue);
      close();
    }
  }

  /** Speaks with a page's worker that the engine has attached by itself. */
  workerSession(sessionId: string): EngineSession {
    return this.#pipe.session(sessionId);
  }

  onPageClosed(targetId: string, listener: () => void): void {
    this.#closeListeners.set(targetId, listener);
  }

  /** Called with the address of every page that was not opened through this class. Such a page is closed at once. */
  onStrayPage(listener: (address: string) => void): void {
    this.#strayListener = listener;
  }

  /** Called when the process that brings the pages their files has died and another has taken its place. */
  onNetworkRestart(listener: () => void): void {
    this.#networkListener = listener;
  }

  async stop(): Promise<void> {
    if (this.#process.exitCode !== null || this.#process.signalCode !== null) return;
    const ended = new Promise((settle) => this.#process.once('exit', settle));
    this.browser.tell('Browser.close');
    const forced = setTimeout(() => this.#process.kill('SIGKILL'), 3000);
    await ended;
    clearTimeout(forced);
  }

  /** Opens a window where no page is there to open it: a minimized tab does so, and is closed again. */
  async #openThroughTab(address: string, size?: Size, browserContextId?: string): Promise<OpenedPage> {
    const { targetId } = await this.browser.send('Target.createTarget', {
      url: EMPTY,
      browserContextId,
      newWindow: true,
      windowState: 'minimized',
    });
    const page = await this.openPage(this.#tabs.get(targetId), address, size);
    this.browser.tell('Target.closeTarget', { targetId });
    return page;
  }

  #watchPages() {
    const { browser } = this;
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const { targetId, url, openerId, browserContextId = '' } = targetInfo;
      const page = { targetId, session: this.#pipe.session(sessionId), isHeld: waitingForDebugger };
      const waiting = openerId && this.#openings.get(openerId)?.shift();
      if (waiting) return waiting(page);
      if (url === this.blankPage) return this.#receiveFirstPage(page);
      if (url === EMPTY) this.#tabs.set(targetId, page);
      else if (!this.#isolatedSessions.has(browserContextId)) return this.#refuse(targetInfo);
      // In its own session, a broker's login page may open further pages.
      page.session.tell('Runtime.runIfWaitingForDebugger');
    });
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
      if (this.#strays.has(targetInfo.targetId)) this.#refuse(targetInfo);
    });
    browser.on('Target.detachedFromTarget', ({ targetId = '' }) => this.#reportClosed(targetId));
    this.#process.on('exit', () => {
      for (const targetId of [...this.#closeListeners.keys()]) this.#reportClosed(targetId);
    });
    browser.tell('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
    browser.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  async #lookAtNetwork() {
    const { processInfo } = await this.browser.send('SystemInfo.getProcessInfo');
    const current = processInfo.find(({ type }) => type.includes('NetworkService'))?.id;
    if (!current || current === this.#networkProcess) return;
    const isAnother = this.#networkProcess !== undefined;
    this.#networkProcess = current;
    if (isAnother) this.#networkListener();
  }

  /** Closes a page that the program has not opened. A held page gets its address a little later, and is closed then. */
  #refuse({ targetId, url }: Protocol.Target.TargetInfo) {
    if (!url) return void this.#strays.add(targetId);
    this.#strays.delete(targetId);
    this.browser.tell('Target.closeTarget', { targetId });
    this.#strayListener(url);
  }

  #reportClosed(targetId: string) {
    const listener = this.#closeListeners.get(targetId);
    this.#closeListeners.delete(targetId);
    listener?.();
  }
}

const EMPTY = 'about:blank';

const NETWORK_LOOK_MS = 1000;

/** In seconds. Each load renews the cookie, at least once a trading day, and it is deleted when the program ends. */
const COOKIE_LASTS = 7 * 86_400;

const openPopup = async (opener: EngineSession, address: string, size?: Size) => {
  // In our pages window.open is replaced by a function that refuses. An isolated world still has the engine's own.
  const { frameTree } = await opener.send('Page.getFrameTree');
  const { executionContextId } = await opener.send('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
  });
  await opener.send('Runtime.callFunctionOn', {
    functionDeclaration: openInTheMiddle,
    arguments: [address, size?.width, size?.height].map((value) => ({ value })),
    executionContextId,
    userGesture: true,
  });
};

/** Runs in the opening page. */
const openInTheMiddle = `(address, width, height) => {
  const place = width
    ? [',width=', width, ',height=', height,
       ',left=', Math.max(0, screen.availWidth - width) / 2, ',top=', Math.max(0, screen.availHeight - height) / 2]
    : [];
  open(address, '', 'popup,noopener' + place.join(''));
}`;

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
  // Containers, where tests run, have little shared memory.
  ...(headless ? ['--headless=new', '--screen-info={1920x1080}', '--disable-dev-shm-usage'] : []),
  // The engine refuses to run as root with its sandbox on.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  // The graphics drivers of Windows 7 cannot cope with the engine.
  ...(process.platform === 'win32' && release().startsWith('6.1') ? ['--disable-gpu'] : []),
];
