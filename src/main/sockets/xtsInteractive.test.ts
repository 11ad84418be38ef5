import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { type EventClient, openEventServer } from '../../../sandbox/feeds/eventServer';
import { Faults } from '../../../sandbox/http/faults';
import { SandboxServer } from '../../../sandbox/http/server';
import { FakePlatform, type FakeWindow } from '../../shell/platform/testing/fakePlatform';
import { registerInteractivePort } from './interactivePort';
import { wsXtsRegister } from './register';

const server = new SandboxServer(new Faults(Math.random));
let address: string;
/** Connected programs, by the user id of their handshake. */
const clients = new Map<string | null, EventClient>();

beforeAll(async () => {
  address = `http://127.0.0.1:${await server.start()}`;
  openEventServer(
    server,
    '/interactive/socket.io',
    (query) => query.get('token') === 'good',
    (client) => {
      clients.set(client.query.get('userID'), client);
      client.emit('joined');
    },
  );
});
afterAll(() => server.stop());

let platform: FakePlatform;
let main: FakeWindow;

beforeEach(() => {
  platform = new FakePlatform();
  main = platform.openWindow({ page: 'index' });
  wsXtsRegister(platform, main);
  registerInteractivePort(platform);
});
afterEach(() => platform.invoke(main, 'dcXtsInteractive'));

const valuesOf = (channel: string) =>
  main.pushes.filter((push) => push.channel === channel).map(({ values }) => values);

const connect = async (brokerId: number, token = 'good', interactiveUrl = address) => {
  const userID = `user${brokerId}`;
  clients.delete(userID);
  await platform.invoke(
    main,
    'wsXtsInteractive',
    JSON.stringify({
      interactiveUrl,
      socketPath: '/interactive/socket.io',
      data: { token, userID, publishFormat: 'JSON', broadcastMode: 'Full', apiType: 'INTERACTIVE' },
      brokerId,
    }),
  );
  if (token !== 'good') return undefined as never;
  return vi.waitFor(() => {
    expect(clients.has(userID)).toBe(true);
    expect(valuesOf(`interactive-joined-${brokerId}`)).not.toEqual([]);
    return clients.get(userID) as EventClient;
  });
};

const openServer = async (opened: Server) => {
  onTestFinished(() => void opened.close().closeAllConnections());
  await once(opened.listen(0, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(opened.address() as AddressInfo).port}`;
};

it('pushes orders and trades until the page has a port, then sends all accounts’ through the newest port', async () => {
  const first = await connect(1);
  const second = await connect(2);
  first.emit('order', '{"AppOrderID":1}');
  await vi.waitFor(() => expect(valuesOf('interactive-order-1')).toEqual([['{"AppOrderID":1}', 1]]));

  platform.send(main, 'request-interactive-port');
  platform.send(main, 'request-interactive-port');
  const [old, port] = main.ports;
  expect(old?.closed).toBe(true);
  first.emit('order', '{"AppOrderID":2}');
  await vi.waitFor(() => expect(port?.sent).toHaveLength(1));
  second.emit('trade', '{"ExecutionID":3}');
  await vi.waitFor(() =>
    expect(port?.sent).toEqual([
      { type: 'ORDER', brokerId: 1, payload: '{"AppOrderID":2}' },
      { type: 'TRADE', brokerId: 2, payload: '{"ExecutionID":3}' },
    ]),
  );
  expect(valuesOf('interactive-order-1')).toHaveLength(1);
});

it('replaces the socket of an account and leaves the others running', async () => {
  const old = await connect(1);
  const closed = new Promise<void>((resolve) => old.onClose(resolve));
  await connect(2);
  await connect(1);
  await closed;

  await platform.invoke(main, 'dcXtsInteractive', 1);
  await platform.invoke(main, 'dcXtsInteractive', 1);
  expect(valuesOf('interactive-disconnect-1')).toEqual([
    [{ disconnected: true, message: 'Specific broker disconnected' }],
    [{ disconnected: false, error: 'No active connection found for this ID' }],
  ]);

  await connect(3);
  await platform.invoke(main, 'dcXtsInteractive');
  expect(valuesOf('interactive-disconnect-2')).toEqual([[{ disconnected: true }]]);
  expect(valuesOf('interactive-disconnect-all')).toEqual([[{ disconnected: true, count: 2 }]]);
});

it('connects again when the page asks after the server has ended the session', async () => {
  const client = await connect(1);
  client.disconnect();
  await vi.waitFor(() =>
    expect(valuesOf('interactive-disconnect-1')).toEqual([
      [{ disconnected: true, reason: 'io server disconnect' }],
    ]),
  );
  platform.send(main, 'reconnectInteractive', 1);
  await vi.waitFor(() => expect(valuesOf('interactive-joined-1')).toHaveLength(2));
});

it('says why a connection is refused', async () => {
  await connect(4, 'stale');
  await vi.waitFor(() => expect(valuesOf('interactive-connect_error-4')[0]).toEqual([expect.any(String)]));
});

it('hands its session to no other host, whatever the server says', async () => {
  const asked: (string | undefined)[] = [];
  const other = createServer(({ url }) => asked.push(url));
  other.on('upgrade', ({ url }, socket) => socket.destroy(void asked.push(url)));
  const elsewhere = await openServer(other);
  const moved = createServer((request, response) =>
    response.writeHead(307, { location: elsewhere + request.url }).end(),
  );
  moved.on('upgrade', (request, socket) =>
    socket.end(`HTTP/1.1 307 Moved\r\nLocation: ${elsewhere}${request.url}\r\n\r\n`),
  );
  await connect(5, 'secret', await openServer(moved));
  await vi.waitFor(() => expect(valuesOf('interactive-connect_error-5')).toHaveLength(1));
  expect(asked).toEqual([]);
});
