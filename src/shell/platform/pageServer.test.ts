import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { connect, createServer } from 'node:net';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { DeploymentSettings } from '../../model';
import { type PageServer, startPageServer } from './pageServer';

let programFolder: string;
let server: PageServer;
beforeAll(async () => {
  programFolder = mkdtempSync(join(tmpdir(), 'pavona-pages-'));
  mkdirSync(join(programFolder, 'dist/pages'), { recursive: true });
  writeFileSync(join(programFolder, 'dist/main.js'), 'not a page');
  for (const name of ['index.html', 'blank.html'])
    writeFileSync(join(programFolder, 'dist/pages', name), name);
  server = await startPageServer({
    programFolder,
    settings: { account: { secretKey: 'phrase' } } as DeploymentSettings,
  });
});
afterAll(() => {
  server.stop();
  rmSync(programFolder, { recursive: true });
});

/** Sends the path as it is; `fetch` would tidy it up. */
const get = (path: string, cookie = `${server.cookie.name}=${server.cookie.value}`) =>
  new Promise<{ status?: number; text: string }>((settle, fail) => {
    const { hostname, port } = new URL(server.origin);
    request({ hostname, port, path, headers: { cookie } }, (reply) => {
      let text = '';
      reply.on('data', (part) => {
        text += part;
      });
      reply.on('end', () => settle({ status: reply.statusCode, text }));
    })
      .on('error', fail)
      .end();
  });

it.each([
  { path: '/', status: 200, text: 'index.html' },
  { path: '/zerodha-redirect?request_token=1', status: 200, text: 'index.html' },
  { path: '//', status: 200, text: 'index.html' },
  { path: '*:x', status: 400, text: '' },
  { path: '/missing.js', status: 404, text: '' },
  { path: '/../main.js', status: 404, text: '' },
  { path: '/%2e%2e/main.js', status: 404, text: '' },
])('answers $path with $status', async ({ path, status, text }) => {
  expect(await get(path)).toEqual({ status, text });
});

it('gives the settings only to the browser that has the key', async () => {
  expect((await get('/handover.js')).text).toContain('"secretKey":"phrase"');
  for (const path of ['/', '/handover.js']) expect((await get(path, 'other=1')).status).toBe(403);
  expect((await get('/blank.html', '')).status).toBe(200);
});

it('gives a plain browser a cookie that outlives its network process, and other sites no hold on our tab', async () => {
  const plain = await startPageServer({
    programFolder,
    settings: {} as DeploymentSettings,
    host: 'localhost',
  });
  const headersOf = async ({ cookie }: PageServer, address: string) => {
    const headers = { cookie: `${cookie.name}=${cookie.value}` };
    const reply = await fetch(address, { headers, redirect: 'manual' });
    return [
      /Max-Age=\d+/.test(reply.headers.get('set-cookie') ?? ''),
      reply.headers.get('cross-origin-opener-policy'),
    ];
  };
  expect(await headersOf(plain, plain.address)).toEqual([true, null]);
  expect(await headersOf(plain, `${plain.origin}/handover.js`)).toEqual([true, 'same-origin']);
  expect(await headersOf(plain, plain.origin)).toEqual([false, 'same-origin']);
  expect(await headersOf(server, server.origin)).toEqual([false, null]);
  plain.stop();
});

it('outlives a malformed frame on its socket', async () => {
  const { hostname, port, host } = new URL(server.origin);
  const follower = connect(Number(port), hostname);
  const headers = [
    `Host: ${host}`,
    'Connection: Upgrade',
    'Upgrade: websocket',
    'Sec-WebSocket-Version: 13',
    `Sec-WebSocket-Key: ${btoa('0123456789abcdef')}`,
    `Cookie: ${server.cookie.name}=${server.cookie.value}`,
  ];
  follower.write(`GET /clock HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`);
  await once(follower, 'data');
  follower.write(Buffer.from([0xff, 0xff, 0xff, 0xff]));
  await once(follower, 'close');
  expect((await get('/')).status).toBe(200);
});

it('takes every loopback address for a plain browser, and starts only where nobody else has one', async () => {
  const settings = {} as DeploymentSettings;
  const plain = await startPageServer({ programFolder, settings, host: 'localhost' });
  const port = Number(new URL(plain.origin).port);
  const isTaken = async (address: string) => {
    const stranger = createServer();
    const answer = once(stranger, 'listening').then(
      () => false,
      (error) => error.code === 'EADDRINUSE',
    );
    stranger.listen(port, address);
    return answer.finally(() => stranger.close());
  };
  const own = Object.values(networkInterfaces())
    .flatMap((entries) => entries!.map(({ address }) => address))
    .filter((address) => ['127.0.0.1', '::1'].includes(address));
  expect(own).toContain('127.0.0.1');
  expect(await Promise.all(own.map(isTaken))).toEqual(own.map(() => true));
  plain.stop();

  const stranger = createServer().listen(port, own.at(-1));
  await once(stranger, 'listening');
  await expect(startPageServer({ programFolder, settings, host: 'localhost', port })).rejects.toThrow(
    `Another program listens on port ${port} at ${own.at(-1)}:`,
  );
  stranger.close();
  const again = await startPageServer({ programFolder, settings, host: 'localhost', port });
  again.stop();
});

it('goes on with the pages that it has started with when a newer program is built in their place', async () => {
  rmSync(join(programFolder, 'dist/pages'), { recursive: true });
  expect(await get('/')).toEqual({ status: 200, text: 'index.html' });
});
