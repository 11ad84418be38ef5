/// <reference path="./socket.io-client.d.ts" />
import io, { type EventSocket, type EventSocketOptions } from 'socket.io-client';

export type { EventSocket };

/** How the main process reconnects: after 2 to 5 seconds, for ever. */
export const MAIN_PROCESS_RECONNECTION = {
  reconnectionDelay: 2000,
  reconnectionDelayMax: 5000,
  timeout: 20_000,
} as const;

/**
 * Connects to an XTS server at once, and again by itself whenever the connection is lost. As a web socket from the
 * start it follows no redirect, which would hand the session to another host.
 */
export const openEventSocket = (
  address: string,
  options: Omit<EventSocketOptions, 'forceNew' | 'transports'>,
): EventSocket => {
  const socket = io(address, { ...options, forceNew: true, transports: ['websocket'] });
  const { io: manager } = socket;
  // If a cut splits a message, the library keeps its first half, and takes in nothing on the connections that follow.
  manager.on('open', () => {
    manager.decoder.reconstructor = null;
  });
  return socket;
};
