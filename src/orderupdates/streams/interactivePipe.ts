import { ipcBridge } from '../../shell/bridge/page';
import type { InteractivePortMessage } from '../records';
import { takeMessage } from './messages';
import type { InitPortMessage } from './relay';

let interactiveWorker: Worker | undefined;

/**
 * Opens the page's one way for the events of all XTS accounts: a port from the main process, read by a worker. The
 * page itself waits for the port, whichever account has come first and however long that one stays.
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
