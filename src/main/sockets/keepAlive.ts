import { WebSocket } from 'ws';

const KEEP_ALIVE_INTERVAL = 10_000;

/** Sends AngelOne's text "ping" every 10 seconds, until the socket closes. */
export const keepAlive = (socket: WebSocket): void => {
  const timer = setInterval(() => {
    if (socket.readyState === WebSocket.OPEN) socket.send('ping');
  }, KEEP_ALIVE_INTERVAL);
  socket.once('close', () => clearInterval(timer));
};
