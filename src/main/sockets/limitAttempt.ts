import type { WebSocket } from 'ws';
import type { watchAttempts } from '../../marketdata';

/** Ends an attempt to connect that gets no answer in time. The socket then closes as any lost one does. */
export const limitAttempt = (socket: WebSocket, attempts: ReturnType<typeof watchAttempts>): void => {
  attempts.begun(() => socket.terminate());
  socket.once('open', attempts.succeeded).once('close', attempts.ended);
};
