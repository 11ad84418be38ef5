export type Frame = string | ArrayBuffer;

/** Nothing of the engine's own events is handed on: they hold the address, and with it a token. */
export type SocketEvent = { type: 'open' | 'error' | 'close' } | { type: 'message'; frame: Frame };

/** One connection, wherever it is held. */
export interface Socket {
  isOpen(): boolean;
  /** Dropped while the socket is not open. */
  send(data: string | Uint8Array<ArrayBuffer>): void;
  /** Nothing is heard of it afterwards. */
  close(): void;
}

export type OpenSocket = (address: string, hear: (event: SocketEvent) => void) => Socket;

/** A socket of this thread. Throws when the address is none. */
export const openSocket: OpenSocket = (address, hear) => {
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  socket.onopen = () => hear({ type: 'open' });
  socket.onmessage = ({ data }: MessageEvent<Frame>) => hear({ type: 'message', frame: data });
  socket.onerror = () => hear({ type: 'error' });
  socket.onclose = () => hear({ type: 'close' });

  const isOpen = () => socket.readyState === WebSocket.OPEN;
  return {
    isOpen,
    send: (data) => {
      if (isOpen()) socket.send(data);
    },
    close: () => {
      // Closing a socket that is still connecting is reported as an error.
      Object.assign(socket, { onopen: null, onmessage: null, onclose: null, onerror: () => {} });
      socket.close();
    },
  };
};
