import { WebSocket } from 'ws';
import {
  type Batch,
  createAngelOneSubscriptions,
  createBatch,
  parseAngelOneLtpPackets,
} from '../../marketdata';
import type { Push } from '../../shell/channels';
import { keepAlive } from './keepAlive';

const LARGEST_FRAME = 65_536;
/** The waits between attempts to reconnect grow over this many attempts, and then stay the same. */
const GROWING_WAITS = 5;
const HANDSHAKE_PATIENCE = 10_000;

let socket: WebSocket | undefined;
let reconnectTimer: NodeJS.Timeout | undefined;
/** The socket's account and address, its subscriptions, and its prices on their way to the page. */
let feed:
  | {
      accountId: number;
      url: string;
      prices: Batch<number, number>;
      subscriptions: ReturnType<typeof createAngelOneSubscriptions>;
    }
  | undefined;
let isStoppedByHand = false;
let reconnects = 0;
/** Set once the broker has said that it holds too many connections of ours. */
let isRateLimited = false;

export const connectAngelOneMarketSocket = (accountId: number, url: string, push: Push): void => {
  // A reloaded page finds the earlier page's socket, which may belong to another primary or session.
  const isSame = feed?.accountId === accountId && feed.url === url;
  if (isSame && socket?.readyState === WebSocket.OPEN) {
    push(`onopen-angleone-market-${accountId}`);
    return;
  }
  if (isSame && socket?.readyState === WebSocket.CONNECTING) return;
  resetAngelOneMarketSocket();
  isStoppedByHand = false;

  const opened = new WebSocket(url, {
    maxPayload: LARGEST_FRAME,
    handshakeTimeout: HANDSHAKE_PATIENCE,
  });
  socket = opened;
  const prices = createBatch<number, number>((batch) =>
    push(`onmessage-angleone-market-${accountId}`, batch),
  );
  feed = { accountId, url, prices, subscriptions: createAngelOneSubscriptions() };
  opened.on('open', () => {
    reconnects = 0;
    isRateLimited = false;
    keepAlive(opened);
    push(`onopen-angleone-market-${accountId}`);
    prices.start();
  });
  opened.on('message', (frame: Buffer, isBinary) => {
    if (isBinary) parseAngelOneLtpPackets(frame, prices.set);
  });
  opened.on('error', ({ message }) => {
    if (opened !== socket) return;
    if (message.includes('429')) {
      isRateLimited = true;
      console.warn(
        'Angel One SmartStream 429 (Connection Limit Exceeded) detected. Will wait before retrying to let server slots clear.',
      );
    }
    push(`onerror-angleone-market-${accountId}`, { message, isRateLimited });
  });
  opened.on('close', (code, reason) => {
    if (opened !== socket) return;
    prices.stop();
    push(`onClose-angleone-market-${accountId}`, { code, reason: reason.toString() });
    scheduleReconnect(() => connectAngelOneMarketSocket(accountId, url, push));
  });
};

const scheduleReconnect = (connect: () => void) => {
  if (isStoppedByHand || reconnectTimer) return;
  reconnects = Math.min(reconnects + 1, GROWING_WAITS);
  const delay = isRateLimited ? 30_000 * reconnects : Math.min(5000 * 1.5 ** (reconnects - 1), 30_000);
  console.log(`Reconnecting AngleOneMarket WebSocket in ${Math.round(delay / 1000)}s...`);
  reconnectTimer = setTimeout(connect, delay);
};

/** Ends the connection at once. Its later events are ignored, because it is no longer the current one. */
const resetAngelOneMarketSocket = (): void => {
  clearTimeout(reconnectTimer);
  reconnectTimer = undefined;
  feed?.prices.stop();
  const ended = socket;
  socket = undefined;
  ended?.terminate();
};

export const disconnectAngelOneMarketSocket = (push: Push): void => {
  isStoppedByHand = true;
  reconnects = 0;
  isRateLimited = false;
  resetAngelOneMarketSocket();
  push('disconnect-angleone-market', { disconnected: true });
};

export const sendAngelOneMarketMessage = (text: string): void => {
  if (socket?.readyState !== WebSocket.OPEN || !feed) return;
  for (const request of feed.subscriptions(text)) {
    socket.send(request, (error) => {
      if (error) console.error('Error sending AngleOne socket message:', error);
    });
  }
};
