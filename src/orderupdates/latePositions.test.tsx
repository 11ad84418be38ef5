// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { quantityOnItsWay } from '../execution/underway';
import { pause, positionsStoryKey } from '../model';
import { readPositions } from './freshReading';
import { positionsKey } from './keys';
import { accountsOf, allAreLive, BOOKS, LIVE_KINDS, openPlainDesktop } from './testing/liveAccounts';
import { openStreamPage } from './testing/streamPage';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

const LAG_MS = 1500;

let sandbox: Sandbox;
let closeDesktop: () => void;

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  closeDesktop = openPlainDesktop();
  sandbox = await startSandbox();
});
afterEach(async () => {
  closeDesktop();
  await sandbox.stop();
});

/** Delays a client's positions. His orders, trades and events are on time. */
const delayPositions = (client: TradingAccount) => {
  const rows = () => [...client.positions.values()].map((position) => ({ ...position }));
  const states = [{ time: 0, rows: rows() }];
  client.on('trade', () => states.push({ time: Date.now(), rows: rows() }));
  client.readPositions = () => states.findLast(({ time }) => time <= Date.now() - LAG_MS)!.rows;
};

test('a position stays as its fills have made it, whatever older positions its broker answers', async () => {
  const clients = LIVE_KINDS.map((kind) => sandbox.exchange.open(kind));
  const contract = sandbox.market.contracts.find(({ underlying }) => underlying.name === 'NIFTY')!;
  for (const client of clients) {
    client.carry(contract, 130, 90);
    delayPositions(client);
  }
  const page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, clients) });
  await allAreLive(sandbox, clients, page);
  const held = () => clients.map((_, place) => page.holdings(place + 1)[contract.symbol] ?? 0);

  for (const units of [65, -195, -65]) {
    const side = units > 0 ? 'BUY' : 'SELL';
    const order = { contract, side, quantity: Math.abs(units), limitPrice: 0, triggerPrice: 0 } as const;
    for (const client of clients) client.place({ ...order, tag: 'PV' });
    const truth = clients.map(({ broker }) => [broker, clients[0]!.holdings()[contract.symbol] ?? 0]);
    const shown = () => held().map((net, place) => [clients[place]!.broker, net]);
    await vi.waitFor(() => expect(shown()).toEqual(truth));
    for (const due = Date.now() + 2 * LAG_MS; Date.now() < due; await pause(20))
      expect(shown()).toEqual(truth);
  }
  page.close();
}, 60_000);

test('a fill that the other books have told of first is shown with its event, though the positions lack it', async () => {
  const clients = LIVE_KINDS.map((kind) => sandbox.exchange.open(kind));
  const contract = sandbox.market.contracts.find(({ underlying }) => underlying.name === 'NIFTY')!;
  for (const client of clients) {
    client.carry(contract, -130, 90);
    delayPositions(client);
  }
  const page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, clients) });
  await allAreLive(sandbox, clients, page);
  // What was carried in is known once trading has paused.
  await pause(11_000);
  for (const kind of LIVE_KINDS)
    sandbox.faults.set(`${kind.toLowerCase().replace('angle', 'angel')}orders`, { kind: 'late', delay: 300 });
  const sale = { contract, side: 'SELL', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: 'PV' } as const;
  const due = Date.now() + LAG_MS;
  for (const client of clients) client.place(sale);
  await page.cache.refetchQueries(BOOKS);
  const held = () => clients.map(({ broker }, place) => [broker, page.holdings(place + 1)[contract.symbol]]);
  await vi.waitFor(() => expect(held()).toEqual(clients.map(({ broker }) => [broker, -195])));
  // At `due` the broker’s own positions would show the sale.
  expect(Date.now()).toBeLessThan(due);
  page.close();
}, 60_000);

test('a position that its orders have closed is shown as closed, though Upstox lists it no more', async () => {
  const client = sandbox.exchange.open('Upstox');
  const [contract, other] = sandbox.market.contracts.filter(({ underlying }) => underlying.name === 'NIFTY');
  const trade = (side: 'BUY' | 'SELL', quantity: number, option = contract!) =>
    client.place({ contract: option, side, quantity, limitPrice: 0, triggerPrice: 0, tag: 'PV' });
  trade('SELL', 65, other);
  client.carry(contract!, -195, 90);
  const page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, [client]) });
  await allAreLive(sandbox, [client], page);
  trade('BUY', 65);
  await vi.waitFor(() => expect(page.holdings(1)[contract!.symbol]).toBe(-130));

  client.readPositions = () => [client.positions.get(other!.symbol)!];
  sandbox.market.step({ NIFTY: 24_700 });
  trade('BUY', 65);
  await pause(2500);
  expect(page.holdings(1)[contract!.symbol], 'a part is still open').toBe(-65);
  trade('SELL', 65);
  trade('BUY', 130);
  await vi.waitFor(() => expect(page.holdings(1)).toEqual({ [other!.symbol]: -65 }), 3000);
  const { buyValue, sellValue } = client.positions.get(contract!.symbol)!;
  const story = page.cache.getQueryData(positionsStoryKey(1))?.data;
  const closed = story?.find(({ tradingSymbol }) => tradingSymbol === contract!.symbol);
  expect(closed?.realizedMtm).toBeCloseTo(195 * 90 + sellValue - buyValue, 0);
  page.close();
}, 60_000);

test('an exit that has filled just before a reload counts until the broker’s positions show it', async () => {
  const clients = LIVE_KINDS.map((kind) => sandbox.exchange.open(kind));
  const contract = sandbox.market.contracts.find(({ underlying }) => underlying.name === 'NIFTY')!;
  for (const client of clients) {
    client.carry(contract, -130, 90);
    delayPositions(client);
  }
  const options = { accounts: accountsOf(sandbox, clients) };
  const earlier = openStreamPage(sandbox, options);
  await allAreLive(sandbox, clients, earlier);
  earlier.close();
  const exit = { contract, side: 'BUY', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: 'PV' } as const;
  for (const client of clients) client.place(exit);
  const page = openStreamPage(sandbox, options);
  await allAreLive(sandbox, clients, page);
  const left = clients.map(({ broker }, place) => {
    const held = page.holdings(place + 1)[contract.symbol] ?? 0;
    return [broker, held + quantityOnItsWay(page.cache, place + 1, contract.symbol, 'BUY')];
  });
  expect(left).toEqual(clients.map(({ broker }) => [broker, -65]));
  page.close();
}, 60_000);

test('a fill that the page has counted twice goes with the next answer', async () => {
  const clients = [...LIVE_KINDS, ...LIVE_KINDS].map((kind) => sandbox.exchange.open(kind));
  const contract = sandbox.market.contracts.find(({ underlying }) => underlying.name === 'NIFTY')!;
  const unitsOf = (place: number) => (place < LIVE_KINDS.length ? 65 : 130);
  const order = { contract, side: 'BUY', limitPrice: 0, triggerPrice: 0, tag: '' } as const;
  for (const [place, client] of clients.entries()) client.place({ ...order, quantity: unitsOf(place) });
  const accounts = accountsOf(sandbox, clients);
  const page = openStreamPage(sandbox, { accounts });
  await allAreLive(sandbox, clients, page);

  const held = LIVE_KINDS.map(async (kind, place) => {
    const counted = page.cache.getQueryData(positionsKey(place + 1 + LIVE_KINDS.length));
    page.cache.setQueryData(positionsKey(place + 1), counted);
    const { held } = await readPositions(page.cache, accounts[place]!);
    return [kind, held[0]?.netQuantity];
  });
  expect(await Promise.all(held)).toEqual(LIVE_KINDS.map((kind) => [kind, 65]));
  page.close();
});
