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
    // biome-ignore lint/suspicious/noExplicitAny: a listener names the values of its own event
    on(event: string, listener: (...values: any[]) => void): this;
    removeAllListeners(): this;
    connect(): this;
    disconnect(): this;
  }

  const open: (address: string, options: EventSocketOptions) => EventSocket;
  export default open;
}
