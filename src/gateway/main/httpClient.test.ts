import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../model';
import type { HttpClient, HttpRequest } from '..';
import { createHttpClient } from './httpClient';
import { certificate, key } from './testing/certificate';

let http: HttpClient;
let servers: Server[];

beforeEach(() => {
  http = createHttpClient();
  servers = [];
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  for (const server of servers) {
    server.closeAllConnections();
    server.close();
  }
});

const open = async (server: Server): Promise<number> => {
  servers.push(server);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return (server.address() as AddressInfo).port;
};

const serve = async (answer: RequestListener, setUp?: (server: Server) => void): Promise<string> => {
  const server = createServer(answer);
  setUp?.(server);
  return `http://127.0.0.1:${await open(server)}`;
};

/** A connection is free again a little after its answer. */
const aMoment = () => pause(20);

const post = (url: string, more?: Partial<HttpRequest>): HttpRequest => ({
  method: 'post',
  url,
  headers: { 'Content-Type': 'application/json' },
  body: '{}',
  ...more,
});

test('sends method, address, headers and body as given and hands back any status', async () => {
  let asked = '';
  const url = await serve(async (request, response) => {
    for await (const chunk of request) asked += chunk;
    asked = `${request.method} ${request.url} ${request.headers['x-kite-version']} ${asked}`;
    response.writeHead(503).end('शेष');
  });

  const reply = await http.send({
    method: 'put',
    url: `${url}/a?b=c d`,
    headers: { 'X-Kite-Version': '3' },
    body: '€',
  });

  expect(asked).toBe('PUT /a?b=c%20d 3 €');
  expect(reply).toEqual({ status: 503, body: 'शेष' });
});

test.each([
  { name: 'keeps a connection for the next request', connections: 1 },
  { name: 'opens a new connection where one is asked for', more: { newConnection: true }, connections: 2 },
  { name: 'keeps none that the server is about to close', keepAliveTimeout: 2_000, connections: 2 },
])('$name', async ({ more, keepAliveTimeout = 60_000, connections }) => {
  const ports = new Set<number | undefined>();
  const url = await serve(
    (request, response) => {
      ports.add(request.socket.remotePort);
      response.end();
    },
    (server) => {
      server.keepAliveTimeout = keepAliveTimeout;
    },
  );

  await http.send(post(url, more));
  await aMoment();
  await http.send(post(url, more));

  expect(ports.size).toBe(connections);
});

test.each(['*', 'broker.test'])(
  'needs no proxy of the system on this machine, beside "%s"',
  async (hosts) => {
    vi.stubEnv('http_proxy', 'http://127.0.0.1:1');
    vi.stubEnv('no_proxy', hosts);
    const url = await serve((_request, response) => response.end('here'));
    expect(await createHttpClient().send(post(url))).toEqual({ status: 200, body: 'here' });
  },
);

/** A proxy that opens tunnels for one user alone. */
const openProxy = async (): Promise<{ port: number; tunnels: (string | undefined)[] }> => {
  const tunnels: (string | undefined)[] = [];
  const server = createServer((_request, response) => response.writeHead(405).end());
  server.on('connect', (request: IncomingMessage, client) => {
    const login = Buffer.from(
      request.headers['proxy-authorization']?.split(' ')[1] ?? '',
      'base64',
    ).toString();
    if (login !== 'trader:p@ss:word') return client.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
    tunnels.push(request.url);
    const [host, port] = request.url!.split(':');
    const target = connect(Number(port), host, () => {
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      target.pipe(client).pipe(target);
    });
    target.on('error', () => client.destroy());
    client.on('error', () => target.destroy());
  });
  return { port: await open(server), tunnels };
};

test('goes through a proxy with its own login, and keeps the tunnel', async () => {
  const url = await serve((_request, response) => response.end('there'));
  const { port, tunnels } = await openProxy();
  const proxy = { host: '127.0.0.1', port: String(port), username: 'trader', password: 'p@ss:word' };

  expect(await http.through!(proxy).send(post(url))).toEqual({ status: 200, body: 'there' });
  await aMoment();
  await http.through!({ ...proxy }).send(post(url));
  expect(tunnels).toEqual([new URL(url).host]);

  const stranger = http.through!({ ...proxy, password: 'x' }).send(post(url));
  await expect(stranger).rejects.toMatchObject({ message: expect.stringContaining('407'), notSent: true });
});

const failures: {
  name: string;
  url: () => Promise<string>;
  message?: RegExp;
  notSent: boolean;
}[] = [
  {
    name: 'a refused connection',
    url: async () => {
      const url = await serve(() => {});
      servers.pop()!.close();
      return url;
    },
    message: /ECONNREFUSED/,
    notSent: true,
  },
  { name: 'an unknown name', url: async () => 'http://broker.invalid', notSent: true },
  {
    name: 'a certificate that nobody vouches for',
    url: async () => {
      const port = await open(
        createSecureServer({ cert: certificate, key }, (_request, response) => response.end()),
      );
      return `https://127.0.0.1:${port}`;
    },
    message: /self.signed/,
    notSent: true,
  },
  {
    name: 'a connection that is cut before the answer',
    url: () => serve((request) => request.socket.destroy()),
    notSent: false,
  },
  {
    name: 'a body that is cut',
    url: () =>
      serve((request, response) => {
        response.writeHead(200, { 'Content-Length': 100 }).write('half');
        setTimeout(() => request.socket.destroy(), 10);
      }),
    notSent: false,
  },
];

test.each(failures)('fails on $name', async ({ url, message = /./, notSent }) => {
  const sent = http.send(post(await url()));
  await expect(sent).rejects.toMatchObject({ message: expect.stringMatching(message), notSent });
});

test('fails on a late answer', async () => {
  // The time is up only once the request has arrived.
  const url = await serve(() => vi.advanceTimersByTime(30));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await expect(http.send(post(url, { timeout: 30 }))).rejects.toMatchObject({
    message: expect.stringContaining('within 0.03 s'),
    notSent: false,
  });
});

test('a request that was late before it had a connection does not leave any more', async () => {
  const asked: string[] = [];
  const url = await serve((request, response) => {
    asked.push(request.url!);
    response.end();
  });
  const { port, tunnels } = await openProxy();
  const proxy = { host: '127.0.0.1', port, username: 'trader', password: 'p@ss:word' };
  const server = servers[1]!;
  const [openTunnel] = server.listeners('connect') as ((...values: unknown[]) => void)[];
  server.removeAllListeners('connect');
  server.on('connect', (...values) => setTimeout(() => openTunnel!(...values), 60));

  await expect(http.through!(proxy).send(post(`${url}/late`, { timeout: 20 }))).rejects.toMatchObject({
    notSent: true,
  });
  await expect.poll(() => tunnels.length).toBe(1);
  await http.through!(proxy).send(post(`${url}/next`));

  expect(asked).toEqual(['/next']);
});
