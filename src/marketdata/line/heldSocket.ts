import { logError } from '../../shell/logging/page';
import { type OpenSocket, openSocket, type SocketEvent } from './socket';
import type { HeldEvents, HolderRequest } from './socketHolder';

const listeners = new Map<number, (event: SocketEvent) => void>();
let worker: Worker | undefined;
let hasWorkerFailed = false;
let lastId = 0;

/**
 * A socket that the page's one socket worker holds. If the page held it, every frame would be a task of the page, and
 * clicks and prices would wait behind the hundreds of frames that a basket on many accounts brings.
 */
export const openHeldSocket: OpenSocket = (address, hear) => {
  if (hasWorkerFailed || !globalThis.Worker) return openSocket(address, hear);
  worker ??= startWorker();
  const id = ++lastId;
  let isOpen = false;
  listeners.set(id, (event) => {
    if (event.type !== 'message') isOpen = event.type === 'open';
    if (event.type === 'close') listeners.delete(id);
    hear(event);
  });
  ask({ type: 'open', id, address });
  return {
    isOpen: () => isOpen,
    send: (data) => {
      if (isOpen) ask({ type: 'send', id, data });
    },
    close: () => {
      isOpen = false;
      listeners.delete(id);
      ask({ type: 'close', id });
    },
  };
};

const ask = (request: HolderRequest): void => worker?.postMessage(request);

const startWorker = (): Worker => {
  const started = new Worker(new URL('./socketWorker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<HeldEvents>) => {
    ask({ type: 'taken' });
    deliver(data);
  };
  started.onerror = () => {
    logError('The socket worker has failed; the page holds the order sockets itself from now on');
    hasWorkerFailed = true;
    started.terminate();
    deliver([...listeners.keys()].map((id) => [id, { type: 'close' }]));
  };
  return started;
};

/** One account's fault must not cost the others their events. */
const deliver = (events: HeldEvents): void => {
  for (const [id, event] of events) {
    try {
      listeners.get(id)?.(event);
    } catch (failure) {
      reportError(failure);
    }
  }
};
