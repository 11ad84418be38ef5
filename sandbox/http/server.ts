import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Fault, Faults } from './faults';
import { type Answer, failure, type Service, ServiceRequest } from './service';

/** Takes over a connection that asks for a socket. */
type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

/**
 * The one HTTP server in front of all stand-ins. The first part of a path names the service that answers.
 * Some brokers' sockets want ports of their own, which `openPort` gives.
 */
export class SandboxServer {
  #services = new Map<string, Service>();
  #upgrades: { path: string; handler: UpgradeHandler }[] = [];
  #listeners: { server: Server; port: number }[] = [];
  #connections = new Set<Socket>();
  #lines = new Set<Duplex>();
  #isAway = false;

  constructor(private readonly faults: Faults) {}

  /** Opens the main port, on loopback only, and returns its number. */
  start(port = 0): Promise<number> {
    return this.#open(port, '');
  }

  /** Opens one more port. Sockets asked for there count as asked for below the given path. */
  openPort(path: string): Promise<number> {
    return this.#open(0, path);
  }

  serve(service: Service): void {
    this.#services.set(service.name, service);
  }

  /** Hands every socket asked for at or below a path to the handler. */
  onUpgrade(path: string, handler: UpgradeHandler): void {
    this.#upgrades.push({ path, handler });
  }

  /** Drops every connection and stays away for some milliseconds, as a server that is started anew. */
  async restart(absence = 0): Promise<void> {
    // The further ports stay taken: one that has had no connection could go to another program meanwhile.
    const main = () => this.#listeners.slice(0, 1);
    this.#isAway = true;
    await this.#close(main());
    await new Promise((resolve) => setTimeout(resolve, absence));
    await Promise.all(main().map(({ server, port }) => listen(server, port)));
    this.#isAway = false;
  }

  /** Lets every open socket line stay open and carry nothing any more, as when the network has lost it. */
  silence(): void {
    for (const line of this.#lines) {
      line.removeAllListeners('data');
      line.write = () => true;
    }
  }

  async stop(): Promise<void> {
    await this.#close();
    this.#listeners = [];
  }

  async #open(port: number, path: string): Promise<number> {
    // A connection that closes just when a request sets out would look like one of the faults.
    const server = createServer({ keepAliveTimeout: 600_000 }, (request, response) =>
      this.#receive(request, response),
    );
    server.on('upgrade', (request, socket, head) => this.#upgrade(path + request.url, request, socket, head));
    server.on('connection', (socket) => {
      this.#connections.add(socket);
      socket.on('close', () => this.#connections.delete(socket));
      if (this.#isAway) socket.destroy();
    });
    await listen(server, port);
    const { port: opened } = server.address() as AddressInfo;
    this.#listeners.push({ server, port: opened });
    return opened;
  }

  async #close(listeners = this.#listeners): Promise<void> {
    const closed = listeners.map(({ server }) => new Promise((resolve) => server.close(resolve)));
    for (const connection of this.#connections) connection.destroy();
    await Promise.all(closed);
  }

  #upgrade(path: string, request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.#lines.add(socket);
    socket.on('close', () => this.#lines.delete(socket));
    const fault = this.faults.draw(serviceIn(path), `${request.method} ${path}`);
    if (fault?.kind === 'dropRequest') return void socket.destroy();
    const match = this.#upgrades.find((upgrade) => path.startsWith(upgrade.path));
    if (match) match.handler(request, socket, head);
    else socket.end('HTTP/1.1 404 Not Found\r\n\r\n');
  }

  #receive(request: IncomingMessage, response: ServerResponse): void {
    const url = request.url ?? '/';
    const name = serviceIn(url);
    const service = this.#services.get(name);
    if (request.method === 'OPTIONS') {
      preflight(request, response);
      return;
    }
    const fault = this.faults.draw(name, `${request.method} ${url}`);
    if (!service) {
      send(response, failure(404, `Nothing answers at ${url}`));
    } else if (fault?.kind === 'dropRequest') {
      request.socket.destroy();
    } else {
      let text = '';
      request.setEncoding('utf8');
      request.on('data', (chunk: string) => {
        text += chunk;
      });
      request.on('end', () => {
        const asked = new ServiceRequest(request, url.slice(name.length + 1), text);
        if (fault) answerWithFault(service, asked, fault, response);
        else send(response, service.answer(asked));
      });
    }
  }
}

/** The first part of a path. */
const serviceIn = (path: string): string => path.match(/^\/([^/?]*)/)?.[1] ?? '';

const listen = (server: Server, port: number): Promise<void> =>
  new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      resolve();
    });
  });

const answerWithFault = (
  service: Service,
  asked: ServiceRequest,
  { kind, message = 'Refused by the sandbox', status, delay = 1_000 }: Fault,
  response: ServerResponse,
): void => {
  if (kind === 'refuse') {
    send(response, service.refuse(message, status));
    return;
  }
  if (kind === 'slow') {
    setTimeout(() => send(response, service.answer(asked)), delay);
    return;
  }
  const answer = service.answer(asked);
  if (kind === 'late') setTimeout(() => send(response, answer), delay);
  else if (kind === 'dropReply') response.socket?.destroy();
  else if (kind === 'garbage') send(response, { status: 200, text: '{"result":{\u0000' });
  else send(response, answer);
};

/** Pages in a plain browser ask every service from another origin. */
const preflight = (request: IncomingMessage, response: ServerResponse): void => {
  response.writeHead(204, {
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Methods': 'GET, HEAD, POST, PUT, DELETE',
    'Access-Control-Allow-Headers': request.headers['access-control-request-headers'] ?? '*',
    'Access-Control-Max-Age': '600',
  });
  response.end();
};

const send = (response: ServerResponse, { status, text, type, headers }: Answer): void => {
  // A date would be the machine's; only the reference clock sends one, the sandbox's.
  response.sendDate = false;
  response.writeHead(status, {
    'Content-Type': type ?? 'application/json',
    'Content-Length': Buffer.byteLength(text),
    'Access-Control-Allow-Origin': '*',
    ...headers,
  });
  response.end(text);
};
