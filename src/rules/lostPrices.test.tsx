// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Contract, type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { Refusal } from '../../sandbox/refusal';
import { atmValuesKey, quoteKey } from '../marketdata';
import { xtsMarketLoginKey } from '../marketdata/keys';
import { onRenewal } from '../marketdata/page';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  clockText,
  navInsDataKey,
  now,
  positionsStoryKey,
  timeToday,
  userSettingsKey,
} from '../model';
import { clearAllLocalStorageData, createQueryCache, getInstrumentData } from '../model/page';
import { writeSlTarget } from '../orderupdates/page';
import { accountsOf, LIVE_KINDS, openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { initialAutoDeltaRule } from '../rulescreens/autoDelta/deltaForm';
import { connectPageGateway } from '../shell/gateway/page';
import { TimeBasedExitAll } from '../trading/timedExit/TimeBasedExitAll';
import { changeAtmLevel } from './engines/atmLimits/atmLevels';
import { changeMtmRecord } from './mtm/mtmRecords';
import { saveAutoDeltaRule } from './page';
import { pairRules, timeBasedEntryRules } from './ruleLists';
import { AnyWorker, type DayPage, openPage } from './testing/common/page';
import { guardStorage, guardSurroundings, pass, stopClock } from './testing/common/pageLife';
import { LOT, trade } from './testing/familyPage';
import { entries } from './testing/scenes/armRules';
import { scheduleExit } from './testing/scheduleExit';
import { pairRuleOf } from './testing/steppingRules';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));

let sandbox: Sandbox;
let client: TradingAccount;
/** The accounts that copy the client's. */
let family: TradingAccount[];
let page: DayPage;
let leaveDesktop: () => void;
let beat: ReturnType<typeof setInterval>;
/** Where the index stands still, except for a tremor. */
let spot: number;
/** The notices that stay until they are taken down. */
let standing: Map<unknown, string>;

const load = (children?: ReactNode, terms: Partial<BrokerAccount> = {}) => {
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, { isNetWise: 1 });
  const accounts = accountsOf(sandbox, [client, ...family]);
  cache.setQueryData(brokerAccountsKey, { data: accounts.map((account) => ({ ...account, ...terms })) });
  page = openPage(cache, children);
};
const isLive = ({ ids }: Contract) =>
  Boolean(
    page.cache.getQueryData(positionsStoryKey(1)) && page.cache.getQueryData(quoteKey(ids[client.broker])),
  );

/** Each trouble leaves the page without prices for at least 20 seconds of the market. */
const troubles: Record<string, () => void> = {
  'the line drops': () => void sandbox.server.restart(20_000),
  'the line falls silent': () => sandbox.server.silence(),
  'the line cannot be opened': () => {
    page.end();
    void sandbox.server.restart(80_000);
    load();
  },
};

beforeEach(async () => {
  stopClock();
  guardStorage();
  vi.stubGlobal('Worker', AnyWorker);
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  family = [];
  standing = new Map();
  vi.mocked(enqueueSnackbar).mockImplementation((text: unknown, { persist }: { persist?: boolean } = {}) => {
    const key = standing.size + Math.random();
    if (persist) standing.set(key, String(text));
    return key;
  });
  vi.mocked(closeSnackbar).mockImplementation((key) => void standing.delete(key));
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  await getInstrumentData();
  leaveDesktop = openPlainDesktop();
  guardSurroundings();
  spot = 24_500;
  let tremor = 0.05;
  beat = setInterval(() => {
    tremor = -tremor;
    sandbox.market.step({ NIFTY: spot + tremor });
  }, 1000);
});
afterEach(async () => {
  clearInterval(beat);
  page.end();
  await pass(5000);
  leaveDesktop();
  await Promise.all([sandbox.stop(), pass(1000)]);
  clearAllLocalStorageData();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test.each(LIVE_KINDS)('%s: a stop passed without prices closes what is still held, once', async (kind) => {
  client = sandbox.exchange.open(kind);
  const shorts = Object.entries(troubles).map(([trouble, begin], place) => {
    const contract = sandbox.market.contract(`NIFTY 11AUG2026 CE ${24_400 + 100 * place}`)!;
    client.carry(contract, -2 * LOT, 100);
    return { trouble, begin, contract };
  });
  // A new line has its prices long before the books are there.
  const service = kind === 'AngleOne' ? 'angelone' : kind.toLowerCase();
  sandbox.faults.set(service, { kind: 'late', delay: 700, on: /^(?!.*socket)/ });
  load();
  await pass(30_000, () => shorts.every(({ contract }) => isLive(contract)));

  for (const { trouble, begin, contract } of shorts) {
    const value = sandbox.market.price(contract) + 10;
    writeSlTarget(page.cache, 'sl', contract.ids[kind], { value, qty: '1 E', isManual: true });
    await pass(1000);
    expect([...standing.values()], trouble).toEqual([]);
    begin();
    // The trader closes a half at his broker, and the market passes the stop.
    trade(client, contract.symbol, 1);
    spot += 60;
    const isTold = () => /no prices|Reconnecting market data/.test([...standing.values()].join());
    await pass(25_000, isTold);
    expect(isTold(), trouble).toBe(true);
    await pass(150_000, () => !client.holdings()[contract.symbol]);
    await pass(5000);
    const orders = client.orders.filter((order) => order.contract === contract);
    expect(
      orders.map(({ side, quantity }) => `${side} ${quantity}`),
      trouble,
    ).toEqual(['BUY 65', 'BUY 65']);
    // The line of the orders may come back later than that of the prices.
    await pass(30_000, () => standing.size === 0);
    expect([...standing.values()], trouble).toEqual([]);
  }
});

const comeBack = () => void dispatchEvent(new Event('visibilitychange'));
/** What makes the page ask an XTS server for prices after the machine has slept, and the line has fallen silent. */
const wakings: Record<string, () => void> = {
  'the trader comes back to the window': comeBack,
  'the network comes back': () => void dispatchEvent(new Event('online')),
  'an old session is renewed': () => {
    page.cache.setQueryData(xtsMarketLoginKey, (login) => login, { updatedAt: 1 });
    comeBack();
  },
};

test.each(Object.entries(wakings))('xts: no stop acts by prices of two moments when %s', async (_, wake) => {
  client = sandbox.exchange.open('xts');
  const [near, far] = ['11AUG', '18AUG'].map((day) => sandbox.market.contract(`NIFTY ${day}2026 CE 24500`)!);
  client.carry(near!, -10 * LOT, sandbox.market.price(near!));
  client.carry(far!, 10 * LOT, sandbox.market.price(far!));
  load();
  await pass(30_000, () => isLive(near!) && isLive(far!));
  await pass(5000);
  changeMtmRecord(page.cache, 'SL', { value: '-5000.00', qty: '1', isManual: true });
  sandbox.server.silence();
  // With the new price of one leg alone the MTM would be -23,000; it is -700.
  spot += 60;
  await pass(2000);
  vi.setSystemTime(Date.now() + 600_000);
  wake();
  await pass(20_000);
  expect(client.orders).toEqual([]);
  spot += 190;
  await pass(30_000, () => client.orders.length > 1);
  expect(client.orders).toHaveLength(2);
});

test('a stop buys nothing back that the trader has closed elsewhere while another page was shown', async () => {
  client = sandbox.exchange.open('Zerodha');
  const contract = sandbox.market.contract('NIFTY 11AUG2026 CE 24500')!;
  client.carry(contract, -LOT, 100);
  sandbox.faults.set('zerodha', { kind: 'late', delay: 700, on: /^(?!.*socket)/ });
  load();
  await pass(30_000, () => isLive(contract));
  const value = sandbox.market.price(contract) + 10;
  writeSlTarget(page.cache, 'sl', contract.ids.Zerodha, { value, qty: '1 E', isManual: true });
  page.end();
  trade(client, contract.symbol, 1);
  spot += 60;
  await pass(60_000);
  page = openPage(page.cache);
  await pass(30_000);
  expect(client.holdings()).toEqual({});
});

test.each(['Greek', 'Kotak'] as const)(
  'a stop buys nothing back that was closed at %s while the machine slept',
  async (kind) => {
    client = sandbox.exchange.open('Greek');
    family = [sandbox.exchange.open('Kotak')];
    const accounts = [client, ...family];
    const contract = sandbox.market.contract('NIFTY 11AUG2026 CE 24500')!;
    for (const account of accounts) account.carry(contract, -LOT, 100);
    load();
    await pass(30_000, () => isLive(contract));
    await pass(5000);
    const value = sandbox.market.price(contract) + 10;
    writeSlTarget(page.cache, 'sl', contract.ids.Greek, { value, qty: '1 E', isManual: true });
    // The line of the orders comes back after that of the prices.
    sandbox.faults.set(`${kind.toLowerCase()}orders`, { kind: 'late', delay: 4000 });
    vi.setSystemTime(Date.now() + 600_000);
    trade(accounts.find(({ broker }) => broker === kind)!, contract.symbol, 1);
    spot += 60;
    await pass(20_000);
    expect(accounts.map((account) => account.holdings())).toEqual([{}, {}]);
  },
);

test.each([1, 0])(
  'prices are new seconds after a sleep that the line has not outlived, with %i lots held',
  async (lots) => {
    client = sandbox.exchange.open('Zerodha');
    const contract = sandbox.market.contract('NIFTY 11AUG2026 CE 24500')!;
    if (lots > 0) client.carry(contract, -lots * LOT, 100);
    load();
    await pass(30_000, () => isLive(contract));
    await pass(5000);
    sandbox.server.silence();
    vi.setSystemTime(Date.now() + 600_000);
    spot += 60;
    await pass(6000);
    const price = page.cache.getQueryData(quoteKey(contract.ids.Zerodha));
    expect(price).toBe(sandbox.market.price(contract));
  },
);

/** Opens the page of a trader who has sold a call at all of these brokers. The others copy the first. */
const sellCall = async (...kinds: typeof LIVE_KINDS) => {
  const accounts = kinds.map((kind, place) => sandbox.exchange.open(kind, { clientCode: `CLIENT${place}` }));
  [client, ...family] = accounts as [TradingAccount, ...TradingAccount[]];
  const contract = sandbox.market.contract('NIFTY 11AUG2026 CE 24500')!;
  for (const account of accounts) account.carry(contract, -LOT, 100);
  load();
  await pass(30_000, () => isLive(contract));
  await pass(5000);
  return { accounts, symbol: contract.symbol };
};

test.each(['xts', 'Zerodha', 'multitrade', 'Kotak', 'Greek', 'Kambala'] as const)(
  'what he has closed at %s and at the family while the machine slept, no copy closes once more',
  async (kind) => {
    const { accounts, symbol } = await sellCall(kind, 'Upstox', 'Upstox');
    const leftOpen = accounts.pop()!;
    // The family's events come later than the primary's.
    sandbox.faults.set('upstoxorders', { kind: 'late', delay: 30_000 });
    vi.setSystemTime(Date.now() + 600_000);
    for (const account of accounts) trade(account, symbol, 1);
    await pass(2000);
    expect(leftOpen.holdings()).toEqual({});
    await pass(10_000);
    expect(accounts.map((account) => account.holdings())).toEqual([{}, {}]);
  },
);

test('an order that has turned the primary round while the machine slept turns the family round, too', async () => {
  const { accounts, symbol } = await sellCall('Kotak', 'Zerodha');
  vi.setSystemTime(Date.now() + 600_000);
  trade(client, symbol, 2);
  await pass(5000);
  expect(accounts.map((account) => account.holdings())).toEqual([{ [symbol]: LOT }, { [symbol]: LOT }]);
});

/** The feed is out, but neither the computer nor the brokers sleep. */
const losePrices = async () => {
  vi.spyOn(sandbox.market, 'emit').mockReturnValue(true);
  await pass(80_000);
};

test('while no prices come, the family follows each of his trades at once', async () => {
  const { accounts, symbol } = await sellCall('Kotak', 'Zerodha');
  await losePrices();
  sandbox.faults.set('kotak', { kind: 'late', delay: 700, on: /^GET(?!.*socket)/ });
  for (const lots of [2, -2]) {
    trade(client, symbol, lots);
    await pass(400);
    expect(accounts[1]!.holdings()).toEqual(client.holdings());
  }
});

/** Opens the page of a trader at Kotak who has sold a straddle. */
const sellStraddle = async (children?: ReactNode, terms?: Partial<BrokerAccount>) => {
  client = sandbox.exchange.open('Kotak');
  const legs = ['CE', 'PE'].map((type) => sandbox.market.contract(`NIFTY 11AUG2026 ${type} 24500`)!);
  for (const leg of legs) client.carry(leg, -LOT, sandbox.market.price(leg));
  load(children, terms);
  await pass(30_000, () => legs.every(isLive));
  await pass(5000);
  return legs;
};

test.each(['no price', 'a price'])(
  'no MTM stop acts by new positions and old prices when the machine fell asleep with %s on its way',
  async (what) => {
    await sellStraddle();
    changeMtmRecord(page.cache, 'SL', { value: '-10000.00', qty: '1', isManual: true });
    sandbox.faults.set('kotak', { kind: 'late', delay: 1500, on: /^(?!.*socket)/ });
    if (what === 'a price') sandbox.market.step({ NIFTY: spot + 1 });
    vi.setSystemTime(Date.now() + 600_000);
    // The line of the prices comes back after that of the orders.
    const silence = vi.spyOn(sandbox.market, 'emit').mockReturnValue(true);
    spot += 250;
    sandbox.market.step({ NIFTY: spot });
    trade(client, 'NIFTY 11AUG2026 CE 24500', 1);
    await pass(3000);
    silence.mockRestore();
    await pass(5000);
    // With the old price of the put the MTM would be -12,300. It is -8,300.
    expect(client.orders).toHaveLength(1);
    spot -= 250;
    await pass(3000);
    expect(client.holdings()).toEqual({});
  },
);

test('no MTM stop acts by the MTM of the day before when the machine has slept since', async () => {
  await sellStraddle();
  vi.setSystemTime(Date.now() + 6 * 3_600_000);
  spot += 250;
  await pass(5000);
  changeMtmRecord(page.cache, 'SL', { value: '-3000.00', qty: '1', isManual: true });
  const silence = vi.spyOn(sandbox.market, 'emit').mockReturnValue(true);
  spot -= 250;
  await pass(1000);
  vi.setSystemTime(Date.now() + 18 * 3_600_000);
  await pass(3000);
  silence.mockRestore();
  await pass(5000);
  expect(client.orders).toEqual([]);
});

test('an exit that has fallen due in a sleep closes what is still held, even if no prices come', async () => {
  await sellStraddle(<TimeBasedExitAll />);
  fireEvent.click(screen.getByLabelText('Schedule Exit 100%'));
  fireEvent.change(screen.getByLabelText('Exit 100% Time'), { target: { value: clockText(now() + 60_000) } });
  fireEvent.click(screen.getByText('Set Time'));
  sandbox.faults.set('apifeed', { kind: 'dropRequest' });
  sandbox.server.silence();
  vi.setSystemTime(Date.now() + 600_000);
  trade(client, 'NIFTY 11AUG2026 CE 24500', 1);
  await pass(12_000);
  expect(client.holdings()).toEqual({});
});

interface Hindrance {
  terms?: Partial<BrokerAccount>;
  refusal?: Refusal;
  rejection?: string;
  /** The exit is that of a stop loss. */
  isLevel?: boolean;
  /** An entry has left just before, whose fill is not known yet. */
  isAfterEntry?: boolean;
  /** The milliseconds after which the exit is next due. */
  dueAfter: number;
}

/** What keeps an exit from leaving. */
const hindrances: Record<string, Hindrance> = {
  'that waits for its turn': { dueAfter: 1000, terms: { rate_limit: 1 } },
  'that has come too soon': { dueAfter: 1000, refusal: new Refusal('Too many requests', 429) },
  'that is refused': { dueAfter: 2500, refusal: new Refusal('Order refused'), isLevel: true },
  'that is rejected': { dueAfter: 1000, rejection: 'RMS: margin exceeds' },
  'that waits for an entry': { dueAfter: 600, isAfterEntry: true },
};

test.each(Object.entries(hindrances))(
  'an exit %s buys nothing back that was closed while the machine slept',
  async (_, { dueAfter, terms, refusal, rejection, isLevel, isAfterEntry }) => {
    const legs = await sellStraddle(<TimeBasedExitAll />, terms);
    sandbox.faults.set('kotak', { kind: 'late', delay: 700, on: /^GET(?!.*socket)/ });
    client.rejects = () => rejection;
    if (isAfterEntry) {
      sandbox.faults.set('kotakorders', { kind: 'late', delay: dueAfter });
      armEntry();
      await pass(16_000, () => client.orders.length > 0);
    }
    const place = vi.spyOn(client, 'place');
    if (refusal) place.mockThrow(refusal);
    if (isLevel) {
      for (const { ids } of legs) {
        const value = Number(page.cache.getQueryData(quoteKey(ids.Kotak))) - 10;
        writeSlTarget(page.cache, 'sl', ids.Kotak, { value, qty: '1 E', isManual: true });
      }
    } else fireEvent.click(screen.getByText('Exit 100%'));
    await pass(5000, () => place.mock.calls.length > 0);
    await pass(dueAfter - 50);
    place.mockRestore();
    client.rejects = () => undefined;
    sandbox.faults.set('kotakorders', { kind: 'late', delay: 4000 }, { isFirst: true });
    vi.setSystemTime(Date.now() + 600_000);
    trade(client, Object.keys(client.holdings()).at(-1)!, 1);
    await pass(10_000);
    expect(client.holdings()).toEqual({});
  },
);

test('while no prices come, an exit that has come too soon is sent again as ever', async () => {
  await sellStraddle(<TimeBasedExitAll />);
  await losePrices();
  const place = vi.spyOn(client, 'place').mockThrow(new Refusal('Too many requests', 429));
  fireEvent.click(screen.getByText('Exit 100%'));
  await pass(12_000);
  place.mockRestore();
  await pass(2000);
  expect(client.holdings()).toEqual({});
});

test('an exit in the last seconds before the close waits for no prices', async () => {
  await sellStraddle(<TimeBasedExitAll />);
  vi.setSystemTime(Date.now() + timeToday('03:29:00 PM') - now());
  await pass(5000);
  scheduleExit(100, 50);
  sandbox.faults.set('apifeed', { kind: 'dropRequest' });
  sandbox.server.silence();
  await pass(52_000);
  expect(client.holdings()).toEqual({});
});

test.each([
  { pause: 13, renewals: 0 },
  { pause: 27, renewals: 1 },
])(
  'after a pause of $pause seconds the lines stay, though the prices wait for a slow broker',
  async ({ pause, renewals }) => {
    await sellStraddle();
    sandbox.faults.set('kotak', { kind: 'late', delay: 4000, on: /^GET(?!.*socket)/ });
    const renew = vi.fn();
    onTestFinished(onRenewal(renew));
    const silence = vi.spyOn(sandbox.market, 'emit').mockReturnValue(true);
    await pass(1000 * pause);
    silence.mockRestore();
    await pass(8000);
    expect(renew).toHaveBeenCalledTimes(renewals);
  },
);

/** Loads the page, and waits until it knows the ATM strike and prices flow. */
const loadWithPrices = async () => {
  load();
  await pass(30_000, () => Boolean(page.cache.getQueryData(navInsDataKey)?.atmPrice));
  await pass(5000);
};

test('the notice of missing prices stays when a new line sends the last ones again', async () => {
  await sellStraddle();
  clearInterval(beat);
  await pass(25_000);
  expect([...standing.values()].join()).toContain('no prices');
});

/** Has a call at the ATM strike sold in twelve seconds. */
const armEntry = () => {
  const strikes = { strikeType: '1', ceStrike: 'ATM', peStrike: 'None' } as const;
  const time = clockText(now() + 12_000);
  timeBasedEntryRules.add(page.cache, { id: '1', ...strikes, orderSide: 'SELL', qty: '65', time });
};

test.each(LIVE_KINDS)('%s: a timed entry waits for prices, and sells at their ATM strike', async (kind) => {
  client = sandbox.exchange.open(kind);
  await loadWithPrices();
  armEntry();
  sandbox.server.silence();
  spot += 250;
  await pass(16_000);
  expect([...standing.values()].join()).toContain('no prices, timed entries cannot act');
  await pass(30_000);
  expect(client.orders.map(({ contract }) => contract.symbol)).toEqual(['NIFTY 11AUG2026 CE 24750']);
});

/** Opens the page of a trader who has sold a straddle, shortly before the index moves far. */
const loadBeforeGap = async (time: string, kind: (typeof LIVE_KINDS)[number] = 'xts') => {
  client = sandbox.exchange.open(kind);
  const legs = ['CE', 'PE'].map((type) => `NIFTY 11AUG2026 ${type} 24500`);
  for (const leg of legs) client.carry(sandbox.market.contract(leg)!, -LOT, 30);
  sandbox.clock.jump(time);
  await loadWithPrices();
  return legs;
};
/** The straddle of the old strike costs 700 then, and XTS is slow to send prices of the new one. */
const moveFar = async (wait: () => unknown) => {
  sandbox.faults.set('xtsmarket', { kind: 'slow', delay: 6000, on: '/instruments' });
  await wait();
  spot += 700;
  await pass(25_000);
};
const gaps: [string, string, () => unknown][] = [
  ['at the opening', '09:14:30', () => pass(30_000, () => timeToday('09:15:00 AM') <= now())],
  ['after a sleep', '10:00', () => vi.setSystemTime(Date.now() + 60_000)],
];

test.each(gaps)('xts: after a wide gap %s rules wait for the new ATM strike', async (_, time, wait) => {
  await loadBeforeGap(`2026-08-11T${time}`);
  armEntry();
  // The straddle of the new strike costs 64.
  for (const kind of ['ATM entry', 'multi-leg entry'] as const)
    entries[kind]({ cache: page.cache, units: 2 * LOT, premium: 63, level: 200 });
  const deltas = { fromDelta: '20', fromDeltaPE: '-20', toDelta: '0', toDeltaPE: '0' };
  saveAutoDeltaRule(page.cache, { ...initialAutoDeltaRule, ...deltas, maxCount: '1' });
  await moveFar(wait);
  const sold = ['CE', 'PE'].map((type) => `NIFTY 11AUG2026 ${type} 25200`);
  expect(new Set(client.orders.map(({ contract }) => contract.symbol))).toEqual(new Set(sold));
});

test.each(gaps)('xts: after a wide gap %s stop losses wait for the new ATM strike', async (_, time, wait) => {
  const legs = await loadBeforeGap(`2026-08-10T${time}`);
  changeAtmLevel(page.cache, 'SL', { value: '200', qty: 'E 1' });
  const sold = legs.map((tradingSymbol) => ({ tradingSymbol, action: 'SELL' as const, netQuantity: LOT }));
  const predictedAtm = String(page.cache.getQueryData(atmValuesKey)!.SENSEX!.atmValue);
  const prediction = { predictedSymbol: 'SENSEX', predictedAtm } as const;
  const entered = { isEntryDone: true, activePositions: sold, averagePositions: sold };
  pairRules.add(page.cache, pairRuleOf({ ...prediction, ...entered, entryPrice: 100, sl: 200 }));
  await moveFar(wait);
  expect(client.orders).toEqual([]);
  sandbox.market.setVolatility({ NIFTY: 0.5 });
  await pass(5000);
  expect(client.holdings()).toEqual({});
});

test('xts: after a sleep no stop acts by a new call and an old put for which the session has no room', async () => {
  const { market, feeds } = sandbox;
  client = sandbox.exchange.open('xts');
  const legs = ['CE', 'PE'].map((type) => market.contract(`NIFTY 11AUG2026 ${type} 24500`)!);
  client.carry(legs[0]!, -LOT, 30);
  sandbox.clock.jump('2026-08-10T10:00');
  // There is room for the indices alone.
  feeds.xts.subscriptionLimit = 12;
  await loadWithPrices();
  const premium = legs.reduce((sum, leg) => sum + market.price(leg), 0);
  changeAtmLevel(page.cache, 'SL', { value: String(premium + 5), qty: 'E 1' });
  vi.setSystemTime(Date.now() + 60_000);
  spot += 20;
  market.step({ NIFTY: spot });
  await pass(5000);
  expect(client.orders).toEqual([]);
  market.setVolatility({ NIFTY: 0.5 });
  await pass(5000);
  expect(client.holdings()).toEqual({});
});

test.each([
  [500, 0],
  [4000, 0],
  [4000, 60],
])(
  'no stop acts by an old ATM strike though the new one trades %s ms late at the opening, its put last %s dearer',
  async (late, dearer) => {
    const { market } = sandbox;
    client = sandbox.exchange.open('Kotak');
    client.carry(market.contract('NIFTY 11AUG2026 CE 24500')!, -LOT, 30);
    sandbox.clock.jump('2026-08-10T09:14:30');
    await loadWithPrices();
    changeAtmLevel(page.cache, 'SL', { value: '200', qty: 'E 1' });
    const priceOf = market.price.bind(market);
    const closes = new Map(market.contracts.map((contract) => [contract, priceOf(contract)]));
    const put = market.contract('NIFTY 11AUG2026 PE 25200')!;
    closes.set(put, priceOf(put) + dearer);
    const hasTraded = ({ strike }: Contract) =>
      now() >= timeToday('09:15:00 AM') + (strike <= 24_500 ? 0 : late);
    vi.spyOn(market, 'price').mockImplementation((each) =>
      'value' in each || hasTraded(each) ? priceOf(each) : closes.get(each)!,
    );
    spot += 700;
    await pass(30_000, () => now() >= timeToday('09:15:00 AM') + late);
    market.step({ NIFTY: spot });
    await pass(3000);
    expect(client.orders).toEqual([]);
    market.setVolatility({ NIFTY: 0.5 });
    await pass(5000);
    expect(client.holdings()).toEqual({});
  },
);

test.each(['xts', 'Zerodha'] as const)(
  '%s: after a gap a stop loss of the ATM straddle waits for the last option at the new strike',
  async (kind) => {
    const legs = await loadBeforeGap('2026-08-11T09:14:30', kind);
    changeAtmLevel(page.cache, 'SL', { value: '200', qty: 'E 1' });
    const { market } = sandbox;
    const late = market.contract('NIFTY 11AUG2026 PE 24800')!;
    const [priceOf, old] = [market.price.bind(market), market.price(late)];
    const hasTraded = () => now() >= timeToday('09:15:05 AM');
    vi.spyOn(market, 'price').mockImplementation((each) =>
      each === late && !hasTraded() ? old : priceOf(each),
    );
    await pass(30_000, () => timeToday('09:15:00 AM') <= now());
    // By the old price of the put, 24550 is the ATM strike, and its straddle costs 260.
    spot += 310;
    await pass(12_000);
    expect(client.orders).toEqual([]);
    market.setVolatility({ NIFTY: 0.5 });
    await pass(5000);
    expect(legs.map((leg) => client.holdings()[leg])).toEqual([undefined, undefined]);
  },
);

test('xts: an entry after the opening does not wait for trades at the ATM strike', async () => {
  const { market } = sandbox;
  const priceOf = market.price.bind(market);
  vi.spyOn(market, 'price').mockImplementation((each) => ('value' in each ? priceOf(each) : 0));
  client = sandbox.exchange.open('xts');
  sandbox.clock.jump('2026-08-12T09:14:45');
  await loadWithPrices();
  armEntry();
  await pass(14_000);
  expect(client.orders).toHaveLength(1);
});

test('an entry that was rejected before a sleep is not placed again after it, and a notice says so', async () => {
  client = sandbox.exchange.open('Kotak');
  await loadWithPrices();
  client.rejects = () => 'RMS: margin exceeds';
  armEntry();
  await pass(16_000, () => client.orders.length > 0);
  await pass(900);
  client.rejects = undefined;
  vi.setSystemTime(Date.now() + 600_000);
  await pass(10_000);
  expect(client.orders).toHaveLength(1);
  expect([...standing.values()].join()).toContain('not sent: more than two minutes have passed');
});

test('a timed entry does not wait because the ATM strike has just moved', async () => {
  client = sandbox.exchange.open('Zerodha');
  await loadWithPrices();
  armEntry();
  const due = timeToday(clockText(now() + 12_000));
  await pass(12_000, () => now() >= due - 100);
  spot += 50;
  sandbox.market.step({ NIFTY: spot });
  await pass(900);
  expect(client.orders.map(({ contract }) => contract.symbol)).toEqual(['NIFTY 11AUG2026 CE 24550']);
});

test('a timed entry does not wait where prices come every eight seconds', async () => {
  client = sandbox.exchange.open('Zerodha');
  await loadWithPrices();
  clearInterval(beat);
  beat = setInterval(() => sandbox.market.step({ NIFTY: ++spot }), 8000);
  await pass(16_000);
  armEntry();
  await pass(14_000);
  expect(client.orders).toHaveLength(1);
});

test('no timed entry is made on a holiday, though each new line sends the last prices again', async () => {
  clearInterval(beat);
  client = sandbox.exchange.open('Kotak');
  await loadWithPrices();
  armEntry();
  await pass(60_000);
  expect(client.orders).toEqual([]);
});
