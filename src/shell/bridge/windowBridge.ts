import { silenceBrowser } from './browserKeys';
import { createChannelFacade } from './channelFacade';
import { showLoadingOverlay } from './loadingOverlay';
import { showMessageBox } from './messageBox';
import { type FromPage, PORT_WORKER, RECEIVE, SEND, type ToPage } from './messages';

/** Runs in every window of the program before the page's own scripts. */
const openBridge = (sendText: (text: string) => void) => {
  const send = (message: FromPage) => sendText(JSON.stringify(message));
  const facade = createChannelFacade(send);
  const notices = new Map<number, Notification>();
  const overlay = showLoadingOverlay();

  const receive = (message: ToPage) => {
    switch (message[0]) {
      case 'port':
        return handOverPort(message[1]);
      case 'box':
        return showMessageBox(message[2], message[3], () => send(['boxClosed', message[1]]));
      case 'notify':
        return void notices.set(
          message[1],
          new Notification(message[2], { body: message[3], icon: '/favicon.ico' }),
        );
      case 'endNotice':
        notices.get(message[1])?.close();
        return void notices.delete(message[1]);
      default:
        if (message[0] === 'push' && message[1] === 'removeLoading') overlay.remove();
        facade.receive(message);
    }
  };

  const { ipcBridge, logger } = facade;
  Object.assign(globalThis, { ipcBridge, logger, IN_DESKTOP_ENV: true });
  Object.defineProperty(globalThis, RECEIVE, {
    value: (messages: ToPage[]) => {
      for (const message of messages) receive(message);
    },
  });
  refuseNewWindows((address) => send(['open', address]));
  silenceBrowser();
};

/**
 * Opens a channel between the worker that hears the main process and a worker of the page, so that messages need not
 * wait for the page's own thread.
 */
const handOverPort = (name: string) => {
  const { port1, port2 } = new MessageChannel();
  new Worker(`/${PORT_WORKER}`, { name }).postMessage(port1, [port1]);
  postMessage('interactive-port-ready', location.origin, [port2]);
};

const refuseNewWindows = (report: (address: string) => void) => {
  const reportAddress = (address: string) => {
    if (URL.canParse(address, location.href)) report(new URL(address, location.href).href);
  };
  window.open = (address = '') => {
    reportAddress(String(address));
    return null;
  };
  addEventListener(
    'click',
    (event) => {
      const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
      if (link?.target !== '_blank') return;
      event.preventDefault();
      reportAddress(link.href);
    },
    true,
  );
};

const scope = globalThis as unknown as Record<string, ((text: string) => void) | undefined>;
const sendText = scope[SEND];
delete scope[SEND];
if (sendText && window === window.top) openBridge(sendText);
