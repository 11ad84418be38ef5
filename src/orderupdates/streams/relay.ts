import type { InteractivePortMessage } from '../records';

/** Gives the worker its end of the channel from the main process. The message comes with one port. */
export interface InitPortMessage {
  type: 'INIT_PORT';
}

/** The worker's program: takes the events out of the port and hands them to the page, in their order. */
export const createInteractiveWorker = (post: (message: InteractivePortMessage) => void) => {
  let port: MessagePort | undefined;
  return ({ data, ports }: Pick<MessageEvent<InitPortMessage>, 'data' | 'ports'>): void => {
    if (data.type !== 'INIT_PORT' || !ports[0]) return;
    port?.close();
    port = ports[0];
    // Setting the listener starts the port.
    port.onmessage = ({ data: { type, brokerId, payload } }: MessageEvent<InteractivePortMessage>) =>
      post({ type, brokerId, payload });
  };
};
