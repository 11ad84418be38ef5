import { type Dispatcher, EnvHttpProxyAgent, ProxyAgent } from 'undici';
import type { ProxyConfig } from '../../model';
import { HttpFailure, noAnswerWithin } from '../httpFailure';
import type { HttpClient, HttpReply, HttpRequest } from '../records';

/**
 * Connections are kept for the next request, but for less time than the other side keeps them: an order must not
 * meet a connection that has just been closed. A server that does not tell its time is given four seconds.
 */
const connections = {
  keepAliveTimeout: 4_000,
  keepAliveTimeoutThreshold: 2_000,
  keepAliveMaxTimeout: 60_000,
  // How long to wait is the caller's choice, but after a minute of silence the connection is dead.
  headersTimeout: 60_000,
  bodyTimeout: 60_000,
};
const single = { ...connections, pipelining: 0 };
const tls = { rejectUnauthorized: true };

/** Follows the proxy settings of the system, unless a request goes through an account's own proxy. */
export const createHttpClient = (): HttpClient => {
  const proxied = new Map<string, HttpClient>();
  const route = { noProxy: hostsWithoutProxy(), connect: tls };
  return {
    ...clientOf(
      new EnvHttpProxyAgent({ ...connections, ...route }),
      new EnvHttpProxyAgent({ ...single, ...route }),
    ),
    through: (proxy) => {
      const key = JSON.stringify(proxy);
      const client = proxied.get(key) ?? clientOf(tunnel(proxy, connections), tunnel(proxy, single));
      proxied.set(key, client);
      return client;
    },
  };
};

/** Hosts that the system reaches without a proxy, and this machine: a proxy would take "localhost" for itself. */
const hostsWithoutProxy = () => {
  const named = process.env.no_proxy ?? process.env.NO_PROXY ?? '';
  return named === '*' ? named : `${named},localhost,127.0.0.1,[::1]`;
};

const tunnel = ({ host, port, username, password }: ProxyConfig, options: ProxyAgent.Options | object) =>
  new ProxyAgent({
    ...options,
    uri: `http://${host}:${port}`,
    token: username ? `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}` : undefined,
    requestTls: tls,
  });

const clientOf = (kept: Dispatcher, closing: Dispatcher): HttpClient => ({
  send: (request) => exchange(request.newConnection ? closing : kept, request),
});

const exchange = (dispatcher: Dispatcher, request: HttpRequest): Promise<HttpReply> =>
  new Promise((resolve, reject) => {
    const { origin, pathname, search } = new URL(request.url);
    const { method, headers, body, timeout } = request;
    const chunks: Buffer[] = [];
    let status = 0;
    let sending: Dispatcher.DispatchController | undefined;
    let isLate = false;

    const fail = (error: Error & { code?: string }) => {
      clearTimeout(timer);
      const message = isLate ? noAnswerWithin(timeout) : error.message || error.code || error.name;
      reject(new HttpFailure(message, !sending));
    };
    const giveUp = () => {
      isLate = true;
      const late = new Error();
      if (sending) sending.abort(late);
      else fail(late);
    };
    const timer = timeout ? setTimeout(giveUp, timeout) : undefined;

    dispatcher.dispatch(
      {
        origin,
        path: pathname + search,
        method: method.toUpperCase() as Dispatcher.HttpMethod,
        headers,
        body,
      },
      {
        onRequestStart: (controller) => {
          // The request was reported as not sent, so it must not leave any more.
          if (isLate) return controller.abort(new Error());
          sending = controller;
        },
        onResponseStart: (_controller, statusCode) => {
          status = statusCode;
        },
        onResponseData: (_controller, chunk) => {
          chunks.push(chunk);
        },
        onResponseEnd: () => {
          clearTimeout(timer);
          resolve({ status, body: Buffer.concat(chunks).toString() });
        },
        onResponseError: (_controller, error) => fail(error),
      },
    );
  });
