import type { ChannelEvent, FileLogger, IpcBridge } from './bridge';
import type { FromPage, ToPage } from './messages';

type Listener = (event: ChannelEvent, ...values: unknown[]) => void;

/** How long the lines of the socket log gather before they are sent together. */
const ORDER_LINES_MS = 100;

/** The trader's requests from other windows. They wait while this page loads, but a late one would surprise him. */
const ASKED_ELSEWHERE = ['execute-exit', 'broker-multiplier', 'auto-reconcile'];
const ASKED_FOR_MS = 30_000;

/** Makes `ipcBridge` and `logger`, which send through `send`. Messages from the main process go to `receive`. */
export const createChannelFacade = (send: (message: FromPage) => void) => {
  const listeners = new Map<string, Listener[]>();
  const requests = new Map<
    string,
    { channel: string; settle: (result: unknown) => void; fail: (e: Error) => void }
  >();
  // After a reload, an answer to the earlier page must not settle a request of this page.
  const load = Math.random().toString(36).slice(2);
  let requestCount = 0;

  let unheard: { message: ToPage; at: number }[] = [];
  const hearLate = (channel: string) => {
    const due = unheard.filter(({ message }) => message[1] === channel);
    unheard = unheard.filter((each) => !due.includes(each));
    for (const { message, at } of due) if (performance.now() - at < ASKED_FOR_MS) receive(message);
  };

  const ipcBridge = {
    on: (channel: string, listener: Listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      if (unheard.length > 0) queueMicrotask(() => hearLate(channel));
    },
    off: (channel: string, listener: Listener) => {
      const left = [...(listeners.get(channel) ?? [])];
      const place = left.lastIndexOf(listener);
      if (place >= 0) left.splice(place, 1);
      listeners.set(channel, left);
    },
    removeAll: (channels?: string | string[]) => {
      if (channels === undefined) listeners.clear();
      else for (const channel of [channels].flat()) listeners.delete(channel);
    },
    send: (channel: string, ...values: unknown[]) => {
      try {
        send(['send', channel, withoutTrailingGaps(values)]);
      } catch (error) {
        // Nobody waits for the message, so a value that JSON cannot hold must not stop the page.
        console.error(`"${channel}" was not sent:`, error);
      }
    },
    invoke: (channel: string, ...values: unknown[]) =>
      new Promise((settle, fail) => {
        requestCount += 1;
        const id = `${load}-${requestCount}`;
        send(['invoke', id, channel, withoutTrailingGaps(values)]);
        requests.set(id, { channel, settle, fail });
      }),
    requestPort: () => ipcBridge.send('request-interactive-port'),
  };

  const log =
    (channel: string) =>
    (message: string, level = 'INFO') =>
      ipcBridge.send(channel, { message, level });
  // A burst of orders writes hundreds of lines, and each message to the main process takes time.
  const orderLines: { message: string; level: string }[] = [];
  const sendOrderLines = () => ipcBridge.send('binary-socket-message', ...orderLines.splice(0));
  const logger: FileLogger = {
    logMessage: log('log-message'),
    socketMessage: log('socket-message'),
    binarySocketMessage: (message, level = 'INFO') => {
      if (orderLines.push({ message, level }) === 1) setTimeout(sendOrderLines, ORDER_LINES_MS);
    },
    logBatch: (entries) => ipcBridge.send('log-batch', entries),
  };

  const receive = (message: ToPage) => {
    const [kind, name] = message;
    if (kind === 'push') {
      const heardBy = listeners.get(name) ?? [];
      if (heardBy.length === 0 && ASKED_ELSEWHERE.includes(name))
        unheard.push({ message, at: performance.now() });
      for (const listener of heardBy) callSafely(listener, name, message[2]);
      return;
    }
    if (kind !== 'answer' && kind !== 'failure') return;
    const request = requests.get(name);
    requests.delete(name);
    if (kind === 'answer') request?.settle(message[2]);
    else request?.fail(new Error(`Error invoking remote method '${request.channel}': ${message[2]}`));
  };

  return { ipcBridge: ipcBridge as unknown as IpcBridge, logger, receive };
};

/** One listener's fault must not keep the others from hearing. */
const callSafely = (listener: Listener, channel: string, values: unknown[]) => {
  try {
    listener({ channel }, ...values);
  } catch (error) {
    reportError(error);
  }
};

/** JSON would turn a missing last value into null. */
const withoutTrailingGaps = (values: unknown[]) => {
  const filled = values.findLastIndex((value) => value !== undefined);
  return values.slice(0, filled + 1);
};
