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

  /** Answers the requests of a channel. A later registration of the same channel takes its place. */
  handle<Channel extends keyof RequestChannels>(channel: Channel, handler: RequestHandler<Channel>): void;
  /** Hears the one-way messages of a channel. A later registration of the same channel takes its place. */
  listen<Channel extends keyof OneWayChannels>(channel: Channel, listener: MessageListener<Channel>): void;

  /** Shows a box on the window; settles when it closes, however it closes. A page that has crashed makes room for it. */
  showMessageBox(window: AppWindow, box: MessageBox): Promise<void>;
  notify(notification: { title: string; body: string }): { close(): void };
  /** Opens an address with the program that the system has for its scheme, a web page in the browser. */
  openExternal(address: string): Promise<void>;
  /** Notes until when positions may be open that the end of this run would leave to themselves; 0 for none. */
  noteWatched(until: number): void;
  /** Keeps the system from going to sleep for the rest of the run. */
  blockSuspension(): void;

  /** Whether the user has started the program more than once. */
  isAnotherCopyRunning(): Promise<boolean>;
  /** Whether an earlier run has ended and left open positions to themselves. It is said once. */
  areLeftUnwatched(): Promise<boolean>;

  /** Makes the program the system's handler of links of this scheme; they arrive at `onOpenAddress`. */
  registerLinkScheme(scheme: string): void;
  onOpenAddress(listener: (address: string) => void): void;
  /** Called when a page's download has ended, with the file's path; without one it was not saved. */
  onDownloadEnded(listener: (path: string | undefined) => void): void;
  /** The user asks for the program while it runs without a window. */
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
  /** Delivers the values to the page's listeners of the channel; lost when it has none. */
  push<Channel extends keyof PushChannels>(channel: Channel, ...values: PushChannels[Channel]): void;
  /** Hands the page one end of a new message channel and returns the other. */
  openPort(): PagePort;

  /** Restores the window when it is minimized, shows it and gives it the focus. */
  bringToFront(): void;
  maximize(): void;
  setAlwaysOnTop(on: boolean): void;
  /** Loads the page anew where it stands, also one that has crashed. */
  reload(): void;
  close(): void;

  /** Called when a new document takes the window, before any of its messages. The one before cannot say goodbye. */
  onNewPage(listener: () => void): void;
  /** Called after every finished load of the page. */
  onLoaded(listener: () => void): void;
  /** Called after the next finished load alone. */
  onNextLoad(listener: () => void): void;
  /** Called when the page has ended without being asked to, for want of memory for instance. Nothing starts it again. */
  onCrashed(listener: () => void): void;
  /** Called when the window closes, with what has to end before `onClosed` is called. */
  onClosing(listener: () => Promise<void>): void;
  onClosed(listener: () => void): void;
  /** What happens when the page tries to open a window of its own; the attempt itself is always refused. */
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
