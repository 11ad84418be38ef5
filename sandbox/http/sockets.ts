import type { IncomingMessage } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { Refusal } from '../refusal';
import type { SandboxServer } from './server';

const sockets = new WebSocketServer({ noServer: true, clientTracking: false });

/**
 * Takes sockets at a path. `admit` looks at the request first, and either throws a refusal or answers what to do
 * with the socket.
 */
export const acceptSockets = (
  server: SandboxServer,
  path: string,
  admit: (query: URLSearchParams, request: IncomingMessage) => (socket: WebSocket) => void,
): void =>
  server.onUpgrade(path, (request, connection, head) => {
    connection.on('error', () => connection.destroy());
    try {
      const serve = admit(new URL(request.url ?? '', 'ws://sandbox').searchParams, request);
      sockets.handleUpgrade(request, connection, head, (socket) => {
        socket.on('error', () => socket.terminate());
        serve(socket);
      });
    } catch (refusal) {
      if (!(refusal instanceof Refusal)) throw refusal;
      connection.end(`HTTP/1.1 ${refusal.status ?? 401} Refused\r\n\r\n`);
    }
  });

/** Hears what a client sends. A refusal closes its socket. */
export const onRequest = (socket: WebSocket, hear: (text: string, isBinary: boolean) => void): void => {
  socket.on('message', (data, isBinary) => {
    try {
      hear(String(data), isBinary);
    } catch (refusal) {
      if (!(refusal instanceof Refusal)) throw refusal;
      socket.close(1008, refusal.message.slice(0, 100));
    }
  });
};
