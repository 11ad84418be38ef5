import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { parseAngelOneLtpPackets } from '../../marketdata';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model/deployment';
import { FakePlatform, type FakeWindow } from '../../shell/platform/testing/fakePlatform';
import { wsXtsRegister } from './register';

let server: WebSocketServer;
let address: string;
let connections: { socket: WebSocket; request: IncomingMessage }[];
let platform: FakePlatform;
let main: FakeWindow;

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  connections = [];
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  server.on('connection', (socket, request) => connections.push({ socket, request }));
  await new Promise((listening) => server.on('listening', listening));
  address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  applyDeploymentSettings({
    orderUpdates: { angelOneOrderSocketUrl: `${address}/smart-order-update` },
  } as DeploymentSettings);
  platform = new FakePlatform();
  main = platform.openWindow({ page: 'index' });
  wsXtsRegister(platform, main);
});

afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  for (const socket of server.clients) socket.terminate();
  await new Promise((closed) => server.close(closed));
});

const valuesOf = (channel: string) =>
  main.pushes.filter((push) => push.channel === channel).map(({ values }) => values);
const pushed = (channel: string, times = 1) =>
  vi.waitFor(() => {
    expect(valuesOf(channel)).toHaveLength(times);
    return valuesOf(channel);
  });

it('closes the order sockets of a page that is loaded again', async () => {
  await platform.invoke(main, 'wsAngleOne', 'token7', 7);
  await platform.invoke(main, 'wsMultitradeInteractive', 8, address);
  await vi.waitUntil(() => server.clients.size === 2);
  main.beginLoad();
  await vi.waitFor(() => expect(server.clients.size).toBe(0));
});

it.each([
  ['wsAngleOne', 'onClose-7', () => ['token7', 7]],
  ['wsMultitradeInteractive', 'onClose-interactive-7', () => [7, address]],
] as const)('%s: a server that never answers is asked again', async (open, closed, values) => {
  const asked = new Set<Socket>();
  const silent = createServer((connection) =>
    asked.add(connection.resume().once('close', () => asked.delete(connection))),
  );
  await once(silent.listen(0, '127.0.0.1'), 'listening');
  address = `ws://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  applyDeploymentSettings({ orderUpdates: { angelOneOrderSocketUrl: address } } as DeploymentSettings);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await platform.invoke(main, open, ...(values() as never));
  for (const [failures, seconds] of [10, 20].entries()) {
    await turnsUntil(() => asked.size === 1);
    vi.advanceTimersByTime(seconds * 1000 - 1);
    expect(valuesOf(closed)).toHaveLength(failures);
    vi.advanceTimersByTime(1);
    await turnsUntil(() => valuesOf(closed).length > failures && asked.size === 0);
    vi.advanceTimersByTime(5000);
  }
  await turnsUntil(() => asked.size === 1);
  main.beginLoad();
  await turnsUntil(() => asked.size === 0);
  expect(vi.getTimerCount()).toBe(0);
  silent.close();
});

describe('AngelOne order sockets', () => {
  it('are one per account', async () => {
    await platform.invoke(main, 'wsAngleOne', 'token5', 5);
    await pushed('onopen-5');
    await platform.invoke(main, 'wsAngleOne', 'token6', 6);
    await pushed('onopen-6');
    expect(connections.map(({ request }) => [request.url, request.headers.authorization])).toEqual([
      ['/smart-order-update', 'Bearer token5'],
      ['/smart-order-update', 'Bearer token6'],
    ]);

    await platform.invoke(main, 'dcwsAngleOne', 5);
    await platform.invoke(main, 'dcwsAngleOne', 5);
    expect(valuesOf('disconnect')).toEqual([
      [{ disconnected: true }],
      [{ disconnected: false, error: 'No active connection' }],
    ]);
    await pushed('onClose-5');
    connections[1]?.socket.send('{"orderData":{}}');
    expect(await pushed('onmessage-6')).toEqual([['{"orderData":{}}', 6]]);
    await platform.invoke(main, 'dcwsAngleOne', 6);
    await pushed('onClose-6');
  });
});

describe('MultiTrade order sockets', () => {
  it('come back after five seconds, unless the program itself has closed them', async () => {
    await platform.invoke(main, 'wsMultitradeInteractive', 7, address);
    await pushed('onopen-interactive-7');
    platform.send(main, 'send-multiTrade-interactive-socket-message', 7, 'login');
    const heard = await new Promise((resolve) => connections[0]?.socket.on('message', resolve));
    expect(String(heard)).toBe('login');

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    connections[0]?.socket.send('x'.repeat(65_537));
    await turnsUntil(() => valuesOf('onClose-interactive-7').length > 0);
    expect(valuesOf('onClose-interactive-7')).toEqual([[{ wasClean: false }]]);
    vi.advanceTimersByTime(4999);
    await platform.invoke(main, 'wsMultitradeInteractive', 7, address);
    vi.advanceTimersByTime(9000);
    await turnsUntil(() => valuesOf('onopen-interactive-7').length > 1);
    expect(connections).toHaveLength(2);

    connections[1]?.socket.terminate();
    await turnsUntil(() => valuesOf('onClose-interactive-7').length > 1);
    vi.advanceTimersByTime(5000);
    await turnsUntil(() => valuesOf('onopen-interactive-7').length > 2);

    await platform.invoke(main, 'dcwsMultitradeInteractive', 7);
    await turnsUntil(() => connections[2]?.socket.readyState === 3);
    vi.advanceTimersByTime(10_000);
    platform.send(main, 'send-multiTrade-interactive-socket-message', 7, 'dropped');
    expect(connections).toHaveLength(3);
    expect(valuesOf('onClose-interactive-7')).toHaveLength(2);
  });
});

/** Lets the network go on while the timers stand still. */
const turnsUntil = async (isSo: () => boolean) => {
  for (const end = performance.now() + 60_000; !isSo() && performance.now() < end; )
    await new Promise((turn) => setImmediate(turn));
  expect(isSo()).toBe(true);
};

/** A price record as AngelOne packs it. */
const record = (mode: number, token: string, paise: number) => {
  const bytes = Buffer.alloc(47);
  bytes.writeInt8(mode, 0);
  bytes.write(token, 2, 'latin1');
  bytes.writeInt32LE(paise, 43);
  return bytes;
};

describe('the AngelOne market socket', () => {
  it('hands on the last price of each instrument, those of one move together', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
    await platform.invoke(main, 'wsAngleOneMarket', { brokerId: 5, url: `${address}/smart-stream` });
    await pushed('onopen-angleone-market-5');
    await platform.invoke(main, 'wsAngleOneMarket', { brokerId: 5, url: `${address}/smart-stream` });
    await pushed('onopen-angleone-market-5', 2);
    expect(connections).toHaveLength(1);

    connections[0]?.socket.send('pong');
    connections[0]?.socket.send(record(1, '26000', 2450000));
    connections[0]?.socket.send(Buffer.concat([record(1, '26000', 2450050), record(2, '35001', 12345)]));
    // The answer to a ping shows that the frames before it have been read.
    connections[0]?.socket.ping();
    await once(connections[0]!.socket, 'pong');
    vi.advanceTimersByTime(100);
    expect(valuesOf('onmessage-angleone-market-5')).toEqual([
      [
        [
          [26000, 24500.5],
          [35001, 123.45],
        ],
      ],
    ]);
    await platform.invoke(main, 'dcwsAngleOneMarket');
    expect(valuesOf('disconnect-angleone-market')).toEqual([[{ disconnected: true }]]);
    expect(valuesOf('onClose-angleone-market-5')).toEqual([]);
  });

  it('is replaced when a page that was loaded again has another primary', async () => {
    for (const brokerId of [5, 6]) {
      await platform.invoke(main, 'wsAngleOneMarket', {
        brokerId,
        url: `${address}/?clientCode=${brokerId}`,
      });
      await pushed(`onopen-angleone-market-${brokerId}`);
    }
    connections.at(-1)?.socket.send(record(1, '26000', 100));
    await pushed('onmessage-angleone-market-6');
    await vi.waitFor(() => expect(server.clients.size).toBe(1));
    await platform.invoke(main, 'dcwsAngleOneMarket');
  });

  it('ends what a page no longer wants, also for one that was loaded again', async () => {
    const ask = (...tokens: string[]) => {
      const params = { mode: 1, tokenList: [{ exchangeType: 2, tokens }] };
      platform.send(main, 'send-angleOne-socket-message', JSON.stringify({ action: 1, params }));
    };
    await platform.invoke(main, 'wsAngleOneMarket', { brokerId: 5, url: `${address}/smart-stream` });
    await pushed('onopen-angleone-market-5');
    const heard: unknown[] = [];
    connections[0]!.socket.on('message', (data) => {
      const { action, params } = JSON.parse(String(data));
      heard.push([action, params.tokenList[0].tokens]);
    });
    ask('35001', '35002');
    main.beginLoad();
    await platform.invoke(main, 'wsAngleOneMarket', { brokerId: 5, url: `${address}/smart-stream` });
    ask('35002', '35003');
    const end = [0, ['35001']];
    await vi.waitFor(() => expect(heard).toEqual([[1, ['35001', '35002']], end, [1, ['35002', '35003']]]));
    await platform.invoke(main, 'dcwsAngleOneMarket');
  });

  it.each([
    { status: 500, seconds: [5, 7.5, 11.25, 16.875, 25.3125] },
    { status: 429, seconds: [30, 60, 90, 120, 150] },
  ])('goes on trying when the broker answers $status', async ({ status, seconds }) => {
    server.options.verifyClient = (_: unknown, decide: (isLetIn: boolean, status: number) => void) =>
      decide(false, status);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await platform.invoke(main, 'wsAngleOneMarket', { brokerId: 5, url: address });
    const closes = () => valuesOf('onClose-angleone-market-5').length;

    for (const [failed, delay] of seconds.entries()) {
      await turnsUntil(() => closes() === failed + 1);
      vi.advanceTimersByTime(delay * 1000 - 1);
      expect(vi.getTimerCount()).toBe(1);
      vi.advanceTimersByTime(1);
    }
    await turnsUntil(() => closes() === 6);
    expect(vi.getTimerCount()).toBe(1);
    expect(valuesOf('onerror-angleone-market-5')[0]).toEqual([
      { message: expect.any(String), isRateLimited: status === 429 },
    ]);
    await platform.invoke(main, 'dcwsAngleOneMarket');
  });

  it.each([
    { name: 'a mode it does not know', frame: record(3, '1', 100), prices: [] },
    { name: 'half a record', frame: record(1, '1', 100).subarray(0, 46), prices: [] },
    {
      name: 'bytes after the last record',
      frame: Buffer.concat([record(1, '1', 100), record(1, '2', 250), Buffer.alloc(6)]),
      prices: [
        [1, 1],
        [2, 2.5],
      ],
    },
    { name: 'no token or no price', frame: Buffer.concat([record(1, '', 5), record(2, '9', 0)]), prices: [] },
  ])('reads a frame with $name', ({ frame, prices }) => {
    const read: number[][] = [];
    parseAngelOneLtpPackets(frame, (...price) => read.push(price));
    expect(read).toEqual(prices);
  });
});
