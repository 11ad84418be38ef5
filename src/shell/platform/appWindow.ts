import type { Protocol } from 'devtools-protocol';
import { within } from '../../model';
import { type FromPage, RECEIVE, SEND, type ToPage } from '../bridge';
import type { Engine, OpenedPage } from './engine';
import type { EngineSession } from './enginePipe';
import { jsonList } from './jsonList';
import { keepAbove } from './keepAbove';
import type { AppWindow, MessageBox, PagePort, Size, WindowOptions } from './platform';
import { Signal } from './signal';
import { WorkerPort } from './workerPort';

const COOKIE_PATIENCE = 2000;
/** True as soon as a page's own scripts have drawn something. */
const IS_DRAWN = `Boolean(document.querySelector('[id$="root"] > *'))`;

interface PageSource {
  /** The whole address of the page. */
  address: string;
  /** Runs before the page's own scripts, on every load. */
  script: string;
}

/** A window of the program. The object exists before the window has opened. */
export class EngineWindow implements AppWindow {
  readonly #engine: Engine;
  readonly #origin: string;
  readonly #isReady: Promise<OpenedPage>;
  readonly #newPage = new Signal();
  readonly #loaded = new Signal();
  readonly #blankLoaded = new Signal();
  readonly #crashed = new Signal();
  readonly #openRefused = new Signal<string>();
  readonly #closed = new Signal();
  readonly #closing: (() => Promise<void>)[] = [];
  readonly #messages = new Signal<FromPage>();
  readonly #boxes = new Map<number, () => void>();
  readonly #ports = new Map<string, WorkerPort>();
  #page?: OpenedPage;
  #isOpen = true;
  #isCrashed = false;
  /** The window shows our page, not the blank one. */
  #isShown = false;
  /** Another page is loading. Until it comes, no message reaches the present page. */
  #isAwaited = false;
  /** The page's address, with the route to which the page has changed meanwhile. */
  #address: string;
  #outbox: string[] = [];
  #lastId = 0;

  constructor(engine: Engine, page: Promise<OpenedPage>, source: PageSource, options: WindowOptions) {
    this.#engine = engine;
    this.#origin = new URL(source.address).origin;
    this.#address = source.address;
    this.#isReady = page.then((opened) => {
      this.#page = opened;
      engine.onPageClosed(opened.targetId, () => this.#end());
      this.#showPage(opened, source.script + holdMinimumSize(options.minimumSize));
      return opened;
    });
    this.#isReady.catch((error) => {
      console.error('A window does not open:', error);
      this.#end();
    });
    if (options.size) this.#setBounds(options.size);
    if (options.maximized) this.maximize();
    // The window manager finds the window by its title, which comes with the page.
    if (options.alwaysOnTop) this.#loaded.addOnce(() => this.setAlwaysOnTop(true));
    if (options.developerTools) {
      this.#whenReady(({ targetId }) => engine.browser.tell('Target.openDevTools', { targetId }));
    }
  }

  /** The page, which can open further windows; missing while the window itself is opening. */
  get page(): OpenedPage | undefined {
    return this.#page;
  }

  isOpen = () => this.#isOpen;

  push: AppWindow['push'] = (channel, ...values) =>
    this.#tellPage(['push', channel, values.map(readableError)]);

  /** Sends a message to the page's bridge. All messages of one turn go out together. */
  #tellPage = (message: ToPage) => {
    if (!this.#isOpen || !this.#page) return;
    this.#outbox.push(JSON.stringify(message));
    if (this.#outbox.length === 1) queueMicrotask(this.#flush);
  };

  #flush = () => {
    const expression = `globalThis.${RECEIVE}?.(${jsonList(this.#outbox)})`;
    this.#outbox = [];
    this.#page?.session.tell('Runtime.evaluate', { expression });
  };

  answer = (id: string, result: unknown) =>
    this.#tellPage(result === undefined ? ['answer', id] : ['answer', id, result]);
  refuse = (id: string, error: unknown) => this.#tellPage(['failure', id, String(error)]);

  openPort = (): PagePort => {
    const name = `port-${this.#nextId()}`;
    const port = new WorkerPort();
    this.#ports.set(name, port);
    this.#tellPage(['port', name]);
    return port;
  };

  showMessageBox = async ({ title, message }: MessageBox) => {
    if (this.#isCrashed) await this.#showBlankPage();
    await new Promise<void>((settle) => {
      if (!this.#isOpen) return settle();
      const id = this.#nextId();
      this.#boxes.set(id, settle);
      this.#tellPage(['box', id, title, message]);
    });
  };

  /** Replaces a crashed page, which can show nothing, by the blank one. */
  #showBlankPage = async () => {
    const isLoaded = new Promise<void>((settle) => this.#blankLoaded.addOnce(settle));
    this.#page?.session.tell('Page.navigate', { url: this.#engine.blankPage });
    await isLoaded;
    this.push('removeLoading');
  };

  notify = (title: string, body: string) => {
    const id = this.#nextId();
    this.#tellPage(['notify', id, title, body]);
    return { close: () => this.#tellPage(['endNotice', id]) };
  };

  /** A minimized window comes back as it was, maximized or not. */
  bringToFront = () => this.#whenReady(({ session }) => session.tell('Page.bringToFront'));

  maximize = () => this.#setBounds({ windowState: 'maximized' });

  #setBounds = (bounds: Protocol.Browser.Bounds) =>
    this.#whenReady(async ({ targetId }) => {
      const { windowId } = await this.#engine.browser.send('Browser.getWindowForTarget', { targetId });
      await this.#engine.browser.send('Browser.setWindowBounds', { windowId, bounds });
    });

  setAlwaysOnTop = (on: boolean) =>
    this.#whenReady(async ({ session }) => {
      const { result } = await session.send('Runtime.evaluate', { expression: 'document.title' });
      await keepAbove(this.#engine.processId, String(result.value), on);
    });

  reload = () =>
    this.#whenReady(({ session }) => (this.#isShown ? session.tell('Page.reload') : this.#load(session)));

  /** Reloads a page that was still loading when the engine's network process died: the rest of it would never come. */
  loadIfLost = () =>
    this.#whenReady(async ({ session }) => {
      if (this.#isShown && !this.#isAwaited && !this.#isCrashed) {
        const { result } = await session.send('Runtime.evaluate', { expression: IS_DRAWN });
        if (result.value) return;
      }
      console.warn('A page has not come whole, and is loaded again.');
      session.tell('Page.stopLoading');
      this.reload();
    });

  close = () =>
    this.#whenReady(({ targetId }) => this.#engine.browser.tell('Target.closeTarget', { targetId }));

  onNewPage = (listener: () => void) => this.#newPage.add(listener);
  onLoaded = (listener: () => void) => this.#loaded.add(listener);
  onNextLoad = (listener: () => void) => this.#loaded.addOnce(listener);
  onCrashed = (listener: () => void) => this.#crashed.add(listener);
  onClosing = (listener: () => Promise<void>) => void this.#closing.push(listener);
  onClosed = (listener: () => void) => this.#closed.add(listener);
  onOpenRefused = (listener: (address: string) => void) => this.#openRefused.add(listener);
  refuseOpening = (address: string) => this.#openRefused.call(address);
  onMessage = (listener: (message: FromPage) => void) => this.#messages.add(listener);

  /** Acts once the window has opened. A failure does not matter if the window has closed meanwhile. */
  #whenReady = (act: (page: OpenedPage) => unknown) =>
    void this.#isReady.then(act).catch((error) => {
      if (this.#isOpen) console.error(error);
    });

  #nextId = () => {
    this.#lastId += 1;
    return this.#lastId;
  };

  #showPage({ session, isHeld }: OpenedPage, script: string) {
    session.on('Runtime.bindingCalled', ({ payload }) => this.#hear(JSON.parse(payload)));
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.#isAwaited = false;
      this.#isCrashed = false;
      this.#isShown = frame.url !== this.#engine.blankPage;
      if (this.#isShown) this.#address = frame.url + (frame.urlFragment ?? '');
      this.#closeBoxes();
      this.#newPage.call();
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.#page?.targetId) this.#isAwaited = true;
    });
    // Loading may also end without a new page, as after a link that another program opens.
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.#page?.targetId) this.#isAwaited = false;
    });
    session.on('Page.navigatedWithinDocument', ({ url }) => {
      this.#address = url;
    });
    session.on('Page.loadEventFired', () => {
      if (!this.#isShown) return this.#blankLoaded.call();
      // The user must not be able to go back to the blank page, on which no stop loss acts.
      session.tell('Page.resetNavigationHistory');
      this.#loaded.call();
    });
    session.on('Fetch.requestPaused', ({ requestId, request }) =>
      this.#guard(session, requestId, request.url),
    );
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) =>
      this.#ports.get(targetInfo.title)?.connect(this.#engine.workerSession(sessionId)),
    );

    session.on('Inspector.targetCrashed', () => {
      this.#isCrashed = true;
      this.#crashed.call();
    });
    session.tell('Inspector.enable');
    // The main process has this time zone, too, but on Windows the engine does not take it from there.
    session.tell('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Kolkata' });
    session.tell('Page.enable');
    // Without this the binding would end with the document.
    session.tell('Runtime.enable');
    session.tell('Runtime.addBinding', { name: SEND });
    const isScriptSet = session.send('Page.addScriptToEvaluateOnNewDocument', { source: script });
    session.tell('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
    if (isHeld) session.tell('Runtime.runIfWaitingForDebugger');
    else
      isScriptSet.then(
        () => this.#load(session),
        () => {},
      );
  }

  #load = (session: EngineSession) => session.tell('Page.navigate', { url: this.#address });

  /** Our pages have the bridge, so no other page may take their place. */
  async #guard(session: EngineSession, requestId: string, address: string) {
    if (new URL(address).origin !== this.#origin)
      return session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    // The page loads even without an answer: the engine may have the cookie, and a page that never loads cannot trade.
    await within(COOKIE_PATIENCE, this.#engine.letIn()).catch(({ message }) =>
      console.warn('A page loads without a new cookie:', message),
    );
    session.tell('Fetch.continueRequest', { requestId });
  }

  #hear(message: FromPage) {
    if (message[0] === 'open') this.refuseOpening(message[1]);
    else if (message[0] === 'boxClosed') this.#boxes.get(message[1])?.();
    else this.#messages.call(message);
  }

  #closeBoxes() {
    for (const settle of this.#boxes.values()) settle();
    this.#boxes.clear();
  }

  async #end() {
    this.#isOpen = false;
    this.#closeBoxes();
    await Promise.allSettled(this.#closing.map((listener) => listener()));
    this.#closed.call();
  }
}

/** The engine cannot set a smallest size for a window, so the page itself restores it. */
const holdMinimumSize = (size?: Size) =>
  size
    ? `addEventListener('resize', () => {
        const width = Math.max(outerWidth, ${size.width}), height = Math.max(outerHeight, ${size.height});
        if (width > outerWidth || height > outerHeight) resizeTo(width, height);
      });`
    : '';

/** JSON would leave out an error's name and message. */
const readableError = (value: unknown) =>
  value instanceof Error ? { ...value, name: value.name, message: value.message } : value;
