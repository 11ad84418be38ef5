import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, relative, sep } from 'node:path';
import { WebSocketServer } from 'ws';
import type { ClockReading } from '../../model/clock';
import type { DeploymentSettings } from '../../model/deployment';

interface PageServerOptions {
  /** Holds the built pages. */
  programFolder: string;
  settings: DeploymentSettings;
  /** The clock that the pages follow, when it is not the system's. */
  clock?: ClockReading;
  /** The host name in the address for a plain browser. Missing when the pages are for the program's own windows. */
  host?: string;
  /** Without a number the server takes a free port. */
  port?: number;
}

export interface PageServer {
  origin: string;
  /** The address that a user opens in a browser. It holds the key, and so gives that browser access. */
  address: string;
  /** The key to the pages. A browser gets access if it sends the key, as this cookie or as "?key=" of an address. */
  cookie: { name: string; value: string; url: string; httpOnly: true };
  /** A script that gives a page what it needs before its own scripts run; they load it as "/handover.js". */
  handover(): string;
  /** Tells every page the new reading of the clock that it follows. */
  followClock(reading: ClockReading): void;
  stop(): void;
}

const TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

/**
 * In seconds. A crash of the browser's network process loses a cookie without an expiry date, and the next click then
 * shows a refusal in place of the dashboard. With an expiry date the cookie is safe after half a minute, on the disk.
 */
const COOKIE_LASTS = 7 * 86_400;

const LOOPBACK = '127.0.0.1';
/** What a browser may take "localhost" for. Another program that listened at one of these would get the key. */
const EVERY_LOOPBACK = [LOOPBACK, '::1'];

/** Files that the engine loads before it has the cookie. They hold no settings of this installation. */
const OPEN_TO_ALL = ['/blank.html', '/favicon.ico'];

/**
 * Serves the pages on loopback: static files, and the settings of this installation. Every program on the
 * machine can ask here, so only the browser that was given the key gets an answer.
 */
export const startPageServer = async (options: PageServerOptions): Promise<PageServer> => {
  const { programFolder, settings, host, port = 0 } = options;
  const pages = readPages(join(programFolder, 'dist/pages'));
  const key = randomBytes(24).toString('base64url');
  let { clock } = options;

  const handover = () =>
    `globalThis.pavonaSettings = ${JSON.stringify(settings)};${clock ? clockScript(clock, origin) : ''}`;

  const isLetIn = ({ headers }: IncomingMessage) =>
    headers.cookie?.split('; ').includes(`${cookie.name}=${key}`) ?? false;

  const giveCookie = (response: ServerResponse) =>
    response.setHeader(
      'set-cookie',
      `${cookie.name}=${key}; Path=/; Max-Age=${COOKIE_LASTS}; HttpOnly; SameSite=Lax`,
    );

  const serve = (request: IncomingMessage, response: ServerResponse) => {
    const address = `http://localhost${request.url}`;
    if (!request.url?.startsWith('/') || !URL.canParse(address)) return response.writeHead(400).end();
    const { pathname, searchParams } = new URL(address);
    if (searchParams.get('key') === key) {
      giveCookie(response);
      return response.writeHead(302, { location: pathname }).end();
    }
    if (!isLetIn(request) && !OPEN_TO_ALL.includes(pathname)) {
      return response.writeHead(403).end('Open the address that the program has printed.');
    }
    // Pages of other origins must not read the settings by loading them as a script.
    response.setHeader('cross-origin-resource-policy', 'same-origin');
    response.setHeader('x-frame-options', 'DENY');
    // In a plain browser, a page that has opened ours could replace it by another page at any time.
    if (host) response.setHeader('cross-origin-opener-policy', 'same-origin');
    if (pathname === '/handover.js') {
      // Every page loads this script, so each load renews the cookie.
      if (host) giveCookie(response);
      response.writeHead(200, { 'content-type': 'text/javascript', 'cache-control': 'no-store' });
      return response.end(handover());
    }
    servePage(pages, pathname, response);
  };

  const servers = await listenAt(host ? EVERY_LOOPBACK : [LOOPBACK], port, () => createServer(serve));
  const { port: openPort } = servers[0]!.address() as AddressInfo;
  const origin = `http://${host ?? LOOPBACK}:${openPort}`;
  const cookie = { name: `pavona-${openPort}`, value: key, url: origin, httpOnly: true } as const;
  // No event stream, because a browser keeps only six of those open, and then loads nothing else.
  const clockFollowers = new WebSocketServer({
    noServer: true,
    path: '/clock',
    verifyClient: ({ req }: { req: IncomingMessage }) => isLetIn(req),
  });
  for (const server of servers)
    server.on('upgrade', (request, socket, head) =>
      clockFollowers.handleUpgrade(request, socket, head, (follower) =>
        clockFollowers.emit('connection', follower, request),
      ),
    );
  clockFollowers.on('connection', (follower) => {
    // A malformed frame ends only its own connection.
    follower.on('error', () => {});
    follower.send(JSON.stringify(clock));
  });

  return {
    origin,
    address: `${origin}/?key=${key}`,
    cookie,
    handover,
    followClock: (reading) => {
      clock = reading;
      for (const follower of clockFollowers.clients) follower.send(JSON.stringify(reading));
    },
    stop: () => {
      for (const follower of clockFollowers.clients) follower.terminate();
      for (const server of servers) server.close().closeAllConnections();
    },
  };
};

/** Listens on one port at each of these addresses, or fails. Addresses that the machine does not have are left out. */
const listenAt = async (addresses: string[], port: number, create: () => Server): Promise<Server[]> => {
  const servers: Server[] = [];
  let openPort = port;
  for (const address of addresses) {
    const server = create();
    const failure = await new Promise<NodeJS.ErrnoException | undefined>((settle) =>
      server.once('error', settle).listen(openPort, address, () => settle(undefined)),
    );
    if (failure && ['EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(failure.code!)) continue;
    if (failure) {
      for (const other of servers) other.close();
      throw failure.code === 'EADDRINUSE'
        ? new Error(
            `Another program listens on port ${openPort} at ${address}: it would get the key to the pages.`,
          )
        : failure;
    }
    servers.push(server);
    openPort = (server.address() as AddressInfo).port;
  }
  return servers;
};

const clockScript = (clock: ClockReading, origin: string) => `
globalThis.pavonaClock = ${JSON.stringify(clock)};
new WebSocket('${origin.replace('http', 'ws')}/clock').onmessage = ({ data }) => { globalThis.pavonaClock = JSON.parse(data); };`;

/**
 * Reads all files, by their path in an address. An update replaces the files on the disk while the program runs, and
 * open pages may still load further parts of the old version.
 */
const readPages = (folder: string): Map<string, Buffer> => {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  return new Map(
    files.map(({ parentPath, name }) => {
      const path = join(parentPath, name);
      return [`/${relative(folder, path).replaceAll(sep, '/')}`, readFileSync(path)];
    }),
  );
};

const servePage = (pages: Map<string, Buffer>, pathname: string, response: ServerResponse) => {
  // A path without a file type is a screen of the main page, which reads it itself.
  const path = extname(pathname) ? pathname : '/index.html';
  const page = pages.get(path);
  if (!page) return response.writeHead(404).end();
  const isNamedByContent = path.startsWith('/assets/');
  response.writeHead(200, {
    'content-type': TYPES[extname(path)] ?? 'application/octet-stream',
    'cache-control': isNamedByContent ? 'max-age=31536000, immutable' : 'no-cache',
  });
  response.end(page);
};
