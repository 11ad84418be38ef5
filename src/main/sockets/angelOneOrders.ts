import { WebSocket } from 'ws';
import { deployment } from '../../model/deployment';
import type { Push } from '../../shell/channels';
import { keepAlive } from './keepAlive';

/** One order-update socket per AngelOne account. A closed one stays closed until the page connects again. */
const orderSockets = new Map<number, WebSocket>();

export const connectAngelOneOrderSocket = (accessToken: string, accountId: number, push: Push): void => {
  orderSockets.get(accountId)?.close();

  const socket = new WebSocket(deployment().orderUpdates.angelOneOrderSocketUrl, {
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  orderSockets.set(accountId, socket);

  socket.on('open', () => {
    keepAlive(socket);
    push(`onopen-${accountId}`);
  });
  socket.on('message', (frame) => push(`onmessage-${accountId}`, frame.toString(), accountId));
  socket.on('error', ({ message }) => push(`onerror-${accountId}`, { message }));
  socket.on('close', (code, reason) => push(`onClose-${accountId}`, { code, reason: reason.toString() }));
};

export const disconnectAngelOneOrderSocket = (accountId: number, push: Push): void => {
  const socket = orderSockets.get(accountId);
  socket?.close();
  orderSockets.delete(accountId);
  push(
    'disconnect',
    socket ? { disconnected: true } : { disconnected: false, error: 'No active connection' },
  );
};
