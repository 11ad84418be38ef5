import { isOn } from '../../model';
import { type EventSocket, MAIN_PROCESS_RECONNECTION, openEventSocket, type Push } from '../../shell';
import { type Batch, createBatch } from '../batch';
import type { InstrumentId, XtsMarketSocketRequest } from '../records';
import {
  BINARY_PRICE_EVENT,
  JSON_PRICE_EVENTS,
  tickOfJsonEvent,
  xtsMarketSocketAddress,
} from '../xts/events';
import { processXtsBinaryPacket } from '../xts/packets';

/** The one market connection of the primary XTS account, and the prices that it has brought. */
let connection: { socket: EventSocket; prices: Batch<InstrumentId, number> } | undefined;

/** Takes an `XtsMarketSocketRequest` as JSON text. */
export const connectXtsMarketSocket = (requestText: string, push: Push): void => {
  resetXtsMarketSocket();
  const { marketUrl, data, broker }: XtsMarketSocketRequest = JSON.parse(requestText);
  const { origin, path } = xtsMarketSocketAddress(marketUrl);
  const isBinaryUpdated = isOn(broker.isBinaryUpdated);
  const isBinaryV4 = isOn(broker.isBinaryV4);

  const prices = createBatch<InstrumentId, number>((batch) => push('xts-binary-packet', batch));
  const socket = openEventSocket(origin, { ...MAIN_PROCESS_RECONNECTION, path, query: data });
  connection = { socket, prices };

  socket.on('joined', () => {
    prices.clear();
    prices.start();
    push('joined', { connected: true });
  });
  for (const event of JSON_PRICE_EVENTS) {
    socket.on(event, (message: unknown) => {
      // A listener that throws would stop the socket from reading on.
      try {
        const tick = tickOfJsonEvent(message);
        if (tick) prices.set(tick.ExchangeInstrumentID, tick.LastTradedPrice);
      } catch (error) {
        console.error('Error processing JSON event:', error);
      }
    });
  }
  socket.on(BINARY_PRICE_EVENT, (packet: unknown) =>
    processXtsBinaryPacket(packet, prices.set, isBinaryUpdated, isBinaryV4),
  );
  socket.on('connect_error', (error: unknown) =>
    push('connect_error', error instanceof Error ? error.message : error),
  );
  socket.on('disconnect', (reason: string) => {
    prices.stop();
    push('disconnect', { disconnected: true, reason });
  });
};

export const disconnectXtsMarketSocket = (push: Push): void => {
  const wasConnected = connection !== undefined;
  resetXtsMarketSocket();
  push(
    'disconnect',
    wasConnected ? { disconnected: true } : { disconnected: false, error: 'No active connection' },
  );
};

export const reconnectXtsMarketSocket = (): void => {
  if (connection && !connection.socket.connected) connection.socket.connect();
};

const resetXtsMarketSocket = (): void => {
  if (!connection) return;
  connection.prices.stop();
  connection.socket.removeAllListeners();
  connection.socket.disconnect();
  connection = undefined;
};
