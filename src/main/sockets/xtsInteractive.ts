import type { XtsInteractiveSocketRequest } from '../../orderupdates';
import { type EventSocket, MAIN_PROCESS_RECONNECTION, openEventSocket } from '../../shell';
import type { Push } from '../../shell/channels';
import { postToInteractivePort } from './interactivePort';

/** One order-update socket per XTS account. */
const interactiveSockets = new Map<number, EventSocket>();

const end = (socket: EventSocket): void => {
  socket.removeAllListeners();
  socket.disconnect();
};

export const connectXtsInteractiveSocket = (requestText: string, push: Push): void => {
  const { interactiveUrl, socketPath, data, brokerId }: XtsInteractiveSocketRequest = JSON.parse(requestText);
  const earlier = interactiveSockets.get(brokerId);
  if (earlier) end(earlier);

  const socket = openEventSocket(interactiveUrl, {
    ...MAIN_PROCESS_RECONNECTION,
    path: socketPath,
    query: data,
  });
  interactiveSockets.set(brokerId, socket);

  socket
    .on('connect', () => push(`interactive-connect-${brokerId}`, { connected: true }))
    .on('connect_error', (error) => push(`interactive-connect_error-${brokerId}`, errorText(error)))
    .on('error', (error) => push(`interactive-error-${brokerId}`, errorText(error)))
    .on('logout', () => push(`interactive-logout-${brokerId}`))
    .on('joined', () => push(`interactive-joined-${brokerId}`))
    .on('disconnect', (reason: string) =>
      push(`interactive-disconnect-${brokerId}`, { disconnected: true, reason }),
    )
    .on('order', (payload: unknown) => {
      if (!postToInteractivePort({ type: 'ORDER', brokerId, payload }))
        push(`interactive-order-${brokerId}`, payload, brokerId);
    })
    .on('trade', (payload: unknown) => {
      if (!postToInteractivePort({ type: 'TRADE', brokerId, payload }))
        push(`interactive-trade-${brokerId}`, payload, brokerId);
    });
};

const errorText = (error: unknown) => (error instanceof Error ? error.message : error);

export const reconnectXtsInteractiveSocket = (accountId: number): void => {
  const socket = interactiveSockets.get(accountId);
  if (socket && !socket.connected) socket.connect();
};

/** Closes the socket of one account, or without an account all of them. */
export const disconnectXtsInteractiveSockets = (push: Push, accountId?: number | ''): void => {
  if (accountId) {
    const socket = interactiveSockets.get(accountId);
    if (socket) end(socket);
    interactiveSockets.delete(accountId);
    push(
      `interactive-disconnect-${accountId}`,
      socket
        ? { disconnected: true, message: 'Specific broker disconnected' }
        : { disconnected: false, error: 'No active connection found for this ID' },
    );
    return;
  }

  for (const [id, socket] of interactiveSockets) {
    end(socket);
    push(`interactive-disconnect-${id}`, { disconnected: true });
  }
  const count = interactiveSockets.size;
  interactiveSockets.clear();
  push('interactive-disconnect-all', { disconnected: true, count });
};
