import { notifyManager, type QueryClient } from '@tanstack/react-query';
import { deployment } from '../../model';
import type { IpcBridge, PushListener } from '../../shell/bridge/page';
import { createFrameBatch } from '../frameBatch';
import { equilibriumPriceKey, openInterestKey } from '../keys';
import type { FeedEntries, FeedRecord, ServerWorkerMessage } from './worker';

const CONNECT_TIMEOUT_MS = 8000;
/** The main process never waits so long between two attempts. After this time it has given up. */
const GIVEN_UP_MS = 180_000;

export interface ServerFeedConnection {
  connect: () => void;
  disconnect: () => void;
  send: (message: object | string) => void;
  /** Ends the page's part; the main process keeps its socket for the next page. */
  end: () => void;
}

/** Follows the server feed, whose socket the main process holds, and writes its records into the cache. */
export const openServerFeed = (
  bridge: IpcBridge,
  cache: QueryClient,
  onConnected: (isConnected: boolean) => void,
): ServerFeedConnection => {
  let state: 'closed' | 'connecting' | 'open' = 'closed';
  let guard: ReturnType<typeof setTimeout> | undefined;

  const worker = new Worker(new URL('./serverDataWorker.ts', import.meta.url), { type: 'module' });
  const tell = (message: ServerWorkerMessage) => worker.postMessage(message);
  const frames = createFrameBatch<string, FeedRecord>((records) => writeRecords(cache, records));
  worker.onmessage = ({ data }: MessageEvent<{ updates: FeedEntries }>) => frames.add(data.updates);

  const enter = (next: typeof state) => {
    clearTimeout(guard);
    if ((next === 'open') !== (state === 'open')) onConnected(next === 'open');
    state = next;
  };
  const notConnecting = () => enter(state === 'open' ? 'open' : 'closed');

  const connect = () => {
    if (state !== 'closed') return;
    enter('connecting');
    guard = setTimeout(() => {
      console.warn('[WebSocket] Connection attempt timed out (8s). Resetting isConnecting flag.');
      notConnecting();
    }, CONNECT_TIMEOUT_MS);
    bridge.invoke('wsServer', deployment().marketData.serverFeedUrl).then(
      (answer) => {
        if (answer?.scheduled) notConnecting();
      },
      (error) => {
        console.error('[WebSocket] Error invoking wsServer:', error);
        notConnecting();
      },
    );
  };

  const opened: PushListener<'onopen-serverws'> = () => {
    console.log('serverws-connected');
    enter('open');
    tell({ type: 'init' });
  };
  const message: PushListener<'onmessage-serverws'> = (_event, data) => tell({ type: 'json', data });
  const failed: PushListener<'onerror-serverws'> = () => {
    console.log('serverws-onerror');
    notConnecting();
  };
  const ended = (how: string) => () => {
    console.log(how);
    enter('closed');
    tell({ type: 'disconnect' });
  };
  const closed = () => {
    ended('serverws-onClose')();
    guard = setTimeout(connect, GIVEN_UP_MS);
  };
  const disconnected = ended('serverws-disconnect');

  bridge.on('onopen-serverws', opened);
  bridge.on('onmessage-serverws', message);
  bridge.on('onerror-serverws', failed);
  bridge.on('onClose-serverws', closed);
  bridge.on('disconnect-serverws', disconnected);
  connect();

  return {
    connect,
    disconnect: () => {
      enter('closed');
      bridge.invoke('dcwsServer').catch(() => {});
      tell({ type: 'disconnect' });
    },
    send: (said) =>
      bridge.send('send-server-socket-message', typeof said === 'string' ? said : JSON.stringify(said)),
    end: () => {
      clearTimeout(guard);
      frames.end();
      worker.terminate();
      bridge.off('onopen-serverws', opened);
      bridge.off('onmessage-serverws', message);
      bridge.off('onerror-serverws', failed);
      bridge.off('onClose-serverws', closed);
      bridge.off('disconnect-serverws', disconnected);
    },
  };
};

/** A record whose figure has not changed stays, so that its readers are not drawn again. */
export const writeRecords = (cache: QueryClient, records: ReadonlyMap<string, FeedRecord>): void =>
  notifyManager.batch(() => {
    for (const [key, record] of records) {
      if (isOption(key)) {
        const known = cache.getQueryData(openInterestKey(key))?.oi;
        if (known === undefined || known !== record.oi) cache.setQueryData(openInterestKey(key), record);
      } else if (record.iep && cache.getQueryData(equilibriumPriceKey(key))?.iep !== record.iep) {
        cache.setQueryData(equilibriumPriceKey(key), record);
      }
    }
  });

/** An option goes by its trading symbol, an index by its name. */
const isOption = (key: string) => key.split(' ').length > 2;
