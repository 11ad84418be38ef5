// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, type MockInstance, vi } from 'vitest';
import { type FaultKind, type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { seededRandom } from '../../../sandbox/random';
import { accountSlTargetKey, failedBrokersKey, mtmKey, reconcileIsResetKey } from '../../execution';
import { isStopped } from '../../execution/page';
import { allSidesOf } from '../../execution/placement/underway/accountOrders';
import { hasOrderedSince } from '../../execution/underway';
import type { OrderRequest } from '../../gateway';
import { type BrokerAccount, pause, type UserSettings } from '../../model';
import { LIVE_KINDS, openPlainDesktop } from '../../orderupdates/testing/liveAccounts';
import { ipcBridge } from '../../shell/bridge/page';
import { checkAccountLimits } from '../engines/accountLimits';
import { runMtmMultiplierRules } from '../engines/mtmMultiplierRunner';
import type { MtmMultiplierRule } from '../records';
import {
  LOT,
  notices,
  openFamilyPage,
  option,
  shortenWaits,
  signInFamily,
  trade,
} from '../testing/familyPage';
import { legFor } from './corrections';
import { accountById } from './family';
import { addMtmMultiplierRule } from './mtmMultiplierRules';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));

/** SEED=… brings other holdings and other mishaps. */
const seed = Number(process.env.SEED) || 1;
const random = seededRandom(seed);
const upTo = (most: number) => Math.floor(random() * (most + 1));

const SERVICES = ['xts', 'multitrade', 'upstox', 'kotak', 'angelone', 'zerodha', 'greek', 'kambala'];
const MISHAPS: [FaultKind, chance: number][] = [
  ['refuse', 0.05],
  ['late', 0.1],
  ['dropRequest', 0.03],
  ['dropReply', 0.04],
  ['garbage', 0.03],
];

/** The primary is short of a call and long of a put. */
const PRIMARY_LOTS = { CE: -10, PE: 4 };
const STRIKES = { CE: 24_600, PE: 24_300 };
const TYPES = ['CE', 'PE'] as const;

interface Member {
  id: number;
  client: TradingAccount;
  multiplier: number;
  /** The option that the account holds for the primary's of that type and strike. */
  optionFor(type: 'CE' | 'PE', strike?: number): string;
}

const termsOf = (place: number) => ({
  multiplier: [1, 2, 0.5][place % 3]!,
  copy_to: place ? [0, 1, 0, -1][place % 4]! : 0,
  rate_limit: place % 2 ? 1 + (place % 3) : null,
});

let sandbox: Sandbox;
let primary: TradingAccount;
let family: Member[];
let page: Awaited<ReturnType<typeof openFamilyPage>>;
let closeDesktop: () => void;
let errors: MockInstance<typeof console.error>;

beforeEach(async () => {
  vi.clearAllMocks();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  errors = vi.spyOn(console, 'error').mockReturnValue();
  sandbox = await startSandbox({ seed });
  primary = sandbox.exchange.open('xts');
  for (const type of TYPES) trade(primary, option(type, STRIKES[type]), PRIMARY_LOTS[type]);
  family = LIVE_KINDS.map((kind, index) => {
    const { multiplier, copy_to } = termsOf(index + 1);
    const optionFor: Member['optionFor'] = (type, strike = STRIKES[type]) =>
      option(type, strike + copy_to * (type === 'CE' ? 50 : -50));
    return { id: index + 2, client: sandbox.exchange.open(kind), multiplier, optionFor };
  });
});
afterEach(async () => {
  page.close();
  closeDesktop();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const open = async (settings: UserSettings = {}) => {
  const user = await signInFamily(sandbox, [primary, ...family.map(({ client }) => client)], termsOf);
  closeDesktop = openPlainDesktop();
  page = await openFamilyPage(sandbox, user.accounts, { settings });
};

const beginFaults = () => {
  for (const service of SERVICES) {
    for (const [kind, chance] of MISHAPS) sandbox.faults.set(service, { kind, chance, delay: 80 });
  }
  for (const { client } of family) client.rejects = () => (random() < 0.15 ? 'Margin exceeds' : undefined);
};

/** Lets each account, with this chance, fill nothing, a part or all of what is open, and of what comes next. */
const moveMarket = (chance = 1) => {
  for (const { client } of family.filter(() => random() < chance)) {
    client.depth = [0, 0, LOT, Number.POSITIVE_INFINITY][upTo(3)]!;
    client.matchAll();
  }
};

const fillAll = (client: TradingAccount) => {
  client.depth = Number.POSITIVE_INFINITY;
  client.matchAll();
};

const endFaults = () => {
  sandbox.faults.clear();
  for (const { client } of family) {
    client.rejects = undefined;
    fillAll(client);
  }
};

/** Notes every fill that takes a holding out of the lots that are allowed for its option. */
const watchHoldings = (boundsOf: (member: Member, symbol: string) => number[]) => {
  const strays: { id: number; what: string }[] = [];
  for (const member of family) {
    member.client.on('trade', ({ order: { contract } }) => {
      const lots = (member.client.holdings()[contract.symbol] ?? 0) / LOT;
      const bounds = boundsOf(member, contract.symbol);
      if (lots >= Math.min(...bounds) && lots <= Math.max(...bounds)) return;
      strays.push({
        id: member.id,
        what: `${member.client.broker} holds ${lots} of ${contract.symbol}: ${bounds}`,
      });
    });
  }
  return strays;
};

const copyToAll = (symbol: string, lots: number) =>
  page.hands.placeLegs({ orders: [legFor(symbol, lots * LOT)] });

const pass = (isAutoReconcile: boolean) => {
  page.cache.setQueryData(reconcileIsResetKey, false);
  return page.hands.reconcile({ isAutoReconcile });
};

/** Waits until no order has been on its way, and none has arrived, for a moment. */
const allIsQuiet = () =>
  vi.waitUntil(async () => {
    const since = performance.now();
    await pause(300);
    return [1, ...family.map(({ id }) => id)].every((id) => !hasOrderedSince(page.cache, id, since));
  });

/** Whether, as far as the program knows, a broker may still have an exit that he has not answered. */
const isAnyUnclear = () =>
  family.some(({ id }) => allSidesOf(page.cache, id).some(({ restingIds }) => restingIds.includes('')));

it(`no correction passes its target, and one pass makes all exact (SEED=${seed})`, async () => {
  shortenWaits();
  const FURTHER = 24_900;
  const ways = new Map<string, number[]>();
  for (const { id, client, multiplier, optionFor } of family) {
    const targets = TYPES.map((type) => [optionFor(type), PRIMARY_LOTS[type] * multiplier] as const);
    for (const [symbol, target] of [...targets, [option('PE', 24_000), 0] as const]) {
      const lots = target + (1 + upTo(5)) * (random() < 0.5 ? 1 : -1);
      if (lots) trade(client, symbol, lots);
      ways.set(`${id} ${symbol}`, [lots, target]);
    }
  }
  await open({ autoReconcile: 1 });
  // What the primary sells while the passes run is copied and corrected side by side.
  let furtherLots = 0;
  const strays = watchHoldings(
    ({ id, multiplier }, symbol) => ways.get(`${id} ${symbol}`) ?? [0, furtherLots * multiplier],
  );

  beginFaults();
  moveMarket();
  const running: Promise<unknown>[] = [];
  const placedCount = () => notices().filter((text) => text.startsWith('Placed ')).length;
  for (let round = 0; round < 60 || placedCount() < 4; round++) {
    moveMarket(0.05);
    running.push(pass(true), ...(random() < 0.3 ? [pass(true)] : []));
    await pause(upTo(150));
    if (round >= 60 || round % 20 !== 13) continue;
    furtherLots -= 2;
    running.push(copyToAll(option('CE', FURTHER), -2));
  }
  await Promise.all(running);
  endFaults();
  await allIsQuiet();
  await expect.poll(isAnyUnclear).toBe(false);

  await pass(false);
  const further = primary.holdings()[option('CE', FURTHER)];
  for (const { client, multiplier, optionFor } of family) {
    expect(client.holdings(), client.broker).toEqual({
      [optionFor('CE')]: PRIMARY_LOTS.CE * LOT * multiplier,
      [optionFor('PE')]: PRIMARY_LOTS.PE * LOT * multiplier,
      ...(further && { [optionFor('CE', FURTHER)]: further * multiplier }),
    });
  }
  const orderCounts = () => family.map(({ client }) => client.orders.length);
  const before = orderCounts();
  await allIsQuiet();
  const toldBefore = notices().length;
  await pass(false);
  expect(orderCounts()).toEqual(before);
  // Notices may also name an exit of the time when the brokers were at fault.
  const inLine = family.map(({ client }) => `All positions are reconciled for ${client.clientCode}.`);
  expect(notices().slice(toldBefore)).toEqual(expect.arrayContaining(inLine));
  expect(strays).toEqual([]);
});

const holdCopies = () => {
  for (const { client, multiplier, optionFor } of family) {
    for (const type of TYPES) trade(client, optionFor(type), PRIMARY_LOTS[type] * multiplier);
  }
};

const watchSigns = () => watchHoldings((_, symbol) => [0, symbol.includes(' CE ') ? -1000 : 1000]);

const accountOf = (id: number): BrokerAccount => accountById(page.cache, id)!;
const isInDialog = (id: number) =>
  page.cache.getQueryData(failedBrokersKey)!.some(({ broker }) => broker.id === id);
const allHaveEnded = () => family.every(({ id }) => !isStopped(page.cache, id) || isInDialog(id));

const starts = {
  hand: (id: number) => page.hands.exitUnlessStopped(accountOf(id)),
  limit: (id: number) => {
    page.cache.setQueryData(mtmKey(id), { data: -5001 });
    page.cache.setQueryData(accountSlTargetKey(id), { sl: -5000 });
    checkAccountLimits(page.cache, page.hands.executeSafeExit);
  },
  rule: (id: number) => {
    const rule = { secondaryBrokerId: id, actionType: 'EXIT_ALL', reachType: 'MTM', targetMtm: 10 };
    page.cache.setQueryData(mtmKey(1), { data: 10 });
    addMtmMultiplierRule(page.cache, rule as MtmMultiplierRule);
    void runMtmMultiplierRules({ cache: page.cache, ...page.hands });
  },
};

it(`a safe exit opens nothing, turns nothing round, and ends flat or in the dialog (SEED=${seed})`, async () => {
  shortenWaits();
  holdCopies();
  await open();
  const strays = watchSigns();
  const started = new Set<number>();
  const opening: { id: number; order: OrderRequest }[] = [];
  const bridge = ipcBridge()!;
  const invoke = bridge.invoke.bind(bridge) as (...call: unknown[]) => Promise<never>;
  bridge.invoke = (channel, ...values) => {
    if (channel === 'fetchXtsOrder') {
      const { broker, reqPayload: order } = values[0] as { broker: BrokerAccount; reqPayload: OrderRequest };
      const isCall = /CE|C\d+$/.test(order.tradingSymbol ?? '');
      if (started.has(broker.id) && isCall === (order.orderSide === 'SELL'))
        opening.push({ id: broker.id, order });
    }
    return invoke(channel, ...values);
  };

  beginFaults();
  moveMarket();
  const market = setInterval(() => moveMarket(), 130);
  const copies = [-2, 2, -2, -2, 2, -2, -2, -2, -2, -2].map((lots) =>
    copyToAll(option('CE', STRIKES.CE), lots),
  );
  const ways = Object.values(starts);
  await Promise.all(
    family.map(async ({ id }, place) => {
      await pause(upTo(120));
      for (const start of place % 4 === 3 ? ways : [ways[place % 4]!]) start(id);
      started.add(id);
    }),
  );
  await Promise.all(copies);
  await vi.waitUntil(allHaveEnded);
  clearInterval(market);
  endFaults();

  for (const { id, client } of family.filter(({ id }) => !isInDialog(id))) {
    expect([client.holdings(), accountOf(id).copyTradeStatus], client.broker).toEqual([{}, 0]);
  }
  for (const { id } of family.filter(({ id }) => isInDialog(id))) page.hands.handleManualRetry(accountOf(id));
  await vi.waitUntil(allHaveEnded);

  // The first exit does not wait for an order book that cannot be read.
  const wasBlind = (id: number) =>
    errors.mock.calls.some(([text]) => String(text).includes(`orders of broker ${id} before`));
  expect(strays.filter(({ id }) => !wasBlind(id))).toEqual([]);
  expect(opening.filter(({ id }) => !strays.some((stray) => stray.id === id))).toEqual([]);
  expect(family.map(({ client }) => client.holdings())).toEqual(family.map(() => ({})));
});

it('Exit All after a reload in the middle doubles nothing', async () => {
  holdCopies();
  await open();
  const strays = watchSigns();
  const accounts = [1, ...family.map(({ id }) => id)].map(accountOf);
  for (const { id, client } of family) {
    client.depth = LOT;
    starts.hand(id);
  }
  await vi.waitUntil(() => family.every(({ client }) => client.orders.length >= 4));
  page.close();

  page = await openFamilyPage(sandbox, accounts);
  shortenWaits();
  for (const { id } of family) page.hands.handleManualRetry(accountOf(id));
  // Each account fills by itself: one that had to wait for the slowest would give up meanwhile.
  await Promise.all(
    family.map(async ({ client }) => {
      const { length } = client.orders;
      await vi.waitUntil(() => client.orders.length > length);
      fillAll(client);
    }),
  );
  await vi.waitUntil(allHaveEnded);
  // On a busy machine an account may have given up before its orders could fill.
  for (const { id } of family.filter(({ id }) => isInDialog(id))) page.hands.handleManualRetry(accountOf(id));
  await vi.waitUntil(allHaveEnded);
  expect(family.map(({ client }) => client.holdings())).toEqual(family.map(() => ({})));
  expect(strays).toEqual([]);
});
