import type { OneWayChannels, RequestChannels } from '../../channels';
import type { AppWindow, LoginView, MessageBox, PagePort, Platform, WindowOptions } from '../platform';

type Listener = (...values: never[]) => unknown;

const listeners = <Name extends string>() => {
  const lists = new Map<Name, Listener[]>();
  return {
    add: (name: Name) => (listener: Listener) => void lists.set(name, [...(lists.get(name) ?? []), listener]),
    call: (name: Name, ...values: unknown[]) =>
      (lists.get(name) ?? []).map((listener) => listener(...(values as never[]))),
  };
};

/** A window without a screen. It notes what it is told, and the test plays the part of the user and of the page. */
export class FakeWindow implements AppWindow {
  readonly pushes: { channel: string; values: unknown[] }[] = [];
  readonly ports: (PagePort & { sent: unknown[]; closed: boolean })[] = [];
  /** What was asked of the window itself, in order: "maximize", "bringToFront", "alwaysOnTop true", "close". */
  readonly calls: string[] = [];
  #open = true;
  #nextLoad: (() => void)[] = [];
  #events = listeners<'newPage' | 'loaded' | 'crashed' | 'closing' | 'closed' | 'openRefused'>();

  constructor(readonly options: WindowOptions) {}

  isOpen = () => this.#open;
  push: AppWindow['push'] = (channel, ...values) => {
    if (this.#open) this.pushes.push({ channel, values });
  };
  openPort = () => {
    const port = {
      sent: [] as unknown[],
      closed: false,
      postMessage: (value: unknown) => void port.sent.push(value),
      close: () => {
        port.closed = true;
      },
    };
    this.ports.push(port);
    return port;
  };
  bringToFront = () => void this.calls.push('bringToFront');
  maximize = () => void this.calls.push('maximize');
  setAlwaysOnTop = (on: boolean) => void this.calls.push(`alwaysOnTop ${on}`);
  reload = () => void this.calls.push('reload');
  close = () => {
    this.calls.push('close');
    this.#end();
  };

  onNewPage = this.#events.add('newPage');
  onLoaded = this.#events.add('loaded');
  onNextLoad = (listener: () => void) => void this.#nextLoad.push(listener);
  onCrashed = this.#events.add('crashed');
  onClosing = this.#events.add('closing');
  onClosed = this.#events.add('closed');
  onOpenRefused = this.#events.add('openRefused');

  /** The window gets a new document. */
  beginLoad = () => void this.#events.call('newPage');
  finishLoad = () => {
    this.#events.call('loaded');
    for (const listener of this.#nextLoad.splice(0)) listener();
  };
  crash = () => void this.#events.call('crashed');
  /** The user closes the window. */
  closeByUser = async () => {
    await Promise.all(this.#events.call('closing'));
    this.#end();
  };
  /** The page tries to open a window. */
  tryToOpen = (address: string) => void this.#events.call('openRefused', address);

  #end() {
    if (!this.#open) return;
    this.#open = false;
    this.#events.call('closed');
  }
}

export class FakeLoginView implements LoginView {
  readonly loaded: string[] = [];
  readonly scripts: string[] = [];
  /** Set to let `load` fail. */
  refusal?: Error;
  #open = true;
  #events = listeners<'navigating' | 'pageReady' | 'loadFailed' | 'closed'>();

  isOpen = () => this.#open;
  /** The address of the page that is shown. The test sets it. */
  shownAddress = '';
  address = () => this.shownAddress;
  load = async (address: string) => {
    this.loaded.push(address);
    if (this.refusal) throw this.refusal;
  };
  run = async (script: string) => void this.scripts.push(script);
  close = () => {
    if (!this.#open) return;
    this.#open = false;
    this.#events.call('closed');
  };

  onNavigating = this.#events.add('navigating');
  onPageReady = this.#events.add('pageReady');
  onLoadFailed = this.#events.add('loadFailed');
  onClosed = this.#events.add('closed');

  /** Sends the page to an address, and tells whether the program has stopped that. */
  navigate = (address: string): boolean => this.#events.call('navigating', address).includes(true);
  finishPage = () => void this.#events.call('pageReady');
  failLoad = (reason: string) => void this.#events.call('loadFailed', reason);
}

/** The desktop for tests of the main process: no window opens, everything is noted. */
export class FakePlatform implements Platform {
  version = '1.0.0';
  packaged = false;
  programFolder = '';
  logFile = '';
  hasLeftUnwatched = false;
  developmentServer?: string;

  readonly windows: FakeWindow[] = [];
  readonly loginViews: FakeLoginView[] = [];
  readonly boxes: { window: AppWindow; box: MessageBox; close: () => void }[] = [];
  readonly notifications: { title: string; body: string; closed: boolean }[] = [];
  readonly openedAddresses: string[] = [];
  readonly linkSchemes: string[] = [];
  suspensionBlocks = 0;
  isSecondCopy = false;
  ended?: 'quit' | 'restart';

  #handlers = new Map<string, Listener>();
  #messageListeners = new Map<string, Listener>();
  #events = listeners<'openAddress' | 'downloadEnded' | 'activate' | 'allWindowsClosed'>();

  whenReady = async () => {};
  screenSize = () => ({ width: 1920, height: 1080 });
  openWindow = (options: WindowOptions) => {
    const window = new FakeWindow(options);
    this.windows.push(window);
    window.onClosed(() => {
      if (!this.windows.some((other) => other.isOpen())) this.#events.call('allWindowsClosed');
    });
    return window;
  };
  openLoginView = () => {
    const view = new FakeLoginView();
    this.loginViews.push(view);
    return view;
  };
  handle: Platform['handle'] = (channel, handler) => void this.#handlers.set(channel, handler as Listener);
  listen: Platform['listen'] = (channel, listener) =>
    void this.#messageListeners.set(channel, listener as Listener);

  showMessageBox = (window: AppWindow, box: MessageBox) =>
    new Promise<void>((close) => void this.boxes.push({ window, box, close }));
  notify = (notification: { title: string; body: string }) => {
    const shown = { ...notification, closed: false };
    this.notifications.push(shown);
    return {
      close: () => {
        shown.closed = true;
      },
    };
  };
  openExternal = async (address: string) => void this.openedAddresses.push(address);
  blockSuspension = () => {
    this.suspensionBlocks += 1;
  };
  isAnotherCopyRunning = async () => this.isSecondCopy;
  areLeftUnwatched = async () => this.hasLeftUnwatched;
  noteWatched = () => {};
  registerLinkScheme = (scheme: string) => void this.linkSchemes.push(scheme);
  onOpenAddress = this.#events.add('openAddress');
  onDownloadEnded = this.#events.add('downloadEnded');
  onActivate = this.#events.add('activate');
  onAllWindowsClosed = this.#events.add('allWindowsClosed');
  quit = () => {
    this.ended = 'quit';
  };
  restart = () => {
    this.ended = 'restart';
  };

  /** A page asks on a channel. */
  invoke = async <Channel extends keyof RequestChannels>(
    from: AppWindow,
    channel: Channel,
    ...values: Parameters<RequestChannels[Channel]>
  ): Promise<Awaited<ReturnType<RequestChannels[Channel]>>> => {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return (await handler(...([from, ...values] as never[]))) as never;
  };
  /** A page sends a one-way message; without a listener it is dropped. */
  send = <Channel extends keyof OneWayChannels>(
    from: AppWindow,
    channel: Channel,
    ...values: OneWayChannels[Channel]
  ) => void this.#messageListeners.get(channel)?.(...([from, ...values] as never[]));

  /** The system hands the program a link. */
  openAddress = (address: string) => void this.#events.call('openAddress', address);
  activate = () => void this.#events.call('activate');
}
