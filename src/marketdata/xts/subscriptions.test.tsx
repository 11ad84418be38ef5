// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import type { TradingAccount } from '../../../sandbox/exchange/tradingAccount';
import { subscriptionNoticeEntry } from '../../gateway/storedKeys';
import {
  InstrumentIDs,
  type PositionsStoryRow,
  pause,
  positionsStoryKey,
  VIXInstrumentIDs,
} from '../../model';
import { getStoredValue } from '../../model/page';
import { atmValuesKey, quotesMutationKey, xtsMarketLoginKey } from '../keys';
import { beginCatchUp, registerCatchUp } from '../line/priceLine';
import { readQuote } from '../quotes';
import type { XtsInstrumentRef } from '../records';
import { openFeedPage } from '../testing/feedPage';
import { TestWorker } from '../testing/workers';
import { useContractQuotes, useSubscribedInstrumentQuotes } from './quotes';

await vi.hoisted(() => import('../testing/nodeSockets'));

let sandbox: Sandbox;
let client: TradingAccount;
let page: ReturnType<typeof openFeedPage>;
let subscriptionRequests = 0;
let loginsUnderWay = 0;
/** Milliseconds by which the answers to the coming logins are late. */
let loginDelays: number[];
/** Gets each request for last prices, whose answer waits for the returned promise. */
let beforeQuotes: ((asked: { instruments: XtsInstrumentRef[] }) => Promise<void> | undefined) | undefined;

const subscribed = () => sandbox.feeds.xts.subscriptionsOf(client.clientCode);

/** Lets the network go on while the timers stand still. */
const turns = async () => {
  for (let turn = 0; turn < 200; turn++) await new Promise((resolve) => setImmediate(resolve));
};

/** Once the feed has joined, it subscribes everything once more. */
const requestsRest = async () => {
  await vi.waitUntil(() => subscribed().length > 0);
  await vi.waitUntil(async () => {
    const before = subscriptionRequests;
    await pause(1500);
    return subscriptionRequests === before;
  });
};

/** Short positions in so many NIFTY options, without strikes beside them. */
const positions = (count: number) =>
  sandbox.market.contracts.slice(0, count).map(
    ({ symbol, ids }) =>
      ({
        instrument: 'NIFTY',
        tradingSymbol: symbol,
        instrumentId: Number(ids.xts),
        netQuantity: -65,
        moveToStrikes: [],
      }) as Partial<PositionsStoryRow> as PositionsStoryRow,
  );

beforeEach(async () => {
  vi.stubGlobal('Worker', TestWorker);
  sandbox = await startSandbox();
  client = sandbox.exchange.open('xts');
  subscriptionRequests = 0;
  loginsUnderWay = 0;
  loginDelays = [];
  beforeQuotes = undefined;
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (address: string, options: RequestInit) => {
    if (address.endsWith('/instruments/subscription')) subscriptionRequests += 1;
    const isLogin = address.endsWith('/auth/login');
    if (isLogin) loginsUnderWay += 1;
    const reply = await fetch(address, options);
    const delay = isLogin && loginDelays.shift();
    if (delay) await pause(delay);
    if (isLogin) loginsUnderWay -= 1;
    if (address.endsWith('/instruments/quotes')) await beforeQuotes?.(JSON.parse(String(options.body)));
    return reply;
  });
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

test('subscribes indices, chain and the legs of all positions', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  page.cache.setQueryData(positionsStoryKey(1), { data: positions(340) });
  await vi.waitFor(() => {
    const spots = [...Object.values(InstrumentIDs), VIXInstrumentIDs.xts];
    const legs = positions(340).map(({ instrumentId }) => instrumentId);
    expect(subscribed()).toEqual(expect.arrayContaining([...spots, ...legs]));
    const chain = sandbox.market.contract('NIFTY 11AUG2026 PE 25000')!.ids.xts;
    expect(subscribed()).toContain(chain);
  });
});

test('a subscription that is lost on its way is sent again', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  await vi.waitFor(() => expect(page.stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  await requestsRest();
  const [position] = positions(340).filter(
    ({ instrumentId }) => !subscribed().includes(Number(instrumentId)),
  );
  const before = subscriptionRequests;
  const mend = sandbox.faults.set('xtsmarket', { kind: 'dropRequest', on: '/instruments/subscription' });
  page.cache.setQueryData(positionsStoryKey(1), { data: [position!] });
  await vi.waitUntil(() => subscriptionRequests > before);
  await pause(1000);
  mend();
  await vi.waitFor(() => expect(subscribed()).toContain(position!.instrumentId));
});

test('a session without room for the chain keeps quiet', async () => {
  sandbox.feeds.xts.subscriptionLimit = 20;
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  await vi.waitFor(() => expect(getStoredValue(subscriptionNoticeEntry)).toBe(true));
  await requestsRest();
  const before = subscriptionRequests;
  for (let move = 0; move < 20; move++) {
    sandbox.market.step();
    await pause(50);
  }
  expect(page.stores.tokens.subScribedInstruments).toEqual([]);
  expect(getStoredValue(subscriptionNoticeEntry)).toBe(true);
  expect(subscriptionRequests - before).toBeLessThan(5);
});

test('another contract begins with a session of its own, in which nothing is subscribed yet', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { stores, cache } = page;
  const sensex = sandbox.market.contract('SENSEX 13AUG2026 CE 80000')!.ids.xts;
  await vi.waitFor(() => expect(stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  const login = cache.getQueryData(xtsMarketLoginKey);
  const strikes = new Map([['NIFTY 11AUG2026 CE 26000', 1]]);
  const queue = [{ instrumentId: sensex, tradingSymbol: 'SENSEX 13AUG2026 CE 80000' }];
  act(() => {
    stores.instruments.setCustomStrikePriceMapper(strikes);
    stores.tokens.setInstrumentsToSubscribe(queue);
    stores.instruments.setInstrumentName('SENSEX');
  });

  await vi.waitFor(() => {
    expect(cache.getQueryData(xtsMarketLoginKey)).not.toBe(login);
    expect(stores.instruments.customStrikePriceMapper.size).toBe(0);
    expect(stores.tokens.instrumentsToSubscribe).toEqual(expect.arrayContaining(queue));
    expect(stores.instruments.strikePriceMapper.get('80000CE')).toBe(sensex);
    expect(subscribed()).toEqual(expect.arrayContaining([sensex, ...stores.tokens.subScribedInstruments]));
  });
});

test('a login that has been overtaken by the next one no longer empties the lists', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { stores } = page;
  await vi.waitFor(() => expect(stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  // Underlying and expiry change one after the other, and each asks for a session.
  loginDelays = [1500];
  act(() => stores.instruments.setInstrumentName('SENSEX'));
  await vi.waitFor(() => expect(stores.instruments.strikePriceMapper.has('80000CE')).toBe(true));
  const remembersIndices = () => {
    const remembered = stores.tokens.reSubscribe.map(({ exchangeInstrumentID }) => exchangeInstrumentID);
    expect(remembered).toEqual(expect.arrayContaining(Object.values(InstrumentIDs)));
  };
  await vi.waitFor(remembersIndices);
  await pause(2000);
  remembersIndices();
});

test.each([
  { answer: 'refusal', status: 400, room: 1000 },
  { answer: 'acceptance', status: 200, room: 20 },
])('a late $answer by an ended session says nothing about the next one', async ({ status, room }) => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { stores, cache } = page;
  await vi.waitFor(() => expect(stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  const ended = cache.getQueryData(xtsMarketLoginKey)?.data.result?.token;
  const held: (() => void)[] = [];
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (address: string, options: RequestInit) => {
    const isByEnded = new Headers(options.headers).get('authorization') === ended;
    if (!isByEnded || !address.endsWith('/subscription')) return fetch(address, options);
    await new Promise<void>((release) => held.push(release));
    return new Response('{}', { status });
  });
  sandbox.feeds.xts.subscriptionLimit = room;
  // The new chain is asked for at once, while the login is still under way.
  act(() => stores.instruments.setInstrumentName('SENSEX'));
  await vi.waitUntil(() => held.length > 0);
  await requestsRest();
  const { refused } = stores.tokens;
  for (const release of held) release();
  await pause(300);
  expect(stores.tokens.refused).toEqual(refused);
});

test('an index that comes back finds every strike of the chain again', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { stores } = page;
  const comesTo = (spot: number) =>
    vi.waitFor(() => {
      sandbox.market.step({ NIFTY: spot });
      expect(stores.instruments.atmPrice).toBe(spot);
      expect(stores.instruments.strikePriceMapper.has(`${spot - 500}CE`)).toBe(true);
      expect(stores.instruments.strikePriceMapper.has(`${spot + 500}PE`)).toBe(true);
    });
  await comesTo(24_500);
  await comesTo(24_800);
  await comesTo(24_500);
});

test('a late answer does not bring back a price that the feed has moved on from', async () => {
  const held: (() => void)[] = [];
  beforeQuotes = () => new Promise((release) => held.push(release));
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { cache } = page;
  const spot = () => readQuote(cache, InstrumentIDs.NIFTY!);
  await vi.waitUntil(() => held.length > 0 && subscribed().includes(InstrumentIDs.NIFTY!));
  await vi.waitUntil(() => {
    sandbox.market.step({ NIFTY: 24_510 });
    return spot() === 24_510;
  });

  const seen = new Set([spot()]);
  cache.getQueryCache().subscribe(() => seen.add(spot()));
  beforeQuotes = undefined;
  for (const release of held) release();
  await vi.waitUntil(() => cache.isMutating({ mutationKey: quotesMutationKey }) === 0);
  expect([...seen]).toEqual([24_510]);
});

test('of two answers that are late the one asked for last holds', async () => {
  const held: (() => void)[] = [];
  const search: SearchProps['search'] = {};
  page = openFeedPage(sandbox, sandbox.brokerAccount(client), <Search search={search} />);
  await vi.waitFor(() => expect(page.stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  await requestsRest();
  const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 25000')!;
  const id = Number(contract.ids.xts);
  // The chain asks for prices of its own when the index moves.
  beforeQuotes = ({ instruments }) =>
    instruments.some(({ exchangeInstrumentID }) => exchangeInstrumentID === id)
      ? new Promise((release) => held.push(release))
      : undefined;
  search.quote?.([{ exchangeSegment: 2, exchangeInstrumentID: id }]);
  await vi.waitUntil(() => held.length === 1);
  sandbox.market.step({ NIFTY: 24_700 });
  search.quote?.([{ exchangeSegment: 2, exchangeInstrumentID: id }]);
  await vi.waitUntil(() => held.length === 2);
  for (const release of held) {
    release();
    await turns();
  }
  expect(readQuote(page.cache, id)).toBe(sandbox.market.price(contract));
});

test('a put that has not traded does not move the ATM strike', async () => {
  const { price } = sandbox.market;
  vi.spyOn(sandbox.market, 'price').mockImplementation((instrument) => {
    const isUntraded = 'symbol' in instrument && instrument.symbol === 'NIFTY 11AUG2026 PE 24700';
    return isUntraded ? 0 : price.call(sandbox.market, instrument);
  });
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { stores } = page;
  await vi.waitUntil(() => stores.instruments.atmPrice === 24_500);
  const seen = new Set<number>();
  await vi.waitUntil(() => {
    sandbox.market.step({ NIFTY: 24_700 });
    seen.add(stores.instruments.atmPrice);
    return stores.instruments.atmPrice !== 24_500;
  });
  await pause(500);
  expect([...seen, stores.instruments.atmPrice]).toEqual([24_500, 24_700, 24_700]);
});

test('an index that stands still has its ATM picture, too', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  // What the feed sends is the price that the page has asked for already.
  await vi.waitFor(() => {
    sandbox.market.step({ NIFTY: 24_500 });
    expect(page.cache.getQueryData(atmValuesKey)?.NIFTY?.spotPrice).toBe(24_500);
  });
});

interface SearchProps {
  search: { ask?: (id: number) => Promise<unknown>; quote?: (instruments: XtsInstrumentRef[]) => void };
}

const Search = ({ search }: SearchProps) => {
  search.ask = useContractQuotes().mutateAsync;
  search.quote = useSubscribedInstrumentQuotes().mutate;
  return null;
};

test('a price that was asked for once is not there for the next search', async () => {
  const search: SearchProps['search'] = {};
  page = openFeedPage(sandbox, sandbox.brokerAccount(client), <Search search={search} />);
  await vi.waitFor(() => expect(page.stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  await requestsRest();
  const [unsent, sent] = ['NIFTY 18AUG2026 CE 25000', 'NIFTY 11AUG2026 CE 24500'].map((symbol) =>
    Number(sandbox.market.contract(symbol)!.ids.xts),
  ) as [number, number];
  await Promise.all([unsent, sent].map((id) => search.ask?.(id)));
  expect(readQuote(page.cache, unsent)).toBeGreaterThan(0);
  await vi.waitFor(() => expect(readQuote(page.cache, unsent)).toBeUndefined());
  expect(readQuote(page.cache, sent)).toBeGreaterThan(0);
});

test('nor is one of an option for which the session has no room', async () => {
  sandbox.feeds.xts.subscriptionLimit = 20;
  const search: SearchProps['search'] = {};
  page = openFeedPage(sandbox, sandbox.brokerAccount(client), <Search search={search} />);
  await vi.waitFor(() => expect(page.stores.instruments.strikePriceMapper.size).toBeGreaterThan(0));
  await requestsRest();
  const id = Number(sandbox.market.contract('NIFTY 11AUG2026 CE 24700')!.ids.xts);
  expect(subscribed()).not.toContain(id);
  await search.ask?.(id);
  expect(readQuote(page.cache, id)).toBeGreaterThan(0);
  await vi.waitFor(() => expect(readQuote(page.cache, id)).toBeUndefined());
});

test('a lost line brings no price of an option for which the session has no room', async () => {
  sandbox.feeds.xts.subscriptionLimit = 20;
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { cache, stores } = page;
  await vi.waitFor(() => expect(stores.instruments.strikePriceMapper.size).toBeGreaterThan(0));
  await requestsRest();
  onTestFinished(registerCatchUp('books', async () => {}));
  await beginCatchUp();
  const wanted = stores.tokens.reSubscribe.map(({ exchangeInstrumentID: id }) => id);
  const priced = wanted.filter((id) => readQuote(cache, id));
  expect(subscribed()).toEqual(expect.arrayContaining(priced));
});

test('the options at the ATM strike have their present prices though the session has no room for them', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { cache } = page;
  await requestsRest();
  sandbox.feeds.xts.subscriptionLimit = subscribed().length;
  const future = () => Math.round(cache.getQueryData(atmValuesKey)?.NIFTY?.syntheticFuturesPrice ?? 0);
  for (const spot of [25_605, 25_620, 25_590]) {
    sandbox.market.step({ NIFTY: spot });
    await vi.waitUntil(() => future() === spot, 5000);
  }
  const left = Number(sandbox.market.contract('NIFTY 11AUG2026 CE 25600')!.ids.xts);
  sandbox.market.step({ NIFTY: 25_800 });
  await vi.waitUntil(() => !readQuote(cache, left), 5000);
});

test('nor does one keep its last price once it is closed', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { cache } = page;
  await requestsRest();
  sandbox.feeds.xts.subscriptionLimit = subscribed().length;
  const id = Number(sandbox.market.contract('NIFTY 18AUG2026 CE 25000')!.ids.xts);
  const hold = (netQuantity: number) => {
    const [row] = positions(1);
    const data = [{ ...row!, instrumentId: id, marketFeedId: id, netQuantity }];
    cache.setQueryData(positionsStoryKey(1), { data });
  };
  hold(-65);
  await vi.waitUntil(() => readQuote(cache, id), 5000);
  hold(0);
  await vi.waitUntil(() => !readQuote(cache, id), 5000);
});

test('an option that the feed sends keeps its price when the ATM strike moves on in a session without room', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  await requestsRest();
  sandbox.feeds.xts.subscriptionLimit = subscribed().length;
  const option = sandbox.market.contract('NIFTY 11AUG2026 CE 24600')!;
  for (const strike of [24_600, 24_650]) {
    await vi.waitUntil(() => {
      sandbox.market.step({ NIFTY: strike + 10 });
      return page.stores.instruments.atmPrice === strike;
    }, 5000);
    await pause(1500);
  }
  expect(readQuote(page.cache, Number(option.ids.xts))).toBe(sandbox.market.price(option));
});

test('the ATM strike of a later contract rests with the market though the session has no room for it', async () => {
  const { price } = sandbox.market;
  let premium = 10;
  vi.spyOn(sandbox.market, 'price').mockImplementation((instrument) => {
    const isCall = 'symbol' in instrument && instrument.symbol.startsWith('NIFTY 18AUG2026 CE');
    return price.call(sandbox.market, instrument) + (isCall ? premium : 0);
  });
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { stores } = page;
  await vi.waitUntil(() => stores.instruments.atmPrice);
  const [, later] = stores.instruments.indexContractExpirations.NIFTY!;
  act(() => stores.instruments.setInstrumentExpiry(later!.expiry));
  await requestsRest();
  sandbox.feeds.xts.subscriptionLimit = subscribed().length;
  const comesTo = (strike: number) =>
    vi.waitUntil(() => {
      sandbox.market.step({ NIFTY: 25_610 });
      return stores.instruments.atmPrice === strike;
    }, 5000);
  await comesTo(25_600);
  await pause(1500);
  premium = 30;
  await comesTo(25_650);
  const seen = new Set<number>();
  for (let look = 0; look < 25; look++) {
    seen.add(stores.instruments.atmPrice);
    await pause(100);
  }
  expect([...seen]).toEqual([25_650]);
});

test('a lost line leaves a session without room its indices, and no old price of an option', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { cache } = page;
  const { market } = sandbox;
  await requestsRest();
  sandbox.feeds.xts.subscriptionLimit = subscribed().length;
  const old = () =>
    market.contracts.filter((contract) => {
      const price = readQuote(cache, Number(contract.ids.xts));
      return price !== undefined && price !== market.price(contract);
    });
  // The index passes strikes faster than the page asks for their prices.
  for (const spot of [25_010, 25_110, 25_210, 25_310, 25_410]) {
    market.step({ NIFTY: spot });
    await pause(300);
  }
  await vi.waitUntil(() => old().length === 0, 5000);
  await sandbox.server.restart(1000);
  await requestsRest();
  market.step({ NIFTY: 25_420 });
  await vi.waitUntil(() => readQuote(cache, InstrumentIDs.NIFTY!) === 25_420 && old().length === 0, 5000);
});

test('after the close nobody goes on asking for prices that the session has no room for', async () => {
  sandbox.clock.jump('2026-08-10T18:00');
  sandbox.feeds.xts.subscriptionLimit = 20;
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  await vi.waitUntil(() => page.stores.instruments.atmPrice);
  await requestsRest();
  const asks = vi.fn();
  beforeQuotes = async () => asks();
  await pause(3000);
  expect(page.stores.tokens.refused).not.toEqual([]);
  expect(asks).not.toHaveBeenCalled();
});

test('an option that the server does not know keeps no held one from its price', async () => {
  const { instrument } = sandbox.market;
  vi.spyOn(sandbox.market, 'instrument').mockImplementation((broker, id) => {
    const found = instrument.call(sandbox.market, broker, id);
    return found && 'symbol' in found && found.symbol.startsWith('SENSEX') ? undefined : found;
  });
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const { cache, stores } = page;
  await requestsRest();
  sandbox.feeds.xts.subscriptionLimit = subscribed().length;
  sandbox.market.step();
  await vi.waitUntil(() => stores.tokens.refused.length > 0, 5000);
  const id = Number(sandbox.market.contract('NIFTY 18AUG2026 CE 25000')!.ids.xts);
  const [row] = positions(1);
  cache.setQueryData(positionsStoryKey(1), { data: [{ ...row!, instrumentId: id, marketFeedId: id }] });
  await vi.waitUntil(() => readQuote(cache, id), 5000);
});

test('an index for which the session has no room has its present price whenever the trader comes back', async () => {
  sandbox.feeds.xts.subscriptionLimit = 5;
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const price = () => readQuote(page.cache, InstrumentIDs.NIFTY!);
  await vi.waitUntil(price, 5000);
  // The feed does not send it, so the page soon forgets it.
  await vi.waitUntil(() => !price(), 5000);
  for (const spot of [24_600, 24_700]) {
    sandbox.market.step({ NIFTY: spot });
    dispatchEvent(new Event('visibilitychange'));
    await vi.waitUntil(() => price() === spot, 5000);
  }
});

test('the hourly renewal of the session comes when the window is shown again, not when it is hidden', async () => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const login = () => page.cache.getQueryData(xtsMarketLoginKey);
  await vi.waitUntil(login);
  await requestsRest();
  page.cache.setQueryData(xtsMarketLoginKey, login(), { updatedAt: Date.now() - 3_600_000 });
  const before = login();
  const isHidden = vi.spyOn(document, 'hidden', 'get');
  const turnTo = (hidden: boolean) => {
    isHidden.mockReturnValue(hidden);
    dispatchEvent(new Event('visibilitychange'));
  };
  turnTo(true);
  await pause(500);
  expect(login()).toBe(before);
  turnTo(false);
  await vi.waitUntil(() => login() !== before);
});

test.each([
  { status: 500, logins: 3, notice: 'The connection is down' },
  { status: 400, logins: 1, notice: 'The broker has refused the login' },
])('a market login that is answered with $status is sent $logins times in ten seconds', async (refusal) => {
  const { status, logins, notice } = refusal;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const count = vi.spyOn(sandbox.faults, 'draw');
  sandbox.faults.set('xtsmarket', { kind: 'refuse', status, on: '/auth/login' });
  page = openFeedPage(sandbox, sandbox.brokerAccount(client));
  const tries = () => count.mock.calls.filter(([, what]) => what.includes('/auth/login')).length;
  const answersCome = async () => {
    do await turns();
    while (loginsUnderWay > 0);
    await turns();
  };
  while (tries() === 0) {
    await turns();
    // The instruments are read in slices.
    vi.advanceTimersByTime(0);
  }
  for (let second = 0; second < 10; second++) {
    await answersCome();
    vi.advanceTimersByTime(1000);
  }
  await answersCome();
  expect(page.text()).toContain(`no prices. ${notice}`);
  expect(tries()).toBe(logins);
  vi.useRealTimers();
});
