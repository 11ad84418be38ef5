import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import { InstrumentIDs } from '../../model';
import type { Push } from '../../shell';
import type { InstrumentId, PriceBatch } from '../records';
import { connectXtsMarketSocket, disconnectXtsMarketSocket, reconnectXtsMarketSocket } from '.';

let sandbox: Sandbox;
let pushes: [name: string, ...values: unknown[]][];
const push: Push = (name, ...values) => void pushes.push([name, ...(values as unknown[])]);
const named = (name: string) => pushes.filter(([pushed]) => pushed === name).map(([, value]) => value);
const batches = () => named('xts-binary-packet') as PriceBatch[];
const arrives = (name: string, times = 1) => vi.waitFor(() => expect(named(name)).toHaveLength(times));

let ids: InstrumentId[];
let login: { token: string; userID: string };

const ask = async (method: string, path: string, body: object, token = '') => {
  const reply = await fetch(`${sandbox.url}/xtsmarket${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', authorization: token },
    body: JSON.stringify(body),
  });
  return (await reply.json()).result;
};

const subscribe = () =>
  ask(
    'POST',
    '/instruments/subscription',
    {
      instruments: ids.map((id, place) => ({ exchangeSegment: place ? 2 : 1, exchangeInstrumentID: id })),
      xtsMessageCode: 1501,
    },
    login.token,
  );

const connect = (broker: object = {}) =>
  connectXtsMarketSocket(
    JSON.stringify({
      marketUrl: `${sandbox.url}/xtsmarket`,
      data: { ...login, publishFormat: 'JSON', broadcastMode: 'Full' },
      broker,
    }),
    push,
  );

const currentPrices = (): PriceBatch =>
  ids.map((id) => [id, sandbox.market.price(sandbox.market.instrument('xts', id)!)]);

/** A batch may end between any two frames. */
const pricesArrive = () =>
  vi.waitFor(() => expect(new Map(batches().flat())).toEqual(new Map(currentPrices())));

beforeEach(async () => {
  pushes = [];
  sandbox = await startSandbox();
  const options = ['NIFTY 11AUG2026 CE 24500', 'NIFTY 11AUG2026 PE 24500'];
  ids = [InstrumentIDs.NIFTY!, ...options.map((symbol) => sandbox.market.contract(symbol)!.ids.xts)];
  const { credentials } = sandbox.exchange.open('xts');
  const { token, userID } = await ask('POST', '/auth/login', {
    appKey: credentials.MarketApiKey,
    secretKey: credentials.MarketSecretKey,
    source: 'WebAPI',
  });
  login = { token, userID };
});

afterEach(async () => {
  disconnectXtsMarketSocket(push);
  await sandbox.stop();
});

test.each([
  ['json', {}],
  ['legacy', { isBinaryUpdated: '0', isBinaryV4: '0' }],
  ['legacy64', { isBinaryUpdated: 1, isBinaryV4: 0 }],
  ['v4', { isBinaryUpdated: 0, isBinaryV4: 1 }],
] as const)('hands on the latest price of each instrument (%s)', async (layout, broker) => {
  sandbox.feeds.xts.layout = layout;
  connect(broker);
  await arrives('joined');
  await subscribe();

  sandbox.market.step({ NIFTY: 24600 });
  sandbox.market.step({ NIFTY: 24700 });
  await pricesArrive();
  for (const batch of batches()) expect(batch).toEqual([...new Map(batch)]);
  expect(batches().length).toBeLessThan(ids.length);
});

test('goes on after garbage, and comes back by itself after a cut line and a restart', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const layout of ['json', 'legacy'] as const) {
    sandbox.feeds.xts.layout = layout;
    connect();
    await arrives('joined');
    await subscribe();
    sandbox.faults.set('xtsmarket', { kind: 'garbage', on: 'prices', times: 1 });
    sandbox.market.step({ NIFTY: 24600 });
    sandbox.market.step({ NIFTY: 24700 });
    await pricesArrive();
    pushes = [];
  }

  sandbox.faults.set('xtsmarket', { kind: 'dropReply', on: 'prices', times: 1 });
  sandbox.market.step({ NIFTY: 24800 });
  await arrives('joined');
  // Some versions of Node report a cut line as closed, others as failed.
  expect(named('disconnect')).toEqual([
    { disconnected: true, reason: expect.stringMatching(/^transport (close|error)$/) },
  ]);

  await sandbox.server.restart();
  await arrives('joined', 2);
});

test('a server that ends the session is asked again only by the page', async () => {
  connect();
  await arrives('joined');
  sandbox.feeds.xts.disconnectAll();
  await arrives('disconnect');
  expect(named('disconnect')).toEqual([{ disconnected: true, reason: 'io server disconnect' }]);

  reconnectXtsMarketSocket();
  await arrives('joined', 2);
});

test('answers whether there was a connection to close', async () => {
  connect();
  await arrives('joined');
  disconnectXtsMarketSocket(push);
  disconnectXtsMarketSocket(push);
  expect(named('disconnect')).toEqual([
    { disconnected: true },
    { disconnected: false, error: 'No active connection' },
  ]);
});
