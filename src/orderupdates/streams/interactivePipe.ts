import { ipcBridge } from '../../shell/bridge/page';
import type { InteractivePortMessage } from '../records';
import { takeMessage } from './messages';
import type { InitPortMessage } from './relay';

let interactiveWorker: Worker | undefined;

/**
 * Opens the one port by which the main process sends the events of all XTS accounts; a worker reads it. The page itself
 * waits for the port, so it does not matter which account came first or how long it stays.
 */
export const openInteractivePipe = (): void => {
  const bridge = ipcBridge();
  if (interactiveWorker || !bridge?.requestPort) return;
  const worker = new Worker(new URL('./interactiveWorker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data }: MessageEvent<InteractivePortMessage>) => takeMessage(data);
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
