import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type BrokerAccount, isBrokerEnableTriggredKey } from '../../model';
import { type LinePlan, openLine } from './openLine';
import type { OpenSocket } from './socket';
import { createSocketHolder, type HeldEvents, type HolderRequest } from './socketHolder';
import { type Cargo, watchLine } from './watchLine';

const notices = vi.hoisted(() => [] as { text: string; isStanding: boolean }[]);
vi.mock('notistack', () => ({
  enqueueSnackbar: (text: string, { persist = false }) => notices.push({ text, isStanding: persist }) - 1,
  closeSnackbar: (key: number) => Object.assign(notices[key]!, { isStanding: false }),
}));

const logError = vi.hoisted(() => vi.fn());
vi.mock('../../shell/logging/page', () => ({ logError }));

let sockets: FakeSocket[];

class FakeSocket {
  static OPEN = 1;
  readyState = 0;
  sent: unknown[] = [];
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: () => void;

  constructor(readonly address: string) {
    if (!URL.canParse(address)) throw new SyntaxError(`The URL '${address}' is invalid.`);
    sockets.push(this);
  }
  send = (data: unknown) => this.sent.push(data);
  open() {
    this.readyState = 1;
    this.onopen?.();
  }
  close() {
    this.readyState = 3;
    this.onclose?.();
  }
}

let cache: QueryClient;
let lines: ReturnType<typeof openLine>[];
const socket = () => sockets.at(-1)!;
const pass = (time: number) => vi.advanceTimersByTimeAsync(time);
const standing = () => notices.map(({ isStanding }) => isStanding);

const open = (carries: Cargo, plan: Partial<LinePlan> = {}, opener?: OpenSocket) => {
  const line = openLine(
    () => ({ address: () => 'ws://broker', onFrame: (_frame, line) => line.pricesCame(), ...plan }),
    watchLine(cache, () => ({ account: { tag: 'Mother' } as BrokerAccount, carries })),
    opener,
  );
  lines.push(line);
  return line;
};

beforeEach(() => {
  sockets = [];
  lines = [];
  notices.length = 0;
  cache = new QueryClient();
  vi.stubGlobal('WebSocket', FakeSocket);
  vi.useFakeTimers();
});
afterEach(() => {
  for (const line of lines) line.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('tries again every five seconds, each time with a new address, and tells once', async () => {
  const addresses = [undefined, 'ws://first', 'ws://second'];
  open('order updates', { address: async () => addresses.shift() });
  await pass(4999);
  expect(sockets).toEqual([]);
  await pass(1);
  socket().close();
  await pass(5000);
  expect(sockets.map(({ address }) => address)).toEqual(['ws://first', 'ws://second']);
  expect(notices).toEqual([{ text: expect.stringMatching(/^Mother: no order updates\./), isStanding: true }]);
});

test.each([
  [29_999, 1],
  [30_000, 2],
])('after a connection of %i ms there have been %i notices', async (lasted, count) => {
  open('order updates');
  socket().close();
  await pass(5000);
  socket().open();
  await pass(lasted);
  socket().close();
  expect(notices).toHaveLength(count);
});

test('the notice about prices stays until they come, and returns when they came only for a moment', async () => {
  const line = open('prices');
  socket().close();
  line.pricesCame();
  await pass(5000);
  socket().open();
  expect(standing()).toEqual([true]);
  socket().onmessage?.({ data: 'price' });
  socket().close();
  await pass(29_000);
  expect(standing()).toEqual([false]);
  await pass(1000);
  expect(standing()).toEqual([false, true]);
  line.close();
  expect(standing()).toEqual([false, false]);
});

test('a login refused while accounts are being changed is told afterwards', async () => {
  cache.setQueryData(isBrokerEnableTriggredKey, true);
  open('prices', { onOpen: (line) => line.refused() });
  socket().open();
  await pass(6000);
  expect(notices).toEqual([]);
  cache.setQueryData(isBrokerEnableTriggredKey, false);
  await pass(5000);
  expect(notices).toEqual([{ text: expect.stringContaining('refused the login'), isStanding: true }]);
});

test.each<[string, () => unknown, LinePlan['address']?]>([
  ['open', () => socket().open()],
  ['connecting', () => {}],
  ['waiting for the next attempt', () => socket().close()],
  ['asking for its address', () => {}, () => new Promise((answer) => setTimeout(answer, 100, 'ws://late'))],
])('a line that is ended while %s leaves nothing behind', async (_, reach, address) => {
  const line = open('prices', { heartbeat: () => 'ping', ...(address && { address }) });
  reach();
  line.close();
  await pass(60_000);
  expect(sockets.map(({ readyState }) => readyState)).toEqual(address ? [] : [3]);
  expect(standing()).not.toContain(true);
  expect(vi.getTimerCount()).toBe(0);
});

test('an attempt without an answer has failed after ten seconds, and the next ones may take longer', async () => {
  open('order updates');
  await pass(9999);
  expect(notices).toEqual([]);
  await pass(1);
  expect(standing()).toEqual([true]);
  for (const seconds of [20, 40, 60, 60]) {
    await pass(5000 + seconds * 1000 - 1);
    expect(socket().readyState).toBe(0);
    await pass(1);
    expect(socket().readyState).toBe(3);
  }
  expect(sockets).toHaveLength(5);
  await pass(5000 + 59_000);
  socket().open();
  await pass(60_000);
  expect(standing()).toEqual([false]);
  socket().close();
  await pass(5000 + 10_000);
  expect(sockets.map(({ readyState }) => readyState)).toEqual(Array(7).fill(3));
});

test('beats every ten seconds, also after a frame that failed', async () => {
  vi.spyOn(console, 'error').mockReturnValueOnce();
  open('prices', { heartbeat: () => 'ping', onFrame: (frame) => JSON.parse(String(frame)) });
  socket().open();
  socket().onmessage?.({ data: '{' });
  await pass(25_000);
  expect(socket().sent).toEqual(['ping', 'ping']);
});

describe('lines that the worker holds', () => {
  let worker: FakeWorker;
  let openHeldSocket: OpenSocket;
  let heard: string[];

  /** What it posts waits in `posted` until the page takes it. */
  class FakeWorker {
    posted: HeldEvents[] = [];
    onmessage?: (event: { data: HeldEvents }) => void;
    onerror?: () => void;
    postMessage: (request: HolderRequest) => void = createSocketHolder((events) => this.posted.push(events));
    terminate = vi.fn();

    constructor() {
      worker = this;
    }
  }

  const take = () => worker.onmessage?.({ data: worker.posted.shift()! });
  const takeAll = () => {
    while (worker.posted.length > 0) take();
  };
  const hold = (name: string, plan: Partial<LinePlan> = {}) => {
    const notes: Partial<LinePlan> = {
      onOpen: ({ send }) => {
        heard.push(`${name} open`);
        send(`${name} login`);
      },
      onFrame: (frame) => heard.push(`${name} ${frame}`),
      onClose: () => heard.push(`${name} close`),
    };
    return open('order updates', { ...notes, ...plan }, openHeldSocket);
  };

  beforeEach(async () => {
    heard = [];
    vi.stubGlobal('Worker', FakeWorker);
    vi.resetModules();
    ({ openHeldSocket } = await import('./heldSocket'));
  });

  test('hand one event on at once, and a burst together, in order and up to the last frame before a close', () => {
    const lines = [hold('A'), hold('B')];
    const [a, b] = sockets as [FakeSocket, FakeSocket];
    a.open();
    b.open();
    for (const data of ['new', 'filled']) for (const each of [a, b]) each.onmessage?.({ data });
    a.close();
    take();
    expect(heard).toEqual(['A open']);
    take();
    expect(heard).toEqual(['A open', 'B open', 'A new', 'B new', 'A filled', 'B filled', 'A close']);
    expect(lines.map((line) => line.isOpen())).toEqual([false, true]);
    expect(b.sent).toEqual(['B login']);

    b.onmessage?.({ data: 'cancelled' });
    take();
    expect(heard.at(-1)).toBe('B cancelled');
  });

  test('deliver nothing once they are ended, not even what was on its way, and leave no socket', () => {
    const line = hold('A');
    socket().open();
    take();
    socket().onmessage?.({ data: 'late' });
    line.close();
    takeAll();
    expect(heard).toEqual(['A open']);
    expect(socket().readyState).toBe(3);
  });

  test("lose nothing by another account's fault", () => {
    vi.stubGlobal('reportError', vi.fn());
    hold('A', { onClose: () => JSON.parse('{') });
    hold('B');
    for (const each of sockets) each.open();
    sockets[0]!.close();
    sockets[1]!.onmessage?.({ data: 'filled' });
    takeAll();
    expect(heard.at(-1)).toBe('B filled');
    expect(reportError).toHaveBeenCalledOnce();
  });

  test('tell of an address that is none, without writing it down', () => {
    const complaint = vi.spyOn(console, 'error').mockClear().mockReturnValueOnce();
    hold('A', { address: () => 'token=secret' });
    takeAll();
    expect(heard).toEqual(['A close']);
    expect(complaint.mock.calls).toEqual([['WebSocket error:', 'the connection has failed']]);
  });

  test('are tried again while the worker is held back, and open once when it goes on', async () => {
    hold('A');
    socket().open();
    take();
    const handOver = worker.postMessage;
    const held: HolderRequest[] = [];
    worker.postMessage = (request) => held.push(request);
    hold('B');
    await pass(10_000);
    expect(notices).toHaveLength(1);
    await pass(5000);
    for (const request of held) handOver(request);
    for (const each of sockets) if (each.readyState === 0) each.open();
    takeAll();
    expect(heard).toEqual(['A open', 'B close', 'B open']);
    expect(sockets.map(({ readyState }) => readyState)).toEqual([1, 3, 1]);
  });

  test('say so when the worker fails, and come back in the page', async () => {
    hold('A');
    worker.onerror?.();
    expect(worker.terminate).toHaveBeenCalled();
    expect(logError).toHaveBeenCalledOnce();
    expect(notices).toHaveLength(1);
    await pass(5000);
    socket().open();
    expect(heard).toEqual(['A close', 'A open']);
  });
});
