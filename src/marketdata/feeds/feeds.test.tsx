// @vitest-environment jsdom
import { inspect } from 'node:util';
import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import {
  BrokersAlias,
  brokerAccountsKey,
  brokerInstrumentMappings,
  isBrokerEnableTriggredKey,
  type PositionsStoryRow,
  positionsStoryKey,
} from '../../model';
import { atmValuesKey, quoteKey, syntheticFuturesPriceKey } from '../keys';
import { openDesktop } from '../testing/desktop';
import { openFeedPage } from '../testing/feedPage';
import { TestWorker } from '../testing/workers';

await vi.hoisted(() => import('../testing/nodeSockets'));

let sandbox: Sandbox;
let page: ReturnType<typeof openFeedPage>;

const priceOf = (broker: BrokersAlias, symbol: string) => {
  const contract = sandbox.market.contract(symbol)!;
  return {
    shown: page.cache.getQueryData(quoteKey(contract.ids[broker])),
    real: sandbox.market.price(contract),
  };
};

beforeEach(async () => {
  vi.stubGlobal('Worker', TestWorker);
  sandbox = await startSandbox();
});
afterEach(async () => {
  page.close();
  vi.useRealTimers();
  await sandbox.stop();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const accountAt = (broker: BrokersAlias) =>
  broker === 'PaperTrade' ? undefined : sandbox.brokerAccount(sandbox.exchange.open(broker));

/** Opens the page and waits for the option chain. */
const openChain = async (broker: BrokersAlias, account = accountAt(broker)) => {
  page = openFeedPage(sandbox, account);
  await vi.waitFor(() => {
    expect(page.stores.instruments.atmPrice).toBeGreaterThan(0);
    expect(page.stores.instruments.strikePriceMapper.size).toBeGreaterThan(100);
  });
};

/** Moves NIFTY until its price has come all the way. */
const priceArrives = (broker: BrokersAlias, price: number) =>
  vi.waitFor(() => {
    sandbox.market.step({ NIFTY: price });
    expect(page.cache.getQueryData(quoteKey(brokerInstrumentMappings[broker].NIFTY!))).toBe(price);
  });

const faultNames = {
  multitrade: 'broadcast',
  Upstox: 'upstoxfeed',
  Kotak: 'kotakfeed',
  AngleOne: 'angelonefeed',
  Greek: 'greekfeed',
};
/** The kinds whose prices come on a plain socket of their own. */
const ownSockets = Object.keys(faultNames) as (keyof typeof faultNames)[];

test.each(['xts', 'PaperTrade', ...ownSockets] as const)(
  'the whole picture of a market (%s)',
  async (broker) => {
    await openChain(broker);
    await priceArrives(broker, 24_812.35);
    await vi.waitFor(() => {
      // The page may have asked for that price before the feed has sent it.
      sandbox.market.step({ NIFTY: 24_812.35 });
      expect(page.stores.instruments.atmPrice).toBe(24_800);
      const option = priceOf(broker, 'NIFTY 11AUG2026 CE 24800');
      expect(option.shown).toBe(option.real);
      const nifty = page.cache.getQueryData(atmValuesKey)?.NIFTY;
      expect(nifty).toMatchObject({ spotPrice: 24_812.35, initial_atm_Price: 24_800 });
      expect(nifty?.atmValue).toBeGreaterThan(0);
      expect(Number(page.cache.getQueryData(syntheticFuturesPriceKey))).toBeCloseTo(24_812, -1);
    });
  },
);

test('another contract begins without the synthetic future of the one before', async () => {
  await openChain('xts');
  await priceArrives('xts', 24_812.35);
  const syntheticFuture = () => Number(page.cache.getQueryData(syntheticFuturesPriceKey));
  await vi.waitUntil(syntheticFuture, 5000);
  act(() => page.stores.instruments.setInstrumentName('SENSEX'));
  expect(syntheticFuture()).toBe(0);
});

test.each(['xts', 'Kotak', 'Greek'] as const)(
  '%s prices what the chain shows, however deep',
  async (broker) => {
    await openChain(broker);
    const isMapped = () => page.stores.instruments.strikePriceMapper.has('23500CE');
    expect(isMapped()).toBe(false);
    act(() => page.stores.instruments.setDisplayRowMultiplier(20));
    await optionIsPriced(broker, 'NIFTY 11AUG2026 CE 23500');
    expect(isMapped()).toBe(true);
  },
);

const optionIsPriced = (broker: BrokersAlias, symbol: string) =>
  vi.waitFor(() => {
    const { shown, real } = priceOf(broker, symbol);
    expect(shown).toBe(real);
  });

test.each(ownSockets)('%s prices what is held beside the chain, each at its exchange', async (broker) => {
  const account = sandbox.brokerAccount(sandbox.exchange.open(broker, { isDealer: broker === 'Greek' }));
  await openChain(broker, account);
  const [own, ofFamily] = ['SENSEX 20AUG2026 CE 81000', 'SENSEX 20AUG2026 PE 79000'];
  const idOf = (symbol: string) => sandbox.market.contract(symbol)!.ids[broker];
  const row = { instrument: 'SENSEX', instrumentId: idOf(own), netQuantity: -20, moveToStrikes: [] };
  page.cache.setQueryData(positionsStoryKey(account.id), { data: [row as unknown as PositionsStoryRow] });
  await optionIsPriced(broker, own);
  expect(priceOf(broker, ofFamily).shown).toBeUndefined();
  page.stores.instruments.setCustomStrikePriceMapper((known) => new Map(known).set(ofFamily, idOf(ofFamily)));
  await optionIsPriced(broker, ofFamily);
});

test.each([
  ...ownSockets.map((broker) => ({ broker, where: 'browser' })),
  { broker: BrokersAlias.ANGLEONE, where: 'desktop' },
])(
  '$broker in the $where outlasts cut frames and a restart, and tells of the gap',
  async ({ broker, where }) => {
    const logs = (['log', 'warn', 'error'] as const).map((level) =>
      vi.spyOn(console, level).mockReturnValue(),
    );
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    const leaveDesktop = where === 'desktop' ? openDesktop() : undefined;
    const account = accountAt(broker)!;
    await openChain(broker, account);
    sandbox.faults.set(faultNames[broker], {
      kind: 'garbage',
    });
    sandbox.market.step({ NIFTY: 24_510 });
    sandbox.faults.clear();
    await priceArrives(broker, 24_520);
    expect(page.text()).toBe('');

    await sandbox.server.restart();
    await vi.waitFor(() => expect(page.text()).toContain(`${account.interactiveUserId}: no prices.`));
    await vi.advanceTimersByTimeAsync(5000);
    await priceArrives(broker, 24_505);
    await optionIsPriced(broker, 'NIFTY 11AUG2026 CE 24900');
    await vi.waitFor(() => expect(page.text()).toBe(''));

    const logged = inspect(
      logs.map(({ mock }) => mock.calls),
      { depth: 8, maxArrayLength: null },
    );
    const { interactive_token, market_token, sid } = account.token!;
    for (const token of [interactive_token, market_token, sid])
      if (token) expect(logged).not.toContain(token);
    page.close();
    leaveDesktop?.();
  },
);

/** Selects another underlying. Feeds that would go on sending the old options get a new connection. */
const leaveNifty = async (broker: BrokersAlias) => {
  const { instruments } = page.stores;
  act(() => instruments.setInstrumentName('SENSEX'));
  await vi.waitFor(() => expect(page.stores.instruments.strikePriceMapper.has('80000CE')).toBe(true));
  if (broker !== 'xts' && broker !== 'AngleOne') await sandbox.server.restart();
};

test.each(['xts', ...ownSockets] as const)(
  '%s: a price that is no longer sent is forgotten, unless somebody holds the option',
  async (broker) => {
    vi.spyOn(console, 'error').mockReturnValue();
    await openChain(broker);
    const [held, left] = ['NIFTY 11AUG2026 CE 24700', 'NIFTY 11AUG2026 PE 24300'];
    await optionIsPriced(broker, held);
    await optionIsPriced(broker, left);
    const id = sandbox.market.contract(held)!.ids[broker];
    const row = { tradingSymbol: held, marketFeedId: id, netQuantity: -65 } as PositionsStoryRow;
    const { cache } = page;
    cache.setQueryData(brokerAccountsKey, (all) => ({ data: [...all!.data, { ...all!.data[0]!, id: 2 }] }));
    cache.setQueryData(positionsStoryKey(2), { data: [row] });
    act(() => page.stores.instruments.setCustomStrikePriceMapper((known) => new Map(known).set(held, id)));

    await leaveNifty(broker);
    const seen = new Set<number | undefined>();
    const stopWatching = cache.getQueryCache().subscribe(() => seen.add(priceOf(broker, held).shown));
    await vi.waitFor(() => expect(priceOf(broker, left).shown).toBeUndefined());
    sandbox.market.step({ NIFTY: 24_650 });
    await optionIsPriced(broker, held);
    stopWatching();
    expect(seen).not.toContain(undefined);
    expect(priceOf(broker, left).shown).toBeUndefined();
  },
);

test.each(['browser', 'desktop'])(
  'AngelOne in the %s has room for a position when many chains have been shown',
  async (where) => {
    const leaveDesktop = where === 'desktop' ? openDesktop() : undefined;
    await openChain('AngleOne');
    for (const underlying of ['SENSEX', 'BANKNIFTY', 'FINNIFTY', 'MIDCPNIFTY', 'BANKEX', 'RELIANCE']) {
      const before = page.stores.instruments.strikePriceMapper;
      act(() => page.stores.instruments.setInstrumentName(underlying));
      await vi.waitFor(() => expect(page.stores.instruments.strikePriceMapper).not.toBe(before));
    }
    const symbol = 'SENSEX 20AUG2026 CE 81000';
    const instrumentId = sandbox.market.contract(symbol)!.ids.AngleOne;
    const row = { instrument: 'SENSEX', instrumentId, netQuantity: -20, moveToStrikes: [] };
    page.cache.setQueryData(positionsStoryKey(1), { data: [row as unknown as PositionsStoryRow] });
    await optionIsPriced('AngleOne', symbol);
    page.close();
    leaveDesktop?.();
  },
);

test.each([
  ['Upstox', 'The connection is down'],
  ['Kotak', 'The broker has refused the login'],
  ['AngleOne', 'The connection is down'],
] as const)('a dead session at %s is told, and a new one brings the prices', async (broker, notice) => {
  const client = sandbox.exchange.open(broker);
  const dead = sandbox.brokerAccount(client);
  const renewed = sandbox.brokerAccount(client);
  page = openFeedPage(sandbox, dead);
  await vi.waitFor(() => expect(page.text()).toContain(`no prices. ${notice}`));
  page.stores.instruments.setPrimaryBroker(renewed);
  await optionIsPriced(broker, 'NIFTY 11AUG2026 CE 24900');
  await vi.waitFor(() => expect(page.text()).toBe(''));
});

test('an XTS account without market keys is told which are missing, until it has them', async () => {
  const account = sandbox.brokerAccount(sandbox.exchange.open('xts'));
  page = openFeedPage(sandbox, { ...account, MarketApiKey: '', MarketSecretKey: '' });
  await vi.waitFor(() =>
    expect(page.text()).toMatch(/no prices.* Missing in the account: Market Api Key, Market Secret Key$/),
  );
  page.stores.instruments.setPrimaryBroker(account);
  await vi.waitFor(() => {
    sandbox.market.step();
    expect(page.text()).toBe('');
  });
});

test('on the desktop the main process holds the XTS socket, and the page tells of its end', async () => {
  const leaveDesktop = openDesktop();
  await openChain('xts');
  // While accounts are being changed, the trader is not told that a line has ended.
  page.cache.setQueryData(isBrokerEnableTriggredKey, true);
  await sandbox.server.restart();
  await priceArrives('xts', 24_700);
  expect(page.text()).toBe('');
  page.cache.setQueryData(isBrokerEnableTriggredKey, false);

  await vi.waitFor(() => {
    sandbox.feeds.xts.disconnectAll();
    expect(page.text()).toContain(
      'Disconnected from market data feed by server, Regenerate token or press (Ctrl + R)',
    );
  });
  sandbox.faults.set('xtsmarket', { kind: 'dropReply', on: 'prices' });
  await vi.waitFor(() => {
    sandbox.market.step();
    expect(page.text()).toContain('transport close, Reconnecting market data feed...');
  });
  sandbox.faults.clear();
  await vi.waitFor(() => {
    sandbox.market.step();
    expect(page.text()).toBe('');
  });
  page.close();
  leaveDesktop();
});

test.each([
  { broker: BrokersAlias.Zerodha, ce: [22_500, 26_500], pe: [22_500, 26_500] },
  { broker: BrokersAlias.GREEK, ce: [23_500, 26_500], pe: [22_500, 24_550] },
  { broker: BrokersAlias.UPSTOX, ce: [22_500, 26_500], pe: [22_500, 26_500] },
  { broker: BrokersAlias.ANGLEONE, ce: [22_500, 26_500], pe: [22_500, 26_500] },
  { broker: BrokersAlias.KOTAK, ce: [23_500, 26_500], pe: [22_500, 24_550] },
  { broker: BrokersAlias.KAMBALA, ce: [23_500, 26_500], pe: [22_500, 24_550] },
])('$broker maps the strikes around the spot and finds the ATM strike', async ({ broker, ce, pe }) => {
  // Without a session the only prices are those written here.
  page = openFeedPage(sandbox, { ...accountAt(broker)!, token: null, MarketUrl: '' });
  const { cache, stores } = page;
  const id = (symbol: string) => sandbox.market.contract(symbol)!.ids[broker];
  cache.setQueryData(quoteKey(brokerInstrumentMappings[broker].NIFTY!), 24_012.35);
  cache.setQueryData(quoteKey(id('NIFTY 11AUG2026 CE 24000')), 120);
  cache.setQueryData(quoteKey(id('NIFTY 11AUG2026 PE 24000')), 95);

  await vi.waitFor(() => {
    expect(stores.instruments.atmPrice).toBe(24_050);
    // The option chain shows this strike, so the map holds it.
    expect(stores.instruments.strikePriceMapper.has('24550PE')).toBe(true);
  });
  const { strikePriceMapper, initialAtmPrice } = stores.instruments;
  expect(initialAtmPrice).toBe(24_000);
  expect(strikePriceMapper.get('24000CE')).toBe(id('NIFTY 11AUG2026 CE 24000'));
  const reach = (type: string) => {
    const keys = [...strikePriceMapper.keys()].filter((key) => key.endsWith(type));
    const strikes = keys.map((key) => Number.parseInt(key, 10));
    return [Math.min(...strikes), Math.max(...strikes)];
  };
  expect([reach('CE'), reach('PE')]).toEqual([ce, pe]);

  cache.setQueryData(quoteKey(brokerInstrumentMappings[broker].NIFTY!), 24_020);
  await vi.waitFor(() => expect(stores.instruments.strikePriceMapper).toBe(strikePriceMapper));
});
