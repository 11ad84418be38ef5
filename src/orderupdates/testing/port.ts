import { setInteractivePort } from '../../main/sockets/interactivePort';
import type { IpcBridge } from '../../shell/bridge/page';
import { createInteractiveWorker } from '../streams/relay';

/** Lets the main process of the test's desktop answer the page's request for a port. */
export const offerPort = (bridge: IpcBridge): void => {
  bridge.requestPort = () => {
    const { port1, port2 } = new MessageChannel();
    setInteractivePort({ postMessage: (value) => port1.postMessage(value), close: () => port1.close() });
    const message = { data: 'interactive-port-ready', source: window, ports: [port2] };
    setTimeout(() => window.dispatchEvent(Object.assign(new Event('message'), message)));
  };
};

/** Runs the interactive worker in the test's own thread. */
export class InteractiveTestWorker {
  onmessage?: (event: { data: unknown }) => void;
  #receive = createInteractiveWorker((data) => this.onmessage?.({ data }));

  postMessage = (data: never, ports: MessagePort[]) => this.#receive({ data, ports });
}
