import type { OneWayChannels, PushChannels, RequestChannels } from '../channels';

/**
 * All that the main process asks of the desktop: windows, the channels to their pages, and a few services
 * of the operating system. Nothing outside this folder knows what stands behind it.
 *
 * Calls that return nothing take effect in the order in which they are made. A call on a window that is
 * gone does nothing.
 */
export interface Platform {
  readonly version: string;
  /** True in an installed copy, false when the program runs from its sources. */
  readonly packaged: boolean;
  /** The folder that holds the program's package.json; an update replaces what is in it. */
  readonly programFolder: string;
  /** The file for the program's own diagnostics, kept from run to run. */
  readonly logFile: string;
  /** The address that serves the pages while they are being developed. */
  readonly developmentServer?: string;

  /** Settles when windows can be opened. Channels may be registered before. */
  whenReady(): Promise<void>;
  /** Width and height of the primary display; known once the platform is ready. */
  screenSize(): Size;

  /** The window exists at once; its page loads from then on. */
  openWindow(options: WindowOptions): AppWindow;
  openLoginView(options: LoginViewOptions): LoginView;

  /** Answers the requests of a channel. A later registration of the same channel replaces the earlier one. */
  handle<Channel extends keyof RequestChannels>(channel: Channel, handler: RequestHandler<Channel>): void;
  /** Hears the one-way messages of a channel. A later registration of the same channel replaces the earlier one. */
  listen<Channel extends keyof OneWayChannels>(channel: Channel, listener: MessageListener<Channel>): void;

  /** Shows a box on the window, in place of a page that has crashed. Settles when the box closes, however it closes. */
  showMessageBox(window: AppWindow, box: MessageBox): Promise<void>;
  notify(notification: { title: string; body: string }): { close(): void };
  /** Opens an address with the program that the system has for its scheme, a web page in the browser. */
  openExternal(address: string): Promise<void>;
  /** Notes until when positions may be open that nobody watches once this run has ended; 0 if there are none. */
  noteWatched(until: number): void;
  /** Keeps the system from going to sleep for the rest of the run. */
  blockSuspension(): void;

  /** Whether the user has started the program more than once. */
  isAnotherCopyRunning(): Promise<boolean>;
  /** Whether an earlier run has ended while positions that it watched were open. Only the next start hears of it. */
  areLeftUnwatched(): Promise<boolean>;

  /** Makes the program the system's handler of links of this scheme; they arrive at `onOpenAddress`. */
  registerLinkScheme(scheme: string): void;
  onOpenAddress(listener: (address: string) => void): void;
  /** Called when a page's download has ended, with the file's path, or with nothing if the file was not saved. */
  onDownloadEnded(listener: (path: string | undefined) => void): void;
  /** Called when the user opens the program while it runs without a window. */
  onActivate(listener: () => void): void;
  onAllWindowsClosed(listener: () => void): void;

  quit(): void;
  /** Quits and starts the program anew, as an installed update needs it. */
  restart(): void;
}

export interface Size {
  width: number;
  height: number;
}

/** The pages that the program ships, by the name of their file. */
export type PageName = 'index' | 'secondWindow' | 'spotWindow' | 'mtmChartWindow' | 'brokerPositions';

export interface WindowOptions {
  page: PageName;
  query?: Record<string, string>;
  /** What follows "#" in the page's address. */
  hash?: string;
  /** The system's default size when missing. */
  size?: Size;
  minimumSize?: Size;
  maximized?: boolean;
  alwaysOnTop?: boolean;
  developerTools?: boolean;
}

export interface AppWindow {
  /** False as soon as the window has closed. */
  isOpen(): boolean;
  /** Delivers the values to the page's listeners of the channel. Without one, only the trader's requests wait. */
  push<Channel extends keyof PushChannels>(channel: Channel, ...values: PushChannels[Channel]): void;
  /** Hands the page one end of a new message channel and returns the other. */
  openPort(): PagePort;

  /** Restores the window when it is minimized, shows it and gives it the focus. */
  bringToFront(): void;
  maximize(): void;
  setAlwaysOnTop(on: boolean): void;
  /** Loads the page again at its present address, also after a crash. */
  reload(): void;
  close(): void;

  /** Called when the window gets a new document, before its first message. The earlier one does not tell its end. */
  onNewPage(listener: () => void): void;
  /** Called after every finished load of the page. */
  onLoaded(listener: () => void): void;
  /** Called once, after the next finished load. */
  onNextLoad(listener: () => void): void;
  /** Called when the page has crashed, for lack of memory for instance. It does not start again by itself. */
  onCrashed(listener: () => void): void;
  /** Called when the window closes. `onClosed` is called only once the listener's promise has settled. */
  onClosing(listener: () => Promise<void>): void;
  onClosed(listener: () => void): void;
  /** Called when the page tries to open a window of its own, which is always refused. */
  onOpenRefused(listener: (address: string) => void): void;
}

/** The main process's end of a message channel into a page, or into the worker that the page gave it to. */
export interface PagePort {
  postMessage(value: unknown): void;
  close(): void;
}

export interface MessageBox {
  kind: 'info' | 'warning';
  title: string;
  message: string;
}

export interface LoginViewOptions {
  size: Size;
  /** A whole HTML document, shown until the first page has arrived. */
  placeholder: string;
}

/** A window for someone else's pages, without a bridge, in a fresh session that ends with it. */
export interface LoginView {
  isOpen(): boolean;
  /** The address of the page that is shown. */
  address(): string;
  /** Rejects when the address cannot be loaded at all. */
  load(address: string): Promise<void>;
  /** Runs a script in the page that is shown. */
  run(script: string): Promise<void>;
  close(): void;

  /** Called with every address that the page is redirected or navigates to; `true` keeps it from loading. */
  onNavigating(listener: (address: string) => boolean): void;
  /** Called when a page's document is ready, after every finished load and every navigation within it. */
  onPageReady(listener: () => void): void;
  /** Called with the engine's name of the error, such as "ERR_NAME_NOT_RESOLVED". */
  onLoadFailed(listener: (reason: string) => void): void;
  onClosed(listener: () => void): void;
}

type RequestHandler<Channel extends keyof RequestChannels> = (
  from: AppWindow,
  ...values: Parameters<RequestChannels[Channel]>
) => ReturnType<RequestChannels[Channel]> | Promise<ReturnType<RequestChannels[Channel]>>;

type MessageListener<Channel extends keyof OneWayChannels> = (
  from: AppWindow,
  ...values: OneWayChannels[Channel]
) => void;
