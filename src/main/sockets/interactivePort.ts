import type { InteractivePortMessage } from '../../orderupdates';
import type { PagePort, Platform } from '../../shell/platform';

let interactivePort: PagePort | undefined;

/** XTS orders and trades of every account travel through this port from now on. */
export const setInteractivePort = (port: PagePort): void => {
  interactivePort?.close();
  interactivePort = port;
};

/** False when no page has asked for the port yet. */
export const postToInteractivePort = (message: InteractivePortMessage): boolean => {
  interactivePort?.postMessage(message);
  return interactivePort !== undefined;
};

export const registerInteractivePort = (platform: Platform): void => {
  platform.listen('request-interactive-port', (page) => setInteractivePort(page.openPort()));
};
