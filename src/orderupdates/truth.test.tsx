// @vitest-environment jsdom
import { isDeepStrictEqual } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Order, type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { seededRandom } from '../../sandbox/random';
import type { BrokerRow } from './brokerRows';
import { OrderStream } from './duties/orderStream';
import { openStreamPage } from './testing/streamPage';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));

/** SEED=… runs the day of a failure again, as far as chance decides about it. */
const seed = Number(process.env.SEED) || Math.floor(Math.random() * 1e9);
const ORDERS = 3000;
/** The first account is the primary; the others copy it. */
const MULTIPLIERS = [1, 1, 2];
const MOST_RETRIES = 2;

let sandbox: Sandbox;
let clients: TradingAccount[];
let page: ReturnType<typeof openStreamPage>;
/** What has reached the page: the ids of trades, and those of orders with their status. */
const heard = new Set<string>();

beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  listenTo('updatedOrder', (row) => `${row.AppOrderID} ${row.OrderStatus}`);
  listenTo('updatedTrade', (row) => String(row.ExecutionID));

  sandbox = await startSandbox({ seed });
  clients = MULTIPLIERS.map(() => sandbox.exchange.open('xts'));
  const accounts = clients.map((client, place) => ({
    ...sandbox.brokerAccount(client, place + 1),
    ...(place === 0 && { role: 'primary' }),
    multiplier: MULTIPLIERS[place],
  }));
  page = openStreamPage(sandbox, { accounts });
  await allAreConnected();
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
});

const listenTo = (method: 'updatedOrder' | 'updatedTrade', idOf: (row: BrokerRow) => string) => {
  const original = OrderStream.prototype[method];
  OrderStream.prototype[method] = function (this: OrderStream, message) {
    heard.add(idOf(JSON.parse(String(message))));
    original.call(this, message);
  };
};

const allAreConnected = () =>
  vi.waitUntil(() => clients.every((client) => sandbox.orderStreams.xts.isHeard(client)));

const line = (client: TradingAccount, symbol: string, side: string, quantity: number, tag: string) =>
  [client.clientCode, side, quantity, symbol, tag].join(' ');

/** What an order asks the program for, once the program has heard how it ended. */
const followingOrder = (client: TradingAccount, { id, contract, side, quantity, tag }: Order): string[] => {
  const { symbol } = contract;
  const [primary, ...family] = clients;
  if (client === primary && !tag.startsWith('PV')) {
    if (!heard.has(`${id} Filled`)) return [];
    return family.map((each, place) => line(each, symbol, side, quantity * MULTIPLIERS[place + 1]!, 'PV'));
  }
  const retries = Number(tag.match(/R(\d)$/)?.[1] ?? 0);
  if (!heard.has(`${id} Rejected`) || retries === MOST_RETRIES) return [];
  return [line(client, symbol, side, quantity, `${tag.match(/^PV PC \d+/)?.[0] ?? 'PV'} R${retries + 1}`)];
};

const expectedOrders = () =>
  clients.flatMap((client) => [
    ...client.orders.flatMap((order) => followingOrder(client, order)),
    ...client.trades.flatMap(({ id, order: { contract, tag }, quantity }) => {
      const [, strike] = tag.match(/^PV PC (\d+)/) ?? [];
      if (!strike || !heard.has(id)) return [];
      return [line(client, contract.symbol.replace(/\d+$/, strike), 'SELL', quantity, 'PV')];
    }),
  ]);

test('whatever a day brings, every story is true and nothing is ordered twice', async () => {
  const random = seededRandom(seed);
  const pick = <Item,>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const { xts } = sandbox.orderStreams;
  const options = sandbox.market.contracts.filter(
    ({ underlying, strike }) => underlying.name === 'NIFTY' && Math.abs(strike - 24_500) <= 500,
  );
  for (const client of clients) {
    client.funds = Number.POSITIVE_INFINITY;
    client.rejects = () => (random() < 0.1 ? 'by chance' : undefined);
  }
  sandbox.faults.set('xtsorders', { kind: 'repeatEvent', chance: 0.1, delay: 300 });
  sandbox.faults.set('xtsorders', { kind: 'late', chance: 0.1, delay: 200 });

  /** The orders of people; all others are the program's. */
  const byHand = new Set<Order>();
  for (let count = 0; count < ORDERS; count++) {
    const client = pick(clients);
    client.depth = pick([65, 130, Number.POSITIVE_INFINITY]);
    const order = client.place({
      contract: pick(options),
      side: pick(['BUY', 'SELL']),
      quantity: 65 * pick([1, 2, 3]),
      limitPrice: 0,
      triggerPrice: 0,
      tag: pick(['', 'PV', `PV PC ${pick(options).strike}`]),
    });
    byHand.add(order);
    if (random() < 0.05) sandbox.market.step();
    if (random() < 0.005) xts.drop(pick(clients));
    if (random() < 0.02) await new Promise((resolve) => setTimeout(resolve, 20));
  }
  await allAreConnected();
  for (const client of clients) {
    client.depth = Number.POSITIVE_INFINITY;
    client.rejects = undefined;
  }
  sandbox.market.step();

  const orders = () =>
    clients.flatMap((client) =>
      client.orders
        .filter((order) => !byHand.has(order))
        .map(({ contract, side, quantity, tag }) => line(client, contract.symbol, side, quantity, tag)),
    );
  const figures = () => ({
    orders: orders().sort(),
    positions: clients.map((_, place) => page.holdings(place + 1)),
  });
  const truth = () => ({
    orders: expectedOrders().sort(),
    positions: clients.map((client) => client.holdings()),
  });
  const isTrue = async () => {
    // Compared with `expect` only in the end: describing a difference of thousands of lines takes it seconds.
    const isSame = () => isDeepStrictEqual(figures(), truth());
    await vi.waitUntil(isSame, { timeout: 200_000, interval: 200 }).catch(() => {});
    expect(figures(), `SEED=${seed}`).toEqual(truth());
  };
  await isTrue();

  for (const client of clients) xts.replay(client);
  await new Promise((resolve) => setTimeout(resolve, 2000));
  await isTrue();
}, 600_000);
