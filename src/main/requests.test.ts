import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import type { RequestChannels } from '../shell/channels';
import { FakePlatform, type FakeWindow } from '../shell/platform/testing/fakePlatform';
import { connectMainGateway } from './gateway';
import { registerIpcGroups } from './requests';

const received: { request: IncomingMessage; body: string }[] = [];
const server = createServer(async (request, reply) => {
  let body = '';
  for await (const chunk of request) body += chunk;
  received.push({ request, body });
  reply.statusCode = request.url === '/missing' ? 404 : 200;
  reply.end(request.url === '/page' ? '<html>' : '{"type":"success"}');
});
let address: string;
let platform: FakePlatform;
let page: FakeWindow;

beforeAll(() => {
  server.listen(0, '127.0.0.1');
  return new Promise<void>((listening) =>
    server.once('listening', () => {
      address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
      listening();
    }),
  );
});
afterAll(() => void server.close());

beforeEach(() => {
  received.length = 0;
  applyDeploymentSettings({
    model: {
      instrumentFolder: `${address}/files`,
      instrumentAccessKeyId: 'id',
      instrumentAccessSecret: 'secret',
    },
    account: { python_server_url: `${address}/pavona` },
  } as DeploymentSettings);
  platform = new FakePlatform();
  page = platform.openWindow({ page: 'index' });
  connectMainGateway(() => page);
  registerIpcGroups(platform);
});

it.each([
  { channel: 'fetchXtsQuotes', method: 'POST' },
  { channel: 'fetchXtSubscribeInstrument', method: 'POST' },
  { channel: 'fetchXtsUnSubscribeInstrument', method: 'PUT' },
] as const)('$channel sends the body with the bare market token', async ({ channel, method }) => {
  const reqPayload = { instruments: [], xtsMessageCode: 1501 } as never;
  const call = { reqPayload, authToken: 'market', marketUrl: `${address}/instruments/quotes` };
  expect(await platform.invoke(page, channel, call)).toEqual({ data: { type: 'success' } });
  expect(received[0]?.request.method).toBe(method);
  expect(received[0]?.request.headers.authorization).toBe('market');
  expect(JSON.parse(received[0]?.body ?? '')).toEqual(reqPayload);
});

it('logs in to the market data and asks the account service', async () => {
  await platform.invoke(page, 'authenticateXts', { url: `${address}/auth`, appKey: 'k', secretKey: 's' });
  expect(JSON.parse(received[0]?.body ?? '')).toEqual({ appKey: 'k', secretKey: 's', source: 'WebAPI' });
  expect(page.pushes).toMatchObject([
    { channel: 'ErrorLog', values: [{ level: 'info', message: 'API Call Success 200: post /auth' }] },
  ]);
  await platform.invoke(page, 'userPreload', 'token');
  expect(received[1]?.request.url).toBe('/pavona/auth/preload');
  expect(received[1]?.request.headers.authorization).toBe('Bearer token');
});

describe('fetchJson', () => {
  it('shows our credentials to the file store alone', async () => {
    await platform.invoke(page, 'fetchJson', `${address}/files/a.json`);
    await platform.invoke(page, 'fetchJson', `${address.replace('127.0.0.1', 'localhost')}/files/a.json`);
    expect(received.map(({ request }) => request.headers['x-api-secret'])).toEqual(['secret', undefined]);
  });

  it('answers whatever the status, but only JSON', async () => {
    expect(await platform.invoke(page, 'fetchJson', `${address}/missing`)).toEqual({ type: 'success' });
    await expect(platform.invoke(page, 'fetchJson', `${address}/page`)).rejects.toThrow();
  });
});

it('opens web addresses only', async () => {
  await platform.invoke(page, 'redirectToBrowser', 'https://example.com/share?text=a');
  for (const address of ['file:///etc/passwd', 'ms-settings:dateandtime', 'no address'])
    await expect(platform.invoke(page, 'redirectToBrowser', address)).rejects.toThrow();
  expect(platform.openedAddresses).toEqual(['https://example.com/share?text=a']);
});

it('ends only the group in which a registration fails', async () => {
  const failing = new FakePlatform();
  const { handle } = failing;
  failing.handle = (channel, handler) => {
    if (channel === 'fetchXtSubscribeInstrument') throw new Error('taken');
    handle(channel, handler);
  };
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  registerIpcGroups(failing);
  expect(log.mock.calls).toEqual([['marketApiXtsRegister------------>', new Error('taken')]]);
  log.mockRestore();

  const registered = (channel: keyof RequestChannels) =>
    failing.invoke(page, channel).then(
      () => true,
      (error) => !String(error).includes('No handler'),
    );
  expect(await registered('fetchXtsQuotes')).toBe(true);
  expect(await registered('fetchXtsUnSubscribeInstrument')).toBe(false);
  expect(await registered('get-pavona-saved')).toBe(true);
});
