import { WebSocket } from 'ws';
import { watchAttempts } from '../../marketdata';
import type { Push } from '../../shell/channels';
import { limitAttempt } from './limitAttempt';

const RECONNECT_DELAY = 5000;
const LARGEST_FRAME = 65_536;

interface MultiTradeSocket {
  ws: WebSocket;
  url: string;
  /** Set once the program itself closes the socket: no reconnect follows. */
  isManualClose: boolean;
  reconnectTimer?: NodeJS.Timeout;
}

/** One order-update socket per MultiTrade account. */
const multiTradeInteractiveSockets = new Map<number, MultiTradeSocket>();

export const connectMultiTradeInteractiveSocket = (accountId: number, address: string, push: Push): void => {
  disconnectMultiTradeInteractiveSocket(accountId);
  open(accountId, address, push);
};

const open = (accountId: number, url: string, push: Push, attempts = watchAttempts()): void => {
  console.log(`Attempting connection for Broker: ${accountId} to ${url}`);
  const ws = new WebSocket(url, { maxPayload: LARGEST_FRAME });
  const entry: MultiTradeSocket = { ws, url, isManualClose: false };
  multiTradeInteractiveSockets.set(accountId, entry);
  limitAttempt(ws, attempts);

  ws.on('open', () => {
    console.log(`WebSocket connected for Broker: ${accountId}`);
    push(`onopen-interactive-${accountId}`);
  });
  ws.on('message', (frame) => push(`onmessage-interactive-${accountId}`, frame.toString()));
  ws.on('error', ({ message }) => {
    console.error(`WebSocket Error [Broker ${accountId}]:`, message);
    push(`onerror-interactive-${accountId}`, message);
  });
  ws.on('close', () => {
    if (entry.isManualClose) {
      console.log(`WebSocket closed intentionally for Broker: ${accountId}`);
      return;
    }
    console.log(`WebSocket lost for Broker: ${accountId}. Reconnecting in 5s...`);
    push(`onClose-interactive-${accountId}`, { wasClean: false });
    entry.reconnectTimer = setTimeout(() => open(accountId, url, push, attempts), RECONNECT_DELAY);
  });
};

export const disconnectMultiTradeInteractiveSocket = (accountId: number): void => {
  const entry = multiTradeInteractiveSockets.get(accountId);
  if (!entry) return;
  entry.isManualClose = true;
  clearTimeout(entry.reconnectTimer);
  entry.ws.close();
  multiTradeInteractiveSockets.delete(accountId);
};

export const closeMultiTradeInteractiveSockets = (): void => {
  for (const accountId of multiTradeInteractiveSockets.keys())
    disconnectMultiTradeInteractiveSocket(accountId);
};

export const sendMultiTradeInteractiveMessage = (accountId: number, text: string): void => {
  const ws = multiTradeInteractiveSockets.get(accountId)?.ws;
  if (ws?.readyState === WebSocket.OPEN) ws.send(text);
  else console.warn(`Cannot send message. Broker ${accountId} socket state: ${ws?.readyState}`);
};
