import type { IpcBridge, PushListener } from '../../shell/bridge/page';
import { type LinePlan, openLine } from '../line/openLine';
import { onRenewal } from '../line/renewal';
import type { LineWatch } from '../line/watchLine';
import type { PriceBatch } from '../records';
import type { BatchUpdate } from '../xts/worker';
import { createAngelOneSubscriptions } from './angelOneSubscriptions';
import type { AngelOneWorkerMessage } from './angelOneWorker';

export interface AngelOneFeed {
  url: string;
  watch: LineWatch;
  /** The connection has begun, or begun again, without any subscription. */
  onOpen: () => void;
  onPrices: (prices: PriceBatch) => void;
}

export interface AngelOneConnection {
  /** A request is dropped while the socket is not open. */
  send: (request: string) => void;
  close: () => void;
}

/** Connects on the desktop, where the main process holds the socket, reads its frames and opens it again. */
export const connectByMainProcess = (
  bridge: IpcBridge,
  brokerId: number,
  { url, watch, onOpen, onPrices }: AngelOneFeed,
): AngelOneConnection => {
  let isOpen = false;
  const opened = () => {
    isOpen = true;
    watch.opened();
    onOpen();
  };
  const lost = () => {
    isOpen = false;
    watch.lost();
  };
  const prices: PushListener<`onmessage-angleone-market-${number}`> = (_event, batch) => onPrices(batch);
  const failed: PushListener<`onerror-angleone-market-${number}`> = (_event, { message }) =>
    console.error('AngleOne WebSocket error:', message);

  bridge.on(`onopen-angleone-market-${brokerId}`, opened);
  bridge.on(`onmessage-angleone-market-${brokerId}`, prices);
  bridge.on(`onerror-angleone-market-${brokerId}`, failed);
  bridge.on(`onClose-angleone-market-${brokerId}`, lost);
  // The failure is not logged: it may hold the address, and with it the token.
  const open = () => bridge.invoke('wsAngleOneMarket', { brokerId, url }).catch(lost);
  const end = () => void bridge.invoke('dcwsAngleOneMarket');
  void open();
  const stopRenewing = onRenewal(() => {
    // A lost line is being opened already, as soon as the broker allows.
    if (!isOpen) return;
    end();
    void open();
  });
  return {
    send: (request) => bridge.send('send-angleOne-socket-message', request),
    close: () => {
      bridge.off(`onopen-angleone-market-${brokerId}`, opened);
      bridge.off(`onmessage-angleone-market-${brokerId}`, prices);
      bridge.off(`onerror-angleone-market-${brokerId}`, failed);
      bridge.off(`onClose-angleone-market-${brokerId}`, lost);
      stopRenewing();
      end();
      watch.end();
    },
  };
};

/** Connects in a plain browser, where the page holds the socket and a worker reads its frames. */
export const connectByPage = ({ url, watch, onOpen, onPrices }: AngelOneFeed): AngelOneConnection => {
  const worker = new Worker(new URL('./angleOneMarketDataWorker.ts', import.meta.url), { type: 'module' });
  const tell = (message: AngelOneWorkerMessage) => worker.postMessage(message);
  worker.onmessage = ({ data }: MessageEvent<BatchUpdate<PriceBatch>>) => onPrices(data.updates);
  tell({ type: 'init' });

  let subscriptions = createAngelOneSubscriptions();
  const plan: LinePlan = {
    address: () => url,
    onOpen: () => {
      subscriptions = createAngelOneSubscriptions();
      onOpen();
    },
    onFrame: (data) => {
      if (typeof data !== 'string') tell({ type: 'binary', data });
      else if (data !== 'pong') tell({ type: 'json', data });
    },
    heartbeat: () => 'ping',
  };
  const line = openLine(() => plan, watch);
  return {
    send: (request) => {
      if (line.isOpen()) for (const each of subscriptions(request)) line.send(each);
    },
    close: () => {
      line.close();
      tell({ type: 'disconnect' });
      worker.terminate();
    },
  };
};
