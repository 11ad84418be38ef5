// @vitest-environment jsdom
import { inspect } from 'node:util';
import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Contract, type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { tradeBookKey } from '../../execution';
import { feedIndexIds, quoteKey } from '../../marketdata';
import { renewLines } from '../../marketdata/page';
import { brokerAccountsKey, pause, positionsStoryKey, type UserSettings } from '../../model';
import { rowsOf } from '../orderRows/bookRows';
import {
  accountsOf,
  allAreLive,
  hurryReconnects,
  LIVE_KINDS,
  openPlainDesktop,
} from '../testing/liveAccounts';
import { openStreamPage } from '../testing/streamPage';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

const CALL = 'NIFTY 18AUG2026 CE 24500';
const PUT = 'NIFTY 18AUG2026 PE 24500';

let sandbox: Sandbox;
let page: ReturnType<typeof openStreamPage>;
let clients: TradingAccount[];
let closeDesktop: () => void;
let consoleLines: string[];

beforeEach(async () => {
  consoleLines = [];
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...values) => void consoleLines.push(inspect(values)));
  }
  hurryReconnects();
  sandbox = await startSandbox();
  closeDesktop = openPlainDesktop();
  clients = LIVE_KINDS.map((kind) => sandbox.exchange.open(kind));
});
afterEach(async () => {
  page.close();
  closeDesktop();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const open = async (settings: UserSettings = {}, accounts = accountsOf(sandbox, clients)) => {
  page = openStreamPage(sandbox, { accounts, settings });
  await allAreLive(sandbox, clients, page);
  return accounts;
};

const place = (client: TradingAccount, side: 'BUY' | 'SELL', lots: number, symbol = CALL, more = {}) => {
  const contract = sandbox.market.contract(symbol)!;
  const quantity = lots * contract.underlying.lotSize;
  return client.place({ contract, side, quantity, limitPrice: 0, triggerPrice: 0, tag: 'PV', ...more });
};

const byKind = <Value,>(pick: (client: TradingAccount, id: number) => Value) =>
  Object.fromEntries(clients.map((client, at) => [client.broker, pick(client, at + 1)]));

const storiesAreTrue = () =>
  vi.waitFor(() =>
    expect(byKind((_, id) => page.holdings(id))).toEqual(byKind((client) => client.holdings())),
  );

/** The name of a broker's service in the sandbox. */
const serviceOf = ({ broker }: TradingAccount) => broker.toLowerCase().replace('angle', 'angel');

test('each trade shows in the trade book', async () => {
  await open();
  const listed = () =>
    byKind(({ broker }, id) => rowsOf(page.cache.getQueryData(tradeBookKey(id))?.data, broker).length);
  for (const count of [1, 2]) {
    for (const client of clients) place(client, 'BUY', 1);
    await vi.waitFor(() => expect(listed()).toEqual(byKind(() => count)), 5000);
  }
});

test('a fill shows in the positions although they cannot be read again', async () => {
  for (const client of clients) client.carry(sandbox.market.contract(PUT)!, -65, 100);
  await open({ isNetWise: 1 });
  for (const client of clients) {
    const on = /position|trades|tradebook|Traded/i;
    sandbox.faults.set(serviceOf(client), { kind: 'late', on, delay: 600_000 });
    sandbox.faults.set(`${serviceOf(client)}orders`, { kind: 'repeatEvent', delay: 0 });
  }

  for (const client of clients) place(client, 'SELL', 1);
  await storiesAreTrue();
  for (const client of clients) place(client, 'BUY', 1, PUT);
  await storiesAreTrue();
  for (const client of clients) {
    client.depth = 65;
    place(client, 'SELL', 2);
  }
  await pause(50);
  sandbox.market.step();
  await storiesAreTrue();

  // What follows a replay on the same line shows that the replay has been worked off.
  for (const client of clients) {
    sandbox.orderStreams.replay(client);
    place(client, 'BUY', 1);
  }
  await storiesAreTrue();
  const rowsOf = (id: number) => page.cache.getQueryData(positionsStoryKey(id))?.data ?? [];
  const averages = byKind((_, id) =>
    rowsOf(id).map((row) => [row.avgBuyPrice, row.avgSellPrice].map(Math.round)),
  );
  expect(averages).toEqual(byKind(() => averages.xts));
});

test('a trade book that never comes holds back neither a line nor a position', async () => {
  const on = /trades|tradebook|Traded/i;
  for (const client of clients) sandbox.faults.set(serviceOf(client), { kind: 'late', on, delay: 600_000 });
  page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, clients) });
  await vi.waitUntil(() => clients.every(sandbox.orderStreams.isHeard));
  for (const client of clients) place(client, 'SELL', 1);
  await storiesAreTrue();
});

test('an open SENSEX order is chased on its own account and cancelled at the bound', async () => {
  const sensex = sandbox.market.contracts.find(({ underlying }) => underlying.name === 'SENSEX')!.symbol;
  await open({ open_order_type: 'Market Limit', market_limit_modify_count: 3 });
  const changes = byKind((): string[] => []);
  const whole = byKind((client) => {
    client.depth = 0;
    const order = place(client, 'BUY', 1, sensex, { limitPrice: 10 });
    client.on('order', ({ id }, change) => id === order.id && changes[client.broker]!.push(change));
    return order;
  });
  await vi.waitFor(() =>
    expect(changes).toEqual(byKind(() => ['modified', 'modified', 'modified', 'cancelled'])),
  );
  for (const order of Object.values(whole)) expect(order.limitPrice).toBeGreaterThan(13);
});

test('a partly filled order keeps its size: it is chased only where a change names the whole', async () => {
  const orders = byKind((client) => {
    client.depth = 65;
    const order = place(client, 'BUY', 4, CALL, { limitPrice: 1000 });
    client.depth = 0;
    return order;
  });
  await open({ open_order_type: 'Market Limit', market_limit_modify_count: 2 });
  const chased = ['Upstox', 'AngleOne', 'Kambala'];
  const expected = byKind(({ broker }) =>
    chased.includes(broker) ? '260 cancelled moved' : '260 open left',
  );
  const seen = () =>
    byKind(({ broker }) => {
      const { quantity, status, limitPrice } = orders[broker]!;
      return `${quantity} ${status} ${limitPrice > 1000 ? 'moved' : 'left'}`;
    });
  await vi.waitFor(() => expect(seen()).toEqual(expected));
  await pause(500);
  expect(seen()).toEqual(expected);
});

test.each(['Zerodha', 'multitrade', 'Kotak', 'Greek', 'Kambala'] as const)(
  'after a reload a replay places nothing, with a primary at %s',
  async (kind) => {
    clients = [sandbox.exchange.open(kind), sandbox.exchange.open('Upstox')];
    const [primary, family] = clients as [TradingAccount, TradingAccount];
    const settings = { retryOrder: 1 };
    const accounts = await open(settings);
    place(primary, 'BUY', 3, CALL, { tag: '' });
    place(primary, 'BUY', 1, PUT, { tag: 'PV PC 24400' });
    primary.rejects = ({ tag }) => (tag === 'PV' && primary.orders.length === 3 ? 'no margin' : undefined);
    place(primary, 'SELL', 1);
    const answers = ['multitrade', 'Greek'].includes(kind) ? ['PV', 'PV R1'] : ['PV R1'];
    await vi.waitFor(() => {
      expect(family.orders).toHaveLength(1);
      expect(
        primary.orders
          .slice(3)
          .map(({ tag }) => tag)
          .toSorted(),
      ).toEqual(answers);
    });
    const count = primary.orders.length;

    page.close();
    await vi.waitUntil(() => !sandbox.orderStreams.isHeard(primary));
    await open(settings, accounts);
    sandbox.orderStreams.replay(primary);
    place(primary, 'SELL', 1, CALL, { tag: '' });
    await vi.waitFor(() => expect(family.orders.at(-1)?.side).toBe('SELL'));
    await pause(1200);
    expect([family.orders.length, primary.orders.length]).toEqual([2, count + 1]);
  },
);

/** The order book of most brokers, and the trade book of those whose fills are copied. */
const DAY_BOOK = /orders(\?|$)|Status=Traded|TradeBook/;

test.each(['xts', 'Greek', 'Kambala'] as const)(
  'until the day’s books have been read, nothing is placed in answer to %s',
  async (kind) => {
    clients = [sandbox.exchange.open(kind), sandbox.exchange.open('Upstox')];
    const [primary, family] = clients as [TradingAccount, TradingAccount];
    const accounts = await open();
    place(primary, 'BUY', 3, CALL, { tag: '' });
    place(primary, 'BUY', 1, PUT, { tag: 'PV PC 24400' });
    const followUps = ['xts', 'multitrade', 'Greek'].includes(kind) ? 1 : 0;
    const count = () => [primary.orders.length, family.orders.length];
    await vi.waitFor(() => expect(count()).toEqual([2 + followUps, 1]));

    page.close();
    await vi.waitUntil(() => !sandbox.orderStreams.isHeard(primary));
    const answerAgain = sandbox.faults.set(serviceOf(primary), { kind: 'refuse', on: DAY_BOOK, status: 200 });
    await open({}, accounts);
    sandbox.orderStreams.replay(primary);
    place(primary, 'BUY', 2, CALL, { tag: '' });
    primary.rejects = () => 'no margin';
    place(primary, 'BUY', 1);
    primary.rejects = undefined;
    await vi.waitFor(() => expect(page.notices()).toContain(`BUY 130 ${CALL}: not copied to the family`));
    await pause(2500);
    expect(count()).toEqual([4 + followUps, 1]);

    answerAgain();
    // The stream asks every two seconds, others may ask beside it.
    await pause(3000);
    await allAreLive(sandbox, clients, page);
    place(primary, 'BUY', 1, CALL, { tag: '' });
    await vi.waitFor(() => expect(family.orders.at(-1)?.quantity).toBe(65));
    expect(count()).toEqual([5 + followUps, 2]);
  },
);

test.each(['xts', 'Greek', 'Kambala'] as const)(
  'what %s tells of the day before its books have come is no news',
  async (kind) => {
    clients = [sandbox.exchange.open(kind), sandbox.exchange.open('Upstox')];
    const [primary, family] = clients as [TradingAccount, TradingAccount];
    const accounts = await open();
    place(primary, 'BUY', 3, CALL, { tag: '' });
    await vi.waitFor(() => expect(family.orders).toHaveLength(1));

    page.close();
    await vi.waitUntil(() => !sandbox.orderStreams.isHeard(primary));
    sandbox.faults.set(serviceOf(primary), { kind: 'late', on: DAY_BOOK, delay: 500 });
    page = openStreamPage(sandbox, { accounts });
    await vi.waitUntil(() => sandbox.orderStreams.isHeard(primary));
    sandbox.orderStreams.replay(primary);
    await allAreLive(sandbox, clients, page);
    await pause(500);
    expect([page.notices(), family.orders.length]).toEqual(['', 1]);
  },
);

/** Waits until the standing notice has named every lost line, because some are back sooner than others. */
const allAreNamed = () => {
  const named = new Set<string>();
  return vi.waitFor(() => {
    for (const { clientCode } of clients) if (page.notices()?.includes(clientCode)) named.add(clientCode);
    expect(clients.filter(({ clientCode }) => !named.has(clientCode))).toEqual([]);
  });
};

test('a senseless frame costs that frame, a restart nothing, and an ended stream leaves no socket', async () => {
  const accounts = await open();
  for (const client of clients) {
    sandbox.faults.set(`${serviceOf(client)}orders`, { kind: 'garbage', times: 1 });
    place(client, 'SELL', 1);
  }
  await storiesAreTrue();
  expect(page.notices()).toBe('');

  const restarted = sandbox.server.restart(300);
  await vi.waitUntil(() => !clients.some(sandbox.orderStreams.isHeard));
  for (const client of clients) place(client, 'SELL', 1, PUT);
  await allAreNamed();
  await restarted;
  await storiesAreTrue();
  await allAreLive(sandbox, clients, page);

  page.close();
  await vi.waitUntil(() => !clients.some(sandbox.orderStreams.isHeard));
  await pause(500);
  expect(clients.filter(sandbox.orderStreams.isHeard)).toEqual([]);
  for (const { token } of accounts)
    expect(consoleLines.join()).not.toContain(token?.interactive_token?.slice(-20));
});

test('a line that stays down is told of once, however often the lines are opened anew', async () => {
  clients = LIVE_KINDS.filter((kind) => kind !== 'xts').map((kind) => sandbox.exchange.open(kind));
  await open();
  const restarted = sandbox.server.restart(4000);
  await vi.waitUntil(() => !clients.some(sandbox.orderStreams.isHeard));
  for (let renewal = 0; renewal < 3; renewal++) {
    await pause(400);
    act(renewLines);
  }
  // An earlier notice, which has named only the first account, may still be fading.
  await vi.waitFor(() => {
    for (const { broker, clientCode } of clients)
      expect(page.notices()?.split(clientCode), broker).toHaveLength(2);
  });
  await restarted;
  await allAreLive(sandbox, clients, page);
  await vi.waitFor(() => expect(page.notices()).not.toContain('no order updates'), 10_000);
});

test('a plain browser leaves the page for an AngelOne account', async () => {
  closeDesktop();
  page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, [sandbox.exchange.open('AngleOne')]) });
  await vi.waitFor(() => expect(page.path()).toBe('/not-allowed'));
});

test('a refused login at Kambala is told', async () => {
  const client = sandbox.exchange.open('Kambala');
  const accounts = accountsOf(sandbox, [client]);
  sandbox.exchange.login(client);
  page = openStreamPage(sandbox, { accounts });
  await vi.waitFor(() => expect(page.notices()).toMatch(/no prices and order updates.*refused/));
});

test('an account without a session says what it goes without', async () => {
  clients = (['Zerodha', 'Upstox', 'AngleOne'] as const).map((kind) => sandbox.exchange.open(kind));
  const accounts = accountsOf(sandbox, clients).map((account) => ({ ...account, token: undefined }));
  page = openStreamPage(sandbox, { accounts });
  const missing = ['prices and order updates', 'order updates', 'order updates'];
  await vi.waitFor(() => {
    for (const [at, { clientCode }] of clients.entries())
      expect(page.notices()).toMatch(
        RegExp(`${clientCode}[^:]*: no ${missing[at]}. The account is not logged`),
      );
  });
});

const priceOf = (id: number | string) => page.cache.getQueryData(quoteKey(id));

test.each([
  ['Zerodha', 'trading'],
  ['Zerodha', 'on paper'],
  ['Kambala', 'switched off'],
  ['Kambala', 'on paper'],
] as const)('a primary at %s that is %s has prices, also after a lost line', async (kind, way) => {
  const client = sandbox.exchange.open(kind);
  const [account] = accountsOf(sandbox, [client]);
  const accounts = [{ ...account!, copyTradeStatus: way === 'switched off' ? 0 : 1 }];
  page = openStreamPage(sandbox, { accounts, settings: { isPaperMode: way === 'on paper' ? 1 : 0 } });
  const [sensex, left] = sandbox.market.contracts.filter(({ underlying }) => underlying.name === 'SENSEX');
  const follow = (...contracts: Contract[]) =>
    act(() =>
      page
        .store()
        .setCustomStrikePriceMapper(new Map(contracts.map(({ symbol, ids }) => [symbol, ids[kind]]))),
    );
  follow(sensex!, left!);
  const pricesFollow = (SENSEX: number) => {
    sandbox.market.step({ SENSEX });
    const expected = [SENSEX, sandbox.market.price(sensex!)];
    return vi.waitFor(() =>
      expect([feedIndexIds(kind).SENSEX!, sensex!.ids[kind]].map(priceOf)).toEqual(expected),
    );
  };
  await pricesFollow(80_100.35);
  await vi.waitFor(() => expect(priceOf(left!.ids[kind])).toBeGreaterThan(0));
  follow(sensex!);

  await sandbox.server.restart(200);
  await vi.waitFor(() => expect(page.notices()).toContain('no prices'));
  await pricesFollow(80_200);
  // The new line no longer sends this option, and hours later its old price would pass for the present one.
  await vi.waitFor(() => expect(priceOf(left!.ids[kind])).toBeUndefined());
  await vi.waitFor(() => expect(page.notices()).not.toContain('no prices'));

  if (way !== 'trading') return;
  // A new login ends the session of the line.
  page.cache.setQueryData(brokerAccountsKey, { data: accountsOf(sandbox, [client]) });
  act(() => page.store().setIsMTMShow(!page.store().isMTMShow));
  await pricesFollow(80_300);
});

test('an account at Zerodha has prices only from the moment that it becomes the primary', async () => {
  clients = [sandbox.exchange.open('Kotak'), sandbox.exchange.open('Zerodha')];
  const [, zerodha] = await open();
  const nifty = feedIndexIds('Zerodha').NIFTY!;
  expect(priceOf(nifty)).toBeUndefined();
  act(() => page.store().setPrimaryBroker(zerodha!));
  await vi.waitFor(() => expect(priceOf(nifty)).toBe(sandbox.market.spots.get('NIFTY')?.value));
});
