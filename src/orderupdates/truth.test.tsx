// @vitest-environment jsdom
import { isDeepStrictEqual } from 'node:util';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type Contract,
  type Order,
  type Sandbox,
  SELF_TRADE,
  startSandbox,
  type TradingAccount,
} from '../../sandbox';
import { seededRandom } from '../../sandbox/random';
import { pause } from '../model';
import type { BrokerRow } from './brokerRows';
import { OrderStream } from './duties/orderStream';
import {
  accountsOf,
  allAreLive,
  hurryReconnects,
  type LIVE_KINDS,
  openPlainDesktop,
} from './testing/liveAccounts';
import { openStreamPage } from './testing/streamPage';

// A whole day takes its time.
vi.setConfig({ testTimeout: 600_000 });

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));

type Kind = (typeof LIVE_KINDS)[number];

/** SEED=… brings another day. */
const seed = Number(process.env.SEED) || 1;
/** The first account is the primary; the others copy it. */
const MULTIPLIERS = [1, 1, 2];
const MOST_RETRIES = { rejected: 2, cancelled: 5 };

/** What each kind of stream has to do, written down independently of the formats. */
const OWED: Record<string, string[]> = {
  xts: ['copies orders', 'rejected', 'cancelled', 'follows up'],
  Zerodha: ['copies orders', 'rejected'],
  multitrade: ['copies orders', 'rejected', 'cancelled', 'follows up'],
  Upstox: [],
  Kotak: ['copies orders', 'rejected'],
  AngleOne: [],
  Greek: ['copies fills', 'rejected', 'cancelled', 'follows up'],
  Kambala: ['copies fills', 'rejected', 'cancelled', 'needs a tag'],
};
const owes = (client: TradingAccount, duty: string) => OWED[client.broker]!.includes(duty);

let sandbox: Sandbox;
let clients: TradingAccount[];
let page: ReturnType<typeof openStreamPage>;
let closeDesktop: (() => void) | undefined;
/** What has reached the page: the ids of trades, and those of orders with their end. */
let heard: Set<string>;
/** By symbol: the quantity that notices have named as not copied. */
let named: Map<string, number>;
/** What was named although the page had heard all of it. */
let wronglyNamed: string[];

const hear = (message: unknown) => {
  const row: BrokerRow = typeof message === 'string' ? JSON.parse(message) : message;
  const id = row.AppOrderID ?? row.order_id ?? row.nOrdNo ?? row.orderid ?? row.gorderid ?? row.norenordno;
  const status = String(row.OrderStatus ?? row.status ?? row.ordSt ?? row.order_status);
  if (/^reject/i.test(status)) heard.add(`${id} rejected`);
  if (/^cancel/i.test(status)) heard.add(`${id} cancelled`);
  return { row, id, isFilled: /^(filled|complete|execute)/i.test(status) };
};

const { updatedOrder, updatedTrade } = OrderStream.prototype;
OrderStream.prototype.updatedOrder = function (this: OrderStream, message) {
  const { row, id, isFilled } = hear(message);
  if (isFilled) heard.add(`${id} filled`);
  if (row.flid) heard.add(String(row.flid));
  updatedOrder.call(this, message);
};
OrderStream.prototype.updatedTrade = function (this: OrderStream, message) {
  const { row } = hear(message);
  heard.add(String(row.ExecutionID ?? row.trade_id ?? row.tradeid));
  updatedTrade.call(this, message);
};

const noteNamed = (notice: unknown) => {
  const [primary] = clients as [TradingAccount];
  const [, names] = String(notice).match(/^(.*): not copied to the family accounts$/) ?? [];
  for (const name of names?.split(', ') ?? []) {
    const [, quantity, symbol = ''] = name.match(/^\w+ (\d+) (.*)$/) ?? [];
    named.set(symbol, (named.get(symbol) ?? 0) + Number(quantity));
    const trades = primary.trades.filter(({ order }) => !order.tag && order.contract.symbol === symbol);
    const isHeard = owes(primary, 'copies fills')
      ? trades.every(({ id }) => heard.has(id))
      : trades.every(({ order }) => heard.has(`${order.id} filled`));
    if (isHeard) wronglyNamed.push(name);
  }
  return 0;
};

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.mocked(enqueueSnackbar).mockImplementation(noteNamed);
  hurryReconnects();
  [heard, named, wronglyNamed] = [new Set(), new Map(), []];
  sandbox = await startSandbox({ seed });
});
afterEach(async () => {
  page.close();
  closeDesktop?.();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

type Placed = [client: TradingAccount, order: Pick<Order, 'side' | 'quantity' | 'tag'>, symbol: string];

/** Quantities by account, side, option and tag: a copy of fills may come in other parts than the fills did. */
const ledgerOf = (orders: Placed[]): Record<string, number> => {
  const ledger: Record<string, number> = {};
  for (const [client, { side, quantity, tag }, symbol] of orders) {
    const line = [client.clientCode, side, symbol, tag].join(' ');
    if (quantity !== 0) ledger[line] = (ledger[line] ?? 0) + quantity;
  }
  return ledger;
};

/** Whatever the primary has traded outside the program is copied unless a notice has named it. */
const copiesOf = (
  client: TradingAccount,
  { contract: { symbol }, side, tag, filledQuantity }: Order,
): Placed[] => {
  const [primary, ...family] = clients;
  if (client !== primary || tag || !(owes(client, 'copies orders') || owes(client, 'copies fills')))
    return [];
  const due = filledQuantity - (named.get(symbol) ?? 0);
  return family.map((each, place) => [
    each,
    { side, quantity: due * MULTIPLIERS[place + 1]!, tag: 'PV' },
    symbol,
  ]);
};

const retriesOf = (
  client: TradingAccount,
  { id, contract, side, quantity, tag, status }: Order,
): Placed[] => {
  if (status !== 'rejected' && status !== 'cancelled') return [];
  const retries = Number(tag.match(/R(\d)$/)?.[1] ?? 0);
  if (!heard.has(`${id} ${status}`) || !owes(client, status) || retries >= MOST_RETRIES[status]) return [];
  if (!tag && (owes(client, 'needs a tag') || (client === clients[0] && owes(client, 'copies orders'))))
    return [];
  const next = `${tag.match(/^PV PC \d+/)?.[0] ?? 'PV'} R${retries + 1}`;
  return [[client, { side, quantity, tag: next }, contract.symbol]];
};

/**
 * The lines of a ledger that may be lower than expected. An outside order that was only to close is placed again as an
 * exit: for less, or not at all, if the position is closed by then.
 */
const linesCutShort = (): Set<string> =>
  new Set(
    clients.flatMap((client) =>
      client.orders
        .filter(({ tag, status }) => !tag && (status === 'rejected' || status === 'cancelled'))
        .flatMap(({ side, contract: { symbol } }) =>
          Array.from({ length: MOST_RETRIES.cancelled }, (_, place) =>
            [client.clientCode, side, symbol, `PV R${place + 1}`].join(' '),
          ),
        ),
    ),
  );

/** What the primary does not sell again, the others do not either. */
const followUpsOf = (client: TradingAccount): Placed[] =>
  client.trades.flatMap(({ id, order: { contract, tag }, quantity }): Placed[] => {
    const [, strike] = tag.match(/^PV PC (\d+)/) ?? [];
    if (!strike || !heard.has(id) || ![client, clients[0]!].every((each) => owes(each, 'follows up')))
      return [];
    return [[client, { side: 'SELL', quantity, tag: 'PV' }, contract.symbol.replace(/\d+$/, strike)]];
  });

const owedOrders = (): Placed[] =>
  clients.flatMap((client) => [
    ...client.orders.flatMap((order) => [...copiesOf(client, order), ...retriesOf(client, order)]),
    ...followUpsOf(client),
  ]);

/** Trades by hand on all accounts under every fault of the lines, and answers those orders. */
const tradeADay = async (orders: number): Promise<Set<Order>> => {
  const random = seededRandom(seed);
  const pick = <Item,>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const nifty = sandbox.market.contracts.filter(({ underlying }) => underlying.name === 'NIFTY');
  const isNear = ({ strike }: Contract) => Math.abs(strike - 24_500) <= 500;
  const options = nifty.filter(isNear);
  // Each outside order of the primary has its own option: it opens a position, and a notice can only mean that order.
  const outside = nifty.filter((contract) => !isNear(contract));
  for (const client of clients) {
    client.funds = Number.POSITIVE_INFINITY;
    client.rejects = () => (random() < 0.1 ? 'by chance' : undefined);
    client.cancels = () => (random() < 0.05 ? SELF_TRADE : undefined);
  }
  for (const kind of new Set(clients.map(({ broker }) => broker.toLowerCase().replace('angle', 'angel')))) {
    sandbox.faults.set(`${kind}orders`, { kind: 'repeatEvent', chance: 0.1, delay: 300 });
    sandbox.faults.set(`${kind}orders`, { kind: 'late', chance: 0.1, delay: 200 });
  }

  const byHand = new Set<Order>();
  for (let count = 0; count < orders; count++) {
    const client = pick(clients);
    const tag = pick(['', 'PV', `PV PC ${pick(options).strike}`]);
    client.depth = pick([65, 130, Number.POSITIVE_INFINITY]);
    const contract = client === clients[0] && !tag ? outside.pop()! : pick(options);
    const quantity = 65 * pick([1, 2, 3]);
    byHand.add(
      client.place({ contract, side: pick(['BUY', 'SELL']), quantity, limitPrice: 0, triggerPrice: 0, tag }),
    );
    if (random() < 0.05) sandbox.market.step();
    if (random() < 9 / orders) sandbox.orderStreams.drop(pick(clients));
    if (random() < 60 / orders) await pause(30);
  }
  // The last fills come while every line is down.
  for (const client of clients) {
    Object.assign(client, { depth: Number.POSITIVE_INFINITY, rejects: undefined, cancels: undefined });
    sandbox.orderStreams.drop(client);
  }
  const last = { side: 'BUY', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: '' } as const;
  byHand.add(clients[0]!.place({ ...last, contract: outside.pop()! }));
  sandbox.market.step();
  return byHand;
};

test.each<[primary: Kind, other: Kind, orders: number]>([
  ['xts', 'xts', 3000],
  ['Zerodha', 'Kotak', 200],
  ['multitrade', 'Greek', 200],
  ['Upstox', 'Kambala', 200],
  ['Kotak', 'Upstox', 200],
  ['AngleOne', 'multitrade', 200],
  ['Greek', 'Zerodha', 200],
  ['Kambala', 'AngleOne', 200],
])(
  'whatever a day brings to %s and %s, every story is true and nothing is ordered twice',
  async (primary, other, orders) => {
    const kinds = [primary, primary, other];
    closeDesktop = kinds.includes('AngleOne') ? openPlainDesktop() : undefined;
    clients = kinds.map((kind, place) =>
      sandbox.exchange.open(kind, { isDealer: kind === 'Greek' && place === 1 }),
    );
    const accounts = accountsOf(sandbox, clients).map((each, place) => ({
      ...each,
      multiplier: MULTIPLIERS[place],
    }));
    page = openStreamPage(sandbox, { accounts });
    await allAreLive(sandbox, clients, page);
    const byHand = await tradeADay(orders);

    const placed = () =>
      clients.flatMap((client) =>
        client.orders
          .filter((order) => !byHand.has(order))
          .map((order): Placed => [client, order, order.contract.symbol]),
      );
    const figures = () => ({
      orders: ledgerOf(placed()),
      positions: clients.map((_, place) => page.holdings(place + 1)),
    });
    const truth = () => {
      const [owed, found] = [ledgerOf(owedOrders()), ledgerOf(placed())];
      for (const line of linesCutShort()) {
        const units = Math.min(owed[line] ?? 0, found[line] ?? 0);
        if (units > 0) owed[line] = units;
        else delete owed[line];
      }
      return { orders: owed, positions: clients.map((client) => client.holdings()) };
    };
    const isTrue = async () => {
      // Compared with `expect` only in the end: describing a difference of thousands of lines takes it seconds.
      const isSame = () => isDeepStrictEqual(figures(), truth());
      await vi.waitUntil(isSame, { timeout: 200_000, interval: 200 }).catch(() => {});
      expect(figures(), `SEED=${seed}`).toEqual(truth());
      expect(wronglyNamed, `SEED=${seed}`).toEqual([]);
    };
    await allAreLive(sandbox, clients, page);
    await isTrue();

    for (const client of clients) sandbox.orderStreams.replay(client);
    await pause(1500);
    await isTrue();
  },
  600_000,
);

test('outside orders that open and close by turns reach the others in full, though fills are told of late', async () => {
  clients = (['Zerodha', 'xts', 'xts'] as const).map((kind) => sandbox.exchange.open(kind));
  page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, clients) });
  await allAreLive(sandbox, clients, page);
  sandbox.faults.set('xtsorders', { kind: 'late', delay: 300 });
  const [contract] = sandbox.market.contracts;
  const atMarket = { contract: contract!, limitPrice: 0, triggerPrice: 0, tag: '' };
  for (const units of [130, -65, 195, -130]) {
    clients[0]!.place({ ...atMarket, side: units > 0 ? 'BUY' : 'SELL', quantity: Math.abs(units) });
    await pause(50);
  }
  const held = { [contract!.symbol]: 130 };
  await vi.waitFor(() => expect(clients.map((client) => client.holdings())).toEqual([held, held, held]));
});

test('an outside order that turns the primary round turns the others round too, though it comes at once', async () => {
  clients = (['xts', 'xts', 'Zerodha'] as const).map((kind) => sandbox.exchange.open(kind));
  const accounts = accountsOf(sandbox, clients);
  page = openStreamPage(sandbox, { accounts });
  await allAreLive(sandbox, clients, page);
  const options = sandbox.market.contracts
    .filter(({ underlying }) => underlying.name === 'NIFTY')
    .slice(0, 5);
  const atMarket = { limitPrice: 0, triggerPrice: 0, tag: '' };
  for (const client of clients) client.funds = Number.POSITIVE_INFINITY;
  for (const contract of options) {
    clients[0]!.place({ contract, side: 'SELL', quantity: 65, ...atMarket });
    clients[0]!.place({ contract, side: 'BUY', quantity: 130, ...atMarket });
  }
  const bought = Object.fromEntries(options.map(({ symbol }) => [symbol, 65]));
  await vi.waitFor(() =>
    expect(clients.map((client) => client.holdings())).toEqual([bought, bought, bought]),
  );
});
