declare module 'socket.io-client' {
  export interface EventSocketOptions {
    path: string;
    query: Record<string, string>;
    /** Without this option, sockets to the same server share one connection, and so the same query. */
    forceNew: boolean;
    /** Tried in this order. */
    transports: ('polling' | 'websocket')[];
    reconnectionDelay?: number;
    reconnectionDelayMax?: number;
    timeout?: number;
  }

  export interface EventSocket {
    readonly connected: boolean;
    /** Opens one connection after the other, and reads what they bring. */
    readonly io: {
      on(event: 'open', listener: () => void): void;
      /** `reconstructor` is a message whose bytes are still to come. */
      readonly decoder: { reconstructor: object | null };
    };
    // biome-ignore lint/suspicious/noExplicitAny: a listener names the values of its own event
    on(event: string, listener: (...values: any[]) => void): this;
    removeAllListeners(): this;
    connect(): this;
    disconnect(): this;
  }

  const open: (address: string, options: EventSocketOptions) => EventSocket;
  export default open;
}
