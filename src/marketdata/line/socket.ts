export type Frame = string | ArrayBuffer;

/** The browser's own events are not handed on, because they hold the address, and with it a token. */
export type SocketEvent = { type: 'open' | 'error' | 'close' } | { type: 'message'; frame: Frame };

/** One connection, wherever it is held. */
export interface Socket {
  isOpen(): boolean;
  /** The data is dropped while the socket is not open. */
  send(data: string | Uint8Array<ArrayBuffer>): void;
  /** Closes the socket, which reports nothing afterwards. */
  close(): void;
}

export type OpenSocket = (address: string, hear: (event: SocketEvent) => void) => Socket;

/** Opens a socket in this thread. Throws if the address is not valid. */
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
