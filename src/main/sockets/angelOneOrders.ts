import { WebSocket } from 'ws';
import { watchAttempts } from '../../marketdata';
import { deployment } from '../../model/deployment';
import type { Push } from '../../shell/channels';
import { keepAlive } from './keepAlive';
import { limitAttempt } from './limitAttempt';

const RECONNECT_DELAY = 5000;

/** One order-update socket per AngelOne account, and the timer that opens a lost one again. */
const orderSockets = new Map<number, { socket: WebSocket; retry?: NodeJS.Timeout }>();

/** Closes the account's socket, and tells whether there was one. */
const close = (accountId: number): boolean => {
  const entry = orderSockets.get(accountId);
  clearTimeout(entry?.retry);
  entry?.socket.close();
  return orderSockets.delete(accountId);
};

export const connectAngelOneOrderSocket = (
  accessToken: string,
  accountId: number,
  push: Push,
  attempts = watchAttempts(),
): void => {
  close(accountId);

  const socket = new WebSocket(deployment().orderUpdates.angelOneOrderSocketUrl, {
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  orderSockets.set(accountId, { socket });
  limitAttempt(socket, attempts);

  socket.on('open', () => {
    keepAlive(socket);
    push(`onopen-${accountId}`);
  });
  socket.on('message', (frame) => push(`onmessage-${accountId}`, frame.toString(), accountId));
  socket.on('error', ({ message }) => push(`onerror-${accountId}`, { message }));
  socket.on('close', (code, reason) => {
    const entry = orderSockets.get(accountId);
    const isLost = entry?.socket === socket;
    push(`onClose-${accountId}`, { code, reason: reason.toString(), isLost });
    if (!isLost) return;
    entry.retry = setTimeout(
      () => connectAngelOneOrderSocket(accessToken, accountId, push, attempts),
      RECONNECT_DELAY,
    );
  });
};

export const closeAngelOneOrderSockets = (): void => {
  for (const accountId of orderSockets.keys()) close(accountId);
};

export const disconnectAngelOneOrderSocket = (accountId: number, push: Push): void => {
  push(
    'disconnect',
    close(accountId) ? { disconnected: true } : { disconnected: false, error: 'No active connection' },
  );
};
