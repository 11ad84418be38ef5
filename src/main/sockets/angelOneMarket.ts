import { WebSocket } from 'ws';
import type { Push } from '../../shell/channels';
import { parseAngelOneLtpPackets } from './angelOnePackets';
import { keepAlive } from './keepAlive';

const BATCH_INTERVAL = 100;
const LARGEST_FRAME = 65_536;
const MOST_RECONNECTS = 5;

let socket: WebSocket | undefined;
let reconnectTimer: NodeJS.Timeout | undefined;
let batchTimer: NodeJS.Timeout | undefined;
/** Prices since the last batch, by instrument token. */
const prices = new Map<number, number>();
let isStoppedByHand = false;
let reconnects = 0;
/** Set once the broker has said that it holds too many connections of ours. */
let isRateLimited = false;

export const connectAngelOneMarketSocket = (accountId: number, url: string, push: Push): void => {
  if (socket?.readyState === WebSocket.OPEN) {
    push(`onopen-angleone-market-${accountId}`);
    return;
  }
  if (socket?.readyState === WebSocket.CONNECTING) return;
  resetAngelOneMarketSocket();
  isStoppedByHand = false;

  const opened = new WebSocket(url, { maxPayload: LARGEST_FRAME });
  socket = opened;
  opened.on('open', () => {
    reconnects = 0;
    isRateLimited = false;
    keepAlive(opened);
    push(`onopen-angleone-market-${accountId}`);
    batchTimer = setInterval(() => {
      if (prices.size === 0) return;
      push(`onmessage-angleone-market-${accountId}`, [...prices]);
      prices.clear();
    }, BATCH_INTERVAL);
  });
  opened.on('message', (frame: Buffer, isBinary) => {
    if (isBinary) parseAngelOneLtpPackets(frame, (token, price) => prices.set(token, price));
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
    clearInterval(batchTimer);
    prices.clear();
    push(`onClose-angleone-market-${accountId}`, { code, reason: reason.toString() });
    scheduleReconnect(() => connectAngelOneMarketSocket(accountId, url, push));
  });
};

const scheduleReconnect = (connect: () => void) => {
  if (isStoppedByHand || reconnectTimer) return;
  if (reconnects === MOST_RECONNECTS) {
    console.warn('AngleOneMarket WebSocket reached max reconnect attempts (5). Pausing auto-reconnect.');
    return;
  }
  reconnects += 1;
  const delay = isRateLimited ? 30_000 * reconnects : Math.min(5000 * 1.5 ** (reconnects - 1), 30_000);
  console.log(
    `Reconnecting AngleOneMarket WebSocket in ${Math.round(delay / 1000)}s (attempt ${reconnects}/5)...`,
  );
  reconnectTimer = setTimeout(connect, delay);
};

/** Ends the connection at once. What it still reports is ignored, since it is no longer the current one. */
const resetAngelOneMarketSocket = (): void => {
  clearTimeout(reconnectTimer);
  reconnectTimer = undefined;
  clearInterval(batchTimer);
  prices.clear();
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
  if (socket?.readyState !== WebSocket.OPEN) return;
  socket.send(text, (error) => {
    if (error) console.error('Error sending AngleOne socket message:', error);
  });
};
