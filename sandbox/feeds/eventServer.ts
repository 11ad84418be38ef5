import { randomUUID } from 'node:crypto';
import { type WebSocket, WebSocketServer } from 'ws';
import type { SandboxServer } from '../http/server';

/** Letters of the transport's packets, revision 3. */
const OPEN = '0';
const CLOSE = '1';
const PING = '2';
const PONG = '3';
const MESSAGE = '4';

/** Letters of the events' packets, revision 2, inside a message. */
const CONNECT = '0';
const DISCONNECT = '1';
const EVENT = '2';
const BINARY_EVENT = '5';

const MESSAGE_BYTE = Buffer.from([4]);

/** One connected program. */
export interface EventClient {
  /** What the program sent with its handshake. */
  readonly query: URLSearchParams;
  /** Bytes travel as an attachment, everything else as JSON. */
  emit(event: string, value?: unknown): void;
  /** Ends the session as a server does that wants no more of it. */
  disconnect(): void;
  /** Cuts the line without a word. */
  drop(): void;
  onClose(listener: () => void): void;
}

/** Speaks Socket.IO as the XTS servers do: the revision before the third, which no newer client understands. */
export const openEventServer = (
  server: SandboxServer,
  path: string,
  admit: (query: URLSearchParams) => boolean,
  onClient: (client: EventClient) => void,
): void => {
  const sockets = new WebSocketServer({ noServer: true });
  server.onUpgrade(path, (request, connection, head) => {
    const query = new URL(request.url ?? '', 'http://sandbox').searchParams;
    if (!admit(query)) return void connection.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
    sockets.handleUpgrade(request, connection, head, (socket) => {
      answerPackets(socket);
      socket.send(
        OPEN + JSON.stringify({ sid: randomUUID(), upgrades: [], pingInterval: 25_000, pingTimeout: 5_000 }),
      );
      socket.send(MESSAGE + CONNECT);
      onClient(clientOf(socket, query));
    });
  });
};

const answerPackets = (socket: WebSocket): void => {
  socket.on('error', () => {});
  socket.on('message', (data, isBinary) => {
    const packet = isBinary ? '' : String(data);
    if (packet.startsWith(PING)) socket.send(PONG + packet.slice(1));
    else if (packet === CLOSE || packet === MESSAGE + DISCONNECT) socket.close();
  });
};

const clientOf = (socket: WebSocket, query: URLSearchParams): EventClient => ({
  query,
  emit: (event, value) => {
    if (Buffer.isBuffer(value)) {
      const placeholder = { _placeholder: true, num: 0 };
      socket.send(`${MESSAGE}${BINARY_EVENT}1-${JSON.stringify([event, placeholder])}`);
      socket.send(Buffer.concat([MESSAGE_BYTE, value]));
    } else socket.send(MESSAGE + EVENT + JSON.stringify(value === undefined ? [event] : [event, value]));
  },
  disconnect: () => {
    socket.send(MESSAGE + DISCONNECT);
  },
  drop: () => socket.terminate(),
  onClose: (listener) => void socket.on('close', listener),
});
