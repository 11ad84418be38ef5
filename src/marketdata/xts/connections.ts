import { isOn } from '../../model';
import { openEventSocket } from '../../shell';
import { fileLogger, type IpcBridge, type PushListener } from '../../shell/bridge/page';
import type { SocketDisconnect } from '../channels';
import type { PriceBatch, XtsMarketSocketRequest } from '../records';
import { BINARY_PRICE_EVENT, JSON_PRICE_EVENTS, xtsMarketSocketAddress } from './events';
import type { BatchUpdate, XtsWorkerMessage } from './worker';

/** What the connection to the XTS market server tells the page. */
export interface XtsFeedListener {
  onPrices: (prices: PriceBatch) => void;
  /** The session has begun, or begun again, without any subscription. */
  onJoined: () => void;
  /** A connection could not be made; the next attempt follows. */
  onFailure: () => void;
  onDisconnect: (event: SocketDisconnect) => void;
}

/** Connects on the desktop, where the main process holds the socket. Returns what ends the connection. */
export const connectByMainProcess = (
  bridge: IpcBridge,
  request: XtsMarketSocketRequest,
  { onPrices, onJoined, onFailure, onDisconnect }: XtsFeedListener,
): (() => void) => {
  const prices: PushListener<'xts-binary-packet'> = (_event, batch) => onPrices(batch);
  const joined: PushListener<'joined'> = () => onJoined();
  const connectError: PushListener<'connect_error'> = (_event, error) => {
    fileLogger()?.socketMessage(`[connect_error] : ${JSON.stringify(error)}`, 'error');
    onFailure();
  };
  const disconnect: PushListener<'disconnect'> = (_event, event) => {
    onDisconnect(event);
    bridge.send('reconnectMarket');
  };

  bridge.invoke('wsXtsMarket', JSON.stringify(request)).catch((error) => console.error(error));
  bridge.on('xts-binary-packet', prices);
  bridge.on('joined', joined);
  bridge.on('connect_error', connectError);
  bridge.on('disconnect', disconnect);
  return () => {
    bridge.off('xts-binary-packet', prices);
    bridge.off('joined', joined);
    bridge.off('connect_error', connectError);
    bridge.off('disconnect', disconnect);
    void bridge.invoke('dcXtsMarket');
  };
};

/** Connects in a plain browser: the page holds the socket, a worker reads its messages. Returns what ends that. */
export const connectByPage = (
  { marketUrl, data: query, broker }: XtsMarketSocketRequest,
  { onPrices, onJoined, onFailure, onDisconnect }: XtsFeedListener,
): (() => void) => {
  const worker = new Worker(new URL('./marketDataWorker.ts', import.meta.url), { type: 'module' });
  const tell = (message: XtsWorkerMessage) => worker.postMessage(message);
  worker.onmessage = ({ data }: MessageEvent<BatchUpdate<PriceBatch>>) => onPrices(data.updates);
  tell({ type: 'init' });

  const { origin, path } = xtsMarketSocketAddress(marketUrl);
  const flags = {
    isBinaryUpdated: isOn(broker.isBinaryUpdated),
    isBinaryV4: isOn(broker.isBinaryV4),
  };
  const socket = openEventSocket(origin, { path, query });
  socket.on('connect', onJoined);
  // Only the message is logged, because the error also holds the address, and with it the token.
  socket.on('connect_error', (error) => {
    console.error('Market data connect_error:', String(error));
    onFailure();
  });
  socket.on('disconnect', (reason) => {
    if (reason !== 'io client disconnect') onDisconnect({ disconnected: true, reason: String(reason) });
    // After this end the client does not connect again by itself.
    if (reason === 'io server disconnect') socket.connect();
  });
  socket.on(BINARY_PRICE_EVENT, (data) => tell({ type: 'binary', data, ...flags }));
  for (const event of JSON_PRICE_EVENTS) socket.on(event, (data) => tell({ type: 'json', data }));

  return () => {
    tell({ type: 'disconnect' });
    worker.terminate();
    socket.disconnect();
  };
};
