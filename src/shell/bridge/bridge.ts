import type { OneWayChannels, PushChannels, RequestChannels } from '../channels';

/** The page's way to the main process, as `globalThis.ipcBridge` in every window of the desktop program. */
export interface IpcBridge {
  /** The listener is called with the channel event first, then with the values of the push. */
  on<Channel extends keyof PushChannels>(channel: Channel, listener: PushListener<Channel>): void;
  off<Channel extends keyof PushChannels>(channel: Channel, listener: PushListener<Channel>): void;
  send<Channel extends keyof OneWayChannels>(channel: Channel, ...values: OneWayChannels[Channel]): void;
  /** Rejects with an error whose message ends in the handler's own text. */
  invoke<Channel extends keyof RequestChannels>(
    channel: Channel,
    ...values: Parameters<RequestChannels[Channel]>
  ): Promise<Awaited<ReturnType<RequestChannels[Channel]>>>;
  /** Removes every listener of these channels; without an argument, every listener of the page. */
  removeAll(channels?: keyof PushChannels | (keyof PushChannels)[]): void;
  /** Asks for a new interactive port; it arrives as the window message "interactive-port-ready". */
  requestPort(): void;
}

export interface ChannelEvent {
  channel: string;
}

export type PushListener<Channel extends keyof PushChannels> = (
  event: ChannelEvent,
  ...values: PushChannels[Channel]
) => void;

interface FileLogEntry {
  message: string;
  level: string;
}

/** Writes to the text log files, as `globalThis.logger` in every window of the desktop program. */
export interface FileLogger {
  logMessage(message: string, level?: string): void;
  socketMessage(message: string, level?: string): void;
  binarySocketMessage(message: string, level?: string): void;
  logBatch(entries: FileLogEntry[]): void;
}

declare global {
  var ipcBridge: IpcBridge | undefined;
  var logger: FileLogger | undefined;
  var IN_DESKTOP_ENV: true | undefined;
}
