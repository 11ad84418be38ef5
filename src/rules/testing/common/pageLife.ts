import { AsyncLocalStorage } from 'node:async_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { vi } from 'vitest';
import { WebSocket } from 'ws';

/** A page from its first line to its end or its reload. */
export interface Life {
  isOver: boolean;
}

/** The page whose code runs. A reload ends a page in the midst of what it does, but here its code would run on. */
export const lives = new AsyncLocalStorage<Life>();
/** What a page that has gone sends, stores or says reaches nobody. */
export const isGone = (): boolean => lives.getStore()?.isOver === true;

const STEP_MS = 5;

interface DayClock {
  now: number;
  timers?: Record<number, { callAt: number }>;
  /** No timer is due before this time. */
  nextDue?: number;
  /** The sockets that have sent something since the last step. */
  senders: Set<WebSocket>;
  /** Those whose other end has not answered a ping yet. On a line that a test has silenced, it never does. */
  unanswered: WeakSet<WebSocket>;
}
/** The clock is kept at `clearTimeout`, where a page that is loaded anew finds the same one. */
const dayClock = () => (clearTimeout as unknown as { clock: DayClock }).clock;

/** Few steps have a timer that is due, and to ask the timers at every step would take longer than all that they do. */
const step = () => {
  const clock = dayClock();
  const end = clock.now + STEP_MS;
  if (end < (clock.nextDue ?? 0)) {
    clock.now = end;
    return;
  }
  vi.advanceTimersByTime(STEP_MS);
  clock.nextDue = Math.min(...Object.values(clock.timers ?? {}).map(({ callAt }) => callAt));
};

const { send } = WebSocket.prototype;

const noteSenders = (senders: Set<WebSocket>) => {
  WebSocket.prototype.send = function (...message: unknown[]) {
    Reflect.apply(send, this, message);
    senders.add(this);
  };
};

const LONGEST_ANSWER_MS = 200;

/** Waits until every message has been read: the other end of a socket answers a ping only after what came before it. */
const awaitReaders = async () => {
  const { senders, unanswered } = dayClock();
  const asked = [...senders].filter((socket) => !unanswered.has(socket));
  senders.clear();
  for (const socket of asked) {
    unanswered.add(socket);
    socket.once('pong', () => unanswered.delete(socket));
    socket.ping();
  }
  const isWaiting = (socket: WebSocket) => unanswered.has(socket) && socket.readyState === WebSocket.OPEN;
  // The day has stopped every other clock.
  const start = process.uptime();
  while (asked.some(isWaiting) && process.uptime() - start < LONGEST_ANSWER_MS / 1000) await nextTurn();
};

/**
 * The day's clock is the test's own, so that a minute takes a second and a busy machine changes nothing. The sockets
 * are real, and the clock waits for them: a message that comes a millisecond late would be 20 or more late by it.
 */
export const pass = async (ms: number, isDone = () => false) => {
  for (let left = ms; left > 0 && !isDone(); left -= STEP_MS) {
    step();
    await awaitReaders();
    for (let turn = 0; turn < 3; turn++) await nextTurn();
  }
};

/**
 * How long a page may take to open, by the day's clock. The operating system restores a lost connection after a real
 * second, which can be more than a minute here.
 */
export const OPENING_MS = 300_000;

export const stopClock = () => {
  const timers = ['setTimeout', 'setInterval', 'requestAnimationFrame'] as const;
  const { performance: real } = globalThis;
  vi.useFakeTimers({
    toFake: [...timers, 'clearTimeout', 'clearInterval', 'cancelAnimationFrame', 'Date', 'performance'],
  });
  const clock = Object.assign(dayClock(), {
    senders: new Set<WebSocket>(),
    unanswered: new WeakSet<WebSocket>(),
  });
  noteSenders(clock.senders);
  const setting =
    <Values extends unknown[], Answer>(set: (...values: Values) => Answer) =>
    (...values: Values): Answer => {
      clock.nextDue = 0;
      return set(...values);
    };
  for (const name of timers) {
    const original = globalThis[name] as (run: () => void, ...rest: unknown[]) => number | NodeJS.Timeout;
    const owned = setting((run: () => void, ...rest: unknown[]) => {
      const timer = original(AsyncLocalStorage.bind(run), ...rest);
      if (typeof timer === 'object') timer.refresh = setting(timer.refresh);
      return timer;
    });
    Object.assign(globalThis, { [name]: owned });
  }
  // React has kept the real `performance`, by which a screen that is loading would come minutes late.
  Object.defineProperty(real, 'now', { configurable: true, value: () => performance.now() });
};

/** Keeps a page that has gone from reaching the main process, which outlives it. */
export const guardSurroundings = () => {
  const bridge = globalThis.ipcBridge!;
  const owned = new Map<unknown, never>();
  const refused = () => {
    const answer = Promise.reject(new Error('The page has gone'));
    answer.catch(() => {});
    return answer;
  };
  globalThis.ipcBridge = {
    ...bridge,
    invoke: (...request) => (isGone() ? refused() : lives.exit(() => bridge.invoke(...request))),
    send: (...message) => (isGone() ? undefined : lives.exit(() => bridge.send(...message))),
    on: (channel, listener) => {
      const bound = AsyncLocalStorage.bind(listener as () => void) as never;
      owned.set(listener, bound);
      bridge.on(channel, bound);
    },
    off: (channel, listener) => bridge.off(channel, owned.get(listener)!),
  } as typeof bridge;
};

export const guardStorage = () => {
  for (const name of ['setItem', 'removeItem'] as const) {
    const original = Storage.prototype[name] as (...values: string[]) => void;
    vi.spyOn(Storage.prototype, name).mockImplementation(function (this: Storage, ...values: string[]) {
      if (!isGone()) original.apply(this, values);
    });
  }
};
