import { ipcBridge } from '../../shell/bridge/page';
import type { InteractivePortMessage } from '../records';
import type { InitPortMessage } from './relay';

/** What takes the order and trade events of one account. */
export interface MessageHandlers {
  updatedOrder: (message: unknown) => void;
  updatedTrade: (message: unknown) => void;
}

/** The handlers of all XTS accounts, by account id; events of an account without any are dropped. */
const brokerMessageHandlers = new Map<number, MessageHandlers>();

/** Takes the events of an account until the returned function is called. */
export const handleMessagesOf = (accountId: number, handlers: MessageHandlers): (() => void) => {
  brokerMessageHandlers.set(accountId, handlers);
  return () => {
    if (brokerMessageHandlers.get(accountId) === handlers) brokerMessageHandlers.delete(accountId);
  };
};

const dispatch = ({ type, brokerId, payload }: InteractivePortMessage): void => {
  const handlers = brokerMessageHandlers.get(Number(brokerId));
  if (type === 'ORDER') handlers?.updatedOrder(payload);
  else if (type === 'TRADE') handlers?.updatedTrade(payload);
};

let interactiveWorker: Worker | undefined;

/**
 * Opens the page's one way for the events of all XTS accounts: a port from the main process, read by a worker. The
 * page itself waits for the port, whichever account has come first and however long that one stays.
 */
export const openInteractivePipe = (): void => {
  const bridge = ipcBridge();
  if (interactiveWorker || !bridge?.requestPort) return;
  const worker = new Worker(new URL('./interactiveWorker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data }: MessageEvent<InteractivePortMessage>) => dispatch(data);
  interactiveWorker = worker;

  const takePort = ({ source, data, ports }: MessageEvent) => {
    if (source !== window || data !== 'interactive-port-ready' || !ports[0]) return;
    window.removeEventListener('message', takePort);
    const message: InitPortMessage = { type: 'INIT_PORT' };
    worker.postMessage(message, [ports[0]]);
  };
  window.addEventListener('message', takePort);
  bridge.requestPort();
};
