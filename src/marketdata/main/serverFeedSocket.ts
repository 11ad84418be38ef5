import { WebSocket } from 'ws';
import { now } from '../../model/clock';
import type { Push } from '../../shell';

/** The feed speaks from 09:15 up to 15:40 local time, in minutes of the day. */
const OPENS = 9 * 60 + 15;
const CLOSES = 15 * 60 + 40;

const OPEN_CHECK_INTERVAL = 15_000;
const KEEP_ALIVE_INTERVAL = 10_000;
const MOST_ATTEMPTS = 10;
/** The first attempts follow soon, the others after two minutes. */
const SOON = { attempts: 5, delay: 5000 };
const LATER = 120_000;

/** The one connection to Pavona's own feed. Its events go to the window that asked last. */
let socket: WebSocket | undefined;
let push: Push = () => {};
let keepAlive: NodeJS.Timeout | undefined;
let reconnectTimer: NodeJS.Timeout | undefined;
let openCheck: NodeJS.Timeout | undefined;
let attempts = 0;

/** Answers `scheduled` outside the market's hours; the feed then opens by itself when they begin. */
export const connectServerFeedSocket = (address: string, pushTo: Push): { scheduled: true } | undefined => {
  push = pushTo;
  attempts = 0;
  return connect(address);
};

const connect = (address: string): { scheduled: true } | undefined => {
  if (!isWithinServerFeedWindow()) {
    if (!openCheck) {
      console.log('Server WebSocket connection not allowed outside 9:15 - 15:40.');
      if (socket) closeQuietly();
      waitForMarketOpen(address);
    }
    return { scheduled: true };
  }
  clearServerFeedSchedule();
  if (socket?.readyState === WebSocket.OPEN) {
    console.log('Server WebSocket already connected to', address);
    push('onopen-serverws');
    return undefined;
  }
  if (socket?.readyState === WebSocket.CONNECTING) {
    console.log('Server WebSocket already connecting to', address);
    return undefined;
  }
  cancelReconnect();
  detach();
  open(address);
  return undefined;
};

const open = (address: string): void => {
  console.log('Attempting Server WebSocket connection to', address);
  let opened: WebSocket;
  try {
    opened = new WebSocket(address);
  } catch (error) {
    console.error('Failed to create WebSocket instance:', error);
    comeBack(address);
    return;
  }
  socket = opened;
  // The events of a socket that this program has replaced or closed no longer count.
  const whileCurrent =
    <Values extends unknown[]>(listener: (...values: Values) => void) =>
    (...values: Values) => {
      if (opened === socket) listener(...values);
    };

  opened.on(
    'open',
    whileCurrent(() => {
      attempts = 0;
      keepAlive = setInterval(() => {
        if (isWithinServerFeedWindow()) {
          if (opened.readyState === WebSocket.OPEN) opened.ping();
          return;
        }
        console.log('Reached 15:40 or time window ended. Closing Server WebSocket connection.');
        closeQuietly();
        waitForMarketOpen(address);
      }, KEEP_ALIVE_INTERVAL);
      push('onopen-serverws');
      console.log('Server WebSocket connected to', address);
    }),
  );
  opened.on(
    'message',
    whileCurrent((data) => push('onmessage-serverws', String(data))),
  );
  opened.on(
    'error',
    whileCurrent(({ message }) => {
      console.error('Server WebSocket error:', message);
      push('onerror-serverws', message);
    }),
  );
  opened.on(
    'close',
    whileCurrent((code, reason) => {
      console.log('Server WebSocket connection closed. Code:', code, 'Reason:', String(reason));
      detach();
      push('onClose-serverws', { code, reason: String(reason) });
      comeBack(address);
    }),
  );
};

const comeBack = (address: string): void => {
  if (isWithinServerFeedWindow()) scheduleReconnect(address);
  else waitForMarketOpen(address);
};

const scheduleReconnect = (address: string): void => {
  if (reconnectTimer) return;
  if (attempts === MOST_ATTEMPTS) {
    console.warn(
      'Reconnecting Server WebSocket: Max combined reconnect attempts (10) reached. Stopping auto-reconnect.',
    );
    return;
  }
  attempts += 1;
  const delay = attempts <= SOON.attempts ? SOON.delay : LATER;
  console.log(`Reconnecting Server WebSocket (Attempt ${attempts}/${MOST_ATTEMPTS}) in ${delay / 1000}s...`);
  reconnectTimer = setTimeout(() => {
    reconnectTimer = undefined;
    connect(address);
  }, delay);
};

const waitForMarketOpen = (address: string): void => {
  if (openCheck) return;
  console.log(`Server WebSocket scheduled for market open (${nextOpening().toLocaleString()}).`);
  openCheck = setInterval(() => {
    if (!isWithinServerFeedWindow()) return;
    clearServerFeedSchedule();
    console.log('Market hours reached. Connecting Server WebSocket...');
    connect(address);
  }, OPEN_CHECK_INTERVAL);
};

const nextOpening = (): Date => {
  const opening = new Date(now());
  if (minuteOfDay() >= CLOSES) opening.setDate(opening.getDate() + 1);
  opening.setHours(0, OPENS, 0, 0);
  return opening;
};

/** A stop by hand: the feed stays closed until the page asks again. */
export const disconnectServerFeedSocket = (pushTo: Push): void => {
  push = pushTo;
  clearServerFeedSchedule();
  closeQuietly();
};

/** Ends the connection, but leaves the feed free to open again by itself. */
const closeQuietly = (): void => {
  attempts = 0;
  cancelReconnect();
  push(
    'disconnect-serverws',
    detach() ? { disconnected: true } : { disconnected: false, error: 'No active connection' },
  );
};

/** Closes the socket and forgets it; answers whether there was one. */
const detach = (): boolean => {
  const ended = socket;
  socket = undefined;
  clearInterval(keepAlive);
  ended?.close();
  return ended !== undefined;
};

const cancelReconnect = (): void => {
  clearTimeout(reconnectTimer);
  reconnectTimer = undefined;
};

const clearServerFeedSchedule = (): void => {
  clearInterval(openCheck);
  openCheck = undefined;
};

/** A text is dropped while the feed is closed. */
export const sendServerFeedMessage = (text: string): void => {
  if (socket?.readyState === WebSocket.OPEN && isWithinServerFeedWindow()) socket.send(text);
};

const isWithinServerFeedWindow = (): boolean => {
  const minute = minuteOfDay();
  return minute >= OPENS && minute < CLOSES;
};

const minuteOfDay = (): number => {
  const time = new Date(now());
  return time.getHours() * 60 + time.getMinutes();
};
