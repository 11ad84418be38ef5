import { QueryClient, QueryObserver } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { orderBookKey, reconcileIsResetKey, reconcileIsResetNowKey, tradeBookKey } from '../../execution';
import { stopOrders } from '../../execution/page';
import { retrySocketOrder } from '../../execution/reports';
import { sideOrdersOf } from '../../execution/underway';
import { quoteKey } from '../../marketdata';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type PositionsStoryRow,
  pause,
  positionsStoryKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { positionsKey, slTargetKey } from '../keys';
import { xtsFormat } from '../streams/xtsFormat';
import { isPlacedAgain } from './memory';
import { OrderStream, type StreamPage } from './orderStream';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../execution/reports', async (original) => ({
  ...(await original<object>()),
  retrySocketOrder: vi.fn(async () => {}),
}));
vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  setLocalStorageData: vi.fn(),
}));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn(), logWarn: vi.fn() }));

const CALL = 'NIFTY 18AUG2026 CE 24500';
const PRIMARY = 1;
const FAMILY = 2;

let cache: QueryClient;
let page: StreamPage;

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers();
  cache = new QueryClient();
  page = {
    cache,
    latency: { getTimestamp: () => undefined } as never,
    holdEngines: vi.fn(),
    sell: vi.fn(),
    buy: vi.fn(),
    syncStopOrders: vi.fn(),
    refetch: { orderBook: vi.fn(), tradeBook: vi.fn(), positions: vi.fn(), balance: vi.fn() },
  };
});
afterEach(() => vi.useRealTimers());

const streamOf = (id: number, settings: UserSettings = {}, fields: Partial<BrokerAccount> = {}) => {
  const accounts = [PRIMARY, FAMILY].map((each) => ({ id: each, brokerName: 'xts', tag: `account ${each}` }));
  const account = { ...accounts.find((each) => each.id === id), ...fields } as BrokerAccount;
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: [account] });
  cache.setQueryData(primaryBrokerKey, accounts[0] as BrokerAccount);
  return new OrderStream(account, xtsFormat, page);
};

const order = (fields: object) => ({
  AppOrderID: 500,
  ProductType: 'NRML',
  TradingSymbol: CALL,
  ExchangeInstrumentID: 41_001,
  OrderSide: 'BUY',
  OrderStatus: 'New',
  OrderQuantity: 130,
  LeavesQuantity: 130,
  OrderPrice: 101,
  OrderUniqueIdentifier: '',
  ...fields,
});

/** What went to the placement core, as "tag quantity family". */
const placed = () =>
  vi
    .mocked(retrySocketOrder)
    .mock.calls.map(([, { tag, quantity }, , onFamily]) =>
      [tag, quantity, onFamily && 'family'].filter(Boolean).join(' '),
    );

it('copies an outside order of the primary once, whole, however often it is reported', () => {
  const stream = streamOf(PRIMARY);
  stream.updatedOrder(order({ OrderStatus: 'New' }));
  expect(cache.getQueryData(quoteKey(41_001))).toBe(101);
  expect(placed()).toEqual([]);
  const filled = order({ OrderStatus: 'Filled', LeavesQuantity: 0 });
  stream.updatedOrder(filled);
  vi.advanceTimersByTime(60_000);
  stream.updatedOrder(JSON.stringify(filled));
  // The account is switched off and on again, and its broker tells of the whole day.
  stream.end();
  streamOf(PRIMARY).updatedOrder(filled);
  expect(placed()).toEqual(['PV 130 family']);
});

it.each([true, false])(
  'counts a rejected order as placed again only if that succeeds: %s',
  async (isPlaced) => {
    vi.mocked(retrySocketOrder).mockResolvedValueOnce(isPlaced);
    const rejected = order({ OrderStatus: 'Rejected', OrderUniqueIdentifier: 'PV' });
    streamOf(PRIMARY).updatedOrder(rejected);
    const isAgain = () => isPlacedAgain(cache, PRIMARY, xtsFormat.readOrder(rejected));
    expect(isAgain()).toBe(true);
    await vi.advanceTimersByTimeAsync(1000);
    expect(isAgain()).toBe(isPlaced);
  },
);

it('does not take the price that a stop order waits for for the last one', () => {
  streamOf(PRIMARY).updatedOrder(order({ OrderType: 'StopLimit', OrderStopPrice: 100 }));
  expect(cache.getQueryData(quoteKey(41_001))).toBeUndefined();
});

it('asks for the positions where an order has filled and the line has lost its trade', () => {
  streamOf(PRIMARY).updatedOrder(order({ OrderStatus: 'Filled', LeavesQuantity: 0 }));
  vi.advanceTimersByTime(5000);
  expect(page.refetch.positions).toHaveBeenCalledOnce();
});

const trade = (fields: object) =>
  order({ ExecutionID: 'T1', LastTradedQuantity: 130, LastTradedPrice: 100, ...fields });
const positions = (Quantity: number, [bought, sold] = [Math.max(Quantity, 0), Math.max(-Quantity, 0)]) => ({
  data: {
    result: {
      positionList: [
        {
          ...{ TradingSymbol: CALL, ExchangeSegment: 'NSEFO', ProductType: 'NRML' },
          ...{ Quantity, OpenBuyQuantity: bought, OpenSellQuantity: sold },
        },
      ],
    },
  },
});
/** The broker's answer, asked for ten seconds after the last one. */
const read = async <Body>(queryKey: readonly unknown[], body: Body) => {
  vi.advanceTimersByTime(10_000);
  await cache.fetchQuery({ queryKey, queryFn: () => body });
};

describe('an outside fill of the primary', () => {
  const fill = () => order({ OrderStatus: 'Filled', LeavesQuantity: 0, CumulativeQuantity: 130 });
  const copies = () =>
    vi
      .mocked(retrySocketOrder)
      .mock.calls.map(([, { quantity }, , , kind]) => `${kind?.isExit ? 'exit' : 'entry'} ${quantity}`);

  it.each<[held: number, copies: string[]]>([
    [0, ['entry 130']],
    [65, ['entry 130']],
    [-65, ['exit 65', 'entry 65']],
    [-130, ['exit 130']],
    [-195, ['exit 130']],
  ])('that finds %i is copied as %j, whatever comes first', async (held, expected) => {
    const first = { ExecutionID: 'T1', LastTradedQuantity: 65 };
    const last = { ExecutionID: 'T2', LastTradedQuantity: 65 };
    const after = positions(held + 130, [Math.max(held, 0) + 130, Math.max(-held, 0)]);
    const listed = { data: { result: [first, last].map(trade) } };
    const ways: ((stream: OrderStream) => unknown)[] = [
      (stream) => stream.updatedOrder(fill()),
      (stream) => [first, last].map((each) => stream.updatedTrade(trade(each))),
      (stream) => stream.updatedTrade(trade(first)),
      () => read(positionsKey(PRIMARY), after),
      async (stream) => {
        stream.updatedTrade(trade(first));
        await read(positionsKey(PRIMARY), after);
      },
      async () => {
        await read(positionsKey(PRIMARY), after);
        await read(tradeBookKey(PRIMARY), listed);
      },
      () => read(tradeBookKey(PRIMARY), listed),
      async () => {
        await read(tradeBookKey(PRIMARY), listed);
        await read(positionsKey(PRIMARY), after);
      },
    ];
    for (const [way, happens] of ways.entries()) {
      vi.clearAllMocks();
      cache = new QueryClient();
      page.cache = cache;
      const stream = streamOf(PRIMARY);
      await read(positionsKey(PRIMARY), positions(held));
      await read(tradeBookKey(PRIMARY), { data: { result: [] } });
      await happens(stream);
      // Each way has a new cache, as on another page, so the order is news each time.
      stream.updatedOrder(fill());
      expect(copies(), `way ${way}`).toEqual(expected);
    }
  });
});

it('opens again with what an outside order buys after others, though the positions lag behind the trade book', async () => {
  const stream = streamOf(PRIMARY);
  await read(positionsKey(PRIMARY), positions(0, [130, 130]));
  const trades = [
    trade({ AppOrderID: 498 }),
    trade({ AppOrderID: 499, ExecutionID: 'T2', OrderSide: 'SELL' }),
    trade({ ExecutionID: 'T3' }),
  ];
  await read(tradeBookKey(PRIMARY), { data: { result: trades } });
  stream.updatedOrder(order({ OrderStatus: 'Filled', LeavesQuantity: 0, CumulativeQuantity: 130 }));
  expect(vi.mocked(retrySocketOrder).mock.calls.map(([, , , , kind]) => kind?.isExit)).toEqual([false]);
});

/** What has been copied, as "side kind quantity". */
const copiedParts = () =>
  vi
    .mocked(retrySocketOrder)
    .mock.calls.map(
      ([, { side, quantity }, , , kind]) => `${side} ${kind?.isExit ? 'exit' : 'entry'} ${quantity}`,
    );

describe('two outside orders of the primary, of which the second closes a part of the first', () => {
  const bought = { AppOrderID: 501, OrderStatus: 'Filled', LeavesQuantity: 0, CumulativeQuantity: 130 };
  const sold = { ...bought, AppOrderID: 502, OrderSide: 'SELL', OrderQuantity: 65, CumulativeQuantity: 65 };
  const trades = [trade(bought), trade({ ...sold, ExecutionID: 'T2', LastTradedQuantity: 65 })];

  it.each([
    ['in their order', [bought, sold], ['BUY entry 130', 'SELL exit 65']],
    ['the other way round', [sold, bought], ['SELL entry 65', 'BUY exit 65', 'BUY entry 65']],
  ])(
    'leave the family what they leave the primary when they are told of late and %s',
    (_, orders, expected) => {
      const stream = streamOf(PRIMARY);
      cache.setQueryData(positionsKey(PRIMARY), positions(0));
      for (const each of trades) stream.updatedTrade(each);
      for (const each of orders) stream.updatedOrder(order(each));
      expect(copiedParts()).toEqual(expected);
    },
  );
});

describe('an outside order of the primary closes at the family what has been copied before it', () => {
  const filled = (AppOrderID: number, OrderSide: 'BUY' | 'SELL', OrderQuantity: number) =>
    order({ AppOrderID, OrderSide, OrderQuantity, OrderStatus: 'Filled', CumulativeQuantity: OrderQuantity });
  const part = { AppOrderID: 501, OrderSide: 'SELL', LastTradedQuantity: 65, OrderStatus: 'PartiallyFilled' };

  it('and not what another one has filled in part', () => {
    const stream = streamOf(PRIMARY);
    cache.setQueryData(positionsKey(PRIMARY), positions(0));
    stream.updatedTrade(trade(part));
    stream.updatedOrder(filled(502, 'BUY', 65));
    stream.updatedTrade(trade({ AppOrderID: 502, ExecutionID: 'T2', LastTradedQuantity: 65 }));
    stream.updatedTrade(trade({ ...part, ExecutionID: 'T3' }));
    stream.updatedOrder(filled(501, 'SELL', 130));
    expect(copiedParts()).toEqual(['BUY entry 65', 'SELL exit 65', 'SELL entry 65']);
  });

  it('though their trades are told of later', () => {
    const stream = streamOf(PRIMARY);
    cache.setQueryData(positionsKey(PRIMARY), positions(0));
    stream.updatedOrder(filled(501, 'BUY', 130));
    stream.updatedOrder(filled(502, 'SELL', 195));
    stream.updatedOrder(filled(503, 'SELL', 65));
    expect(copiedParts()).toEqual(['BUY entry 130', 'SELL exit 130', 'SELL entry 65', 'SELL entry 65']);
  });
});

it.each(['in time', 'late'])(
  'places an exit of an earlier page again as an exit, with the order book read %s',
  async (when) => {
    const left = order({ OrderPrice: 0, OrderUniqueIdentifier: 'PV' });
    const readOrders = (queryFn: () => unknown) =>
      cache.fetchQuery({ queryKey: orderBookKey(PRIMARY), queryFn, retry: false }).catch(() => {});
    page.refetch.orderBook = () => readOrders(() => ({ data: { result: [left] } }));
    const position = { tradingSymbol: CALL, netQuantity: -130 } as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(PRIMARY), { data: [position] });
    const stream = streamOf(PRIMARY);
    stream.awaitDay();
    await (when === 'late' ? readOrders(() => Promise.reject(new Error('down'))) : page.refetch.orderBook());
    void stream.joined();
    await vi.advanceTimersByTimeAsync(1000);
    stream.updatedOrder({ ...left, OrderStatus: 'Rejected' });
    await vi.advanceTimersByTimeAsync(5000);
    expect(copiedParts()).toEqual(['BUY exit 130']);
  },
);

it('does not add a fill to positions that may hold it already, but reads both books', async () => {
  const stream = streamOf(FAMILY);
  const quantity = () => cache.getQueryData(positionsKey(FAMILY))?.data;
  await read(positionsKey(FAMILY), positions(0));
  await read(tradeBookKey(FAMILY), { data: { result: [] } });
  // Only the positions are read, and the fill's event comes after them.
  await read(positionsKey(FAMILY), positions(130));
  stream.updatedTrade(trade({}));
  expect(quantity()).toEqual(positions(130).data);
  vi.advanceTimersByTime(0);
  expect(page.refetch.positions).toHaveBeenCalled();
  expect(page.refetch.tradeBook).toHaveBeenCalled();
  // If a reading has not changed the positions, they do not include the next fill yet.
  await read(positionsKey(FAMILY), positions(130));
  stream.updatedTrade(trade({ ExecutionID: 'T2', AppOrderID: 501 }));
  expect(quantity()).toMatchObject(positions(260, [260, 0]).data);
});

it('shows a burst of fills with their events, and asks for the trade book a few times a second', async () => {
  const stream = streamOf(FAMILY);
  const fills: object[] = [];
  const tradeBook = vi.fn(() => ({ data: { result: [...fills] } }));
  const slowly = (queryKey: readonly unknown[], answer: () => unknown) => {
    const queryFn = async () => {
      await pause(100);
      const body = answer();
      return pause(100).then(() => body);
    };
    return new QueryObserver<unknown>(cache, { queryKey, queryFn, enabled: false }).refetch;
  };
  page.refetch.positions = slowly(positionsKey(FAMILY), () => positions(65 * fills.length));
  page.refetch.tradeBook = slowly(tradeBookKey(FAMILY), tradeBook);
  await read(positionsKey(FAMILY), positions(0));
  await read(tradeBookKey(FAMILY), { data: { result: [] } });
  // From now on the positions are ahead of the trade book, and both are ahead of the events.
  vi.advanceTimersByTime(30);
  void page.refetch.positions();
  const shown: boolean[] = [];
  for (let count = 1; count <= 25; count++) {
    const fill = trade({ ExecutionID: `T${count}`, AppOrderID: 500 + count, LastTradedQuantity: 65 });
    fills.push(fill);
    setTimeout(() => {
      stream.updatedTrade(fill);
      const held = cache.getQueryData(positionsKey(FAMILY)) as ReturnType<typeof positions>;
      shown.push(held.data.result.positionList[0]!.Quantity >= 65 * count);
    }, 300);
    await vi.advanceTimersByTimeAsync(40);
  }
  await vi.advanceTimersByTimeAsync(300);
  expect(shown).toEqual(Array(25).fill(true));
  expect(tradeBook.mock.calls.length).toBeLessThan(8);
  stream.end();
});

it('reads the books after a reconnect until they have come, and names then what was missed', async () => {
  const book = orderBookKey(PRIMARY);
  const stream = streamOf(PRIMARY);
  cache.setQueryData(brokerAccountsKey, {
    data: [PRIMARY, FAMILY].map((id) => ({ id, copyTradeStatus: 1 }) as BrokerAccount),
  });
  stream.awaitDay();
  await read(book, { data: { result: [] } });
  let failures = 2;
  const answer = (queryKey: readonly unknown[], body: object) => () =>
    cache
      .fetchQuery({
        queryKey,
        queryFn: () => (failures > 0 ? Promise.reject(new Error('away')) : body),
        retry: false,
      })
      .catch(() => {});
  const missed = order({ OrderStatus: 'Filled', LeavesQuantity: 0 });
  vi.mocked(page.refetch.orderBook).mockImplementation(answer(book, { data: { result: [missed] } }));
  vi.mocked(page.refetch.positions).mockImplementation(answer(positionsKey(PRIMARY), positions(130)));
  vi.mocked(page.refetch.tradeBook).mockImplementation(
    answer(tradeBookKey(PRIMARY), { data: { result: [] } }),
  );
  void stream.joined();
  await vi.advanceTimersByTimeAsync(3000);
  expect(enqueueSnackbar).not.toHaveBeenCalled();
  failures = 0;
  await vi.advanceTimersByTimeAsync(2000);
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toBe(
    `BUY 130 ${CALL}: not copied to the family accounts`,
  );
  expect(cache.getQueryData(positionsKey(PRIMARY))).toEqual(positions(130));
  const count = vi.mocked(page.refetch.positions).mock.calls.length;
  await vi.advanceTimersByTimeAsync(60_000);
  // The broker may have been behind when he answered.
  expect(page.refetch.positions).toHaveBeenCalledTimes(count + 1);
});

it('never places a rejected outside order of the primary again', () => {
  streamOf(PRIMARY).updatedOrder(order({ OrderStatus: 'Rejected' }));
  vi.advanceTimersByTime(5000);
  expect(placed()).toEqual([]);
});

it('copies the program’s own orders where the user wants it, and later where the user wants that', () => {
  const filled = (AppOrderID: number) =>
    order({ AppOrderID, OrderStatus: 'Filled', OrderUniqueIdentifier: 'PV' });
  streamOf(PRIMARY).updatedOrder(filled(1));
  // The placement core knows of no copies at this kind of broker, and has placed the order on the family itself.
  streamOf(PRIMARY, {}, { isDirectCopy: 1, brokerName: 'Kotak' }).updatedOrder(filled(2));
  const stream = streamOf(PRIMARY, { copyDelay: 500 }, { isDirectCopy: 1 });
  // The family has the earlier orders already, so their repeated events copy nothing.
  for (const id of [1, 2, 3]) stream.updatedOrder(filled(id));
  vi.advanceTimersByTime(499);
  expect(placed()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(placed()).toEqual(['PV 130 family']);
});

it('copies what an earlier page has left at the primary by what it closes there', async () => {
  const stream = streamOf(PRIMARY, {}, { isDirectCopy: 1 });
  await read(positionsKey(PRIMARY), positions(-130));
  const filled = { OrderStatus: 'Filled', CumulativeQuantity: 130, OrderUniqueIdentifier: 'PV' };
  stream.updatedOrder(order(filled));
  expect(copiedParts()).toEqual(['BUY exit 130']);
});

it('places what a rejection has left again after a second, once', () => {
  const stream = streamOf(FAMILY);
  const rejected = order({ OrderStatus: 'Rejected', LeavesQuantity: 65 });
  stream.updatedOrder(rejected);
  stream.updatedOrder(rejected);
  vi.advanceTimersByTime(999);
  expect(placed()).toEqual([]);
  vi.advanceTimersByTime(60_000);
  stream.updatedOrder(rejected);
  vi.advanceTimersByTime(60_000);
  expect(placed()).toEqual(['PV R1 65']);
});

it.each([
  { exit: 'a safe exit', account: FAMILY, begin: () => stopOrders(cache, FAMILY) },
  {
    exit: 'an exit of everything',
    account: PRIMARY,
    begin: () => {
      const entries = sideOrdersOf(cache, PRIMARY, CALL, 'BUY');
      entries.add({ quantity: 130 }).answered('500');
      entries.callOffEntries();
    },
  },
])('after $exit names the reason of a rejection, and places no entry again', ({ account, begin }) => {
  begin();
  const rejected = { OrderStatus: 'Rejected', CancelRejectReason: 'No margin', OrderUniqueIdentifier: 'PV' };
  streamOf(account).updatedOrder(order(rejected));
  vi.advanceTimersByTime(5000);
  expect(placed()).toEqual([]);
  const text = `Order rejected for ${CALL}, reason: No margin`;
  // With the account in its key, the same words of another account do not count as its double.
  expect(vi.mocked(enqueueSnackbar).mock.lastCall).toEqual([
    text,
    expect.objectContaining({ key: expect.stringContaining(` ${account} ${CALL}`) }),
  ]);
});

it('places a later entry again, also where its rejection is heard before its answer', () => {
  const entries = sideOrdersOf(cache, PRIMARY, CALL, 'BUY');
  entries.callOffEntries();
  vi.advanceTimersByTime(1);
  entries.add({ quantity: 130 });
  streamOf(PRIMARY).updatedOrder(order({ OrderStatus: 'Rejected', OrderUniqueIdentifier: 'PV' }));
  vi.advanceTimersByTime(1000);
  expect(placed()).toEqual(['PV R1 130']);
});

it('places no real order on paper', () => {
  const stream = streamOf(FAMILY);
  stream.updatedOrder(order({ OrderStatus: 'Rejected' }));
  cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
  vi.advanceTimersByTime(5000);
  expect(placed()).toEqual([]);
});

it('holds off reconciling and the engines on every event, and does no more for another product', () => {
  const stream = streamOf(PRIMARY);
  vi.spyOn(console, 'error').mockReturnValue();
  const restarts = ['no JSON', order({ ProductType: 'MIS', OrderStatus: 'Filled' })].map((message) => {
    cache.setQueryData(reconcileIsResetKey, false);
    stream.updatedOrder(message);
    expect(cache.getQueryData(reconcileIsResetKey)).toBe(true);
    return cache.getQueryData(reconcileIsResetNowKey);
  });
  expect(restarts).toEqual([true, false]);
  expect(page.holdEngines).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(60_000);
  expect(placed()).toEqual([]);
  expect(page.refetch.orderBook).not.toHaveBeenCalled();
});

it('keeps the record of a stop loss that the exchange refuses, and says so once', () => {
  const refused = order({
    OrderStatus: 'Cancelled',
    OrderType: 'StopLimit',
    OrderStopPrice: 45,
    OrderUniqueIdentifier: 'PV SL',
    CancelRejectReason: 'The price is out of the current execution range',
  });
  const key = slTargetKey('sl', 41_001);
  const stream = streamOf(PRIMARY);
  cache.setQueryData(key, { data: { value: '45' } });
  stream.updatedOrder(refused);
  stream.updatedOrder(refused);
  expect(cache.getQueryData(key)).toEqual({ data: { value: '45' } });
  expect(enqueueSnackbar).toHaveBeenCalledExactlyOnceWith('SL Limit Exceeded', {
    variant: 'error',
    brokerId: 'account 1',
  });
});

it('answers a trade once, and adds it to the positions only if they do not hold it yet', () => {
  const stream = streamOf(FAMILY);
  const trade = (ExecutionID: string) =>
    order({
      AppOrderID: ExecutionID,
      ExecutionID,
      OrderUniqueIdentifier: 'PV PC 24400',
      LastTradedQuantity: 65,
      LastTradedPrice: 100,
    });
  cache.setQueryData(positionsKey(FAMILY), positions(65));
  cache.setQueryData(tradeBookKey(FAMILY), { data: { result: [trade('late')] } });
  for (const id of ['new', 'late', 'new']) stream.updatedTrade(trade(id));
  expect(cache.getQueryData(positionsKey(FAMILY))?.data).toMatchObject(positions(130).data);
  expect(page.sell).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(3000);
  expect(page.syncStopOrders).not.toHaveBeenCalled();
  expect(page.refetch.positions).toHaveBeenCalledOnce();
  expect(page.refetch.tradeBook).toHaveBeenCalledOnce();
});

it('moves a position that a stop order has closed onto no hedge, and says so', () => {
  const hedge = { tradingSymbol: CALL.replace('24500', '24550'), netQuantity: 130 } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(PRIMARY), { data: [hedge] });
  streamOf(PRIMARY).updatedTrade(trade({ OrderUniqueIdentifier: 'PV SLA1' }));
  expect(page.sell).not.toHaveBeenCalled();
  expect(enqueueSnackbar).toHaveBeenCalledWith(
    expect.stringContaining(`would have closed your ${hedge.tradingSymbol} and was not moved there`),
    expect.anything(),
  );
});

it('counts a trade once that has taken the place of several of its order in the trade book', async () => {
  const stream = streamOf(FAMILY);
  const part = (ExecutionID: string, LastTradedQuantity: number) =>
    trade({ ExecutionID, LastTradedQuantity });
  await read(tradeBookKey(FAMILY), { data: { result: [part('1', 65), part('2', 65)] } });
  cache.setQueryData(positionsKey(FAMILY), positions(130));
  stream.updatedTrade(part('3', 520));
  await read(positionsKey(FAMILY), positions(715));
  stream.updatedTrade({ ...part('4', 65), AppOrderID: 501 });
  expect(cache.getQueryData(positionsKey(FAMILY))?.data).toMatchObject(positions(715).data);
});

it('counts a listed trade once, also where a later one of its order is told of first', async () => {
  const stream = streamOf(FAMILY);
  await read(tradeBookKey(FAMILY), {
    data: { result: [trade({ ExecutionID: '1', LastTradedQuantity: 65 })] },
  });
  cache.setQueryData(positionsKey(FAMILY), positions(65));
  for (const ExecutionID of ['2', '1']) stream.updatedTrade(trade({ ExecutionID, LastTradedQuantity: 65 }));
  expect(cache.getQueryData(positionsKey(FAMILY))?.data).toMatchObject(positions(130).data);
});

it('keeps a fill that comes while the positions are being read', async () => {
  const held = (Quantity: number) => ({
    data: { result: { positionList: [{ TradingSymbol: CALL, Quantity }] } },
  });
  const key = positionsKey(FAMILY);
  const stream = streamOf(FAMILY);
  cache.setQueryData(key, held(0));
  const reading = cache.fetchQuery({
    queryKey: key,
    queryFn: () => new Promise((answer) => setTimeout(() => answer(held(0)), 100)),
  });
  stream.updatedTrade(order({ ExecutionID: '1', LastTradedQuantity: 65, LastTradedPrice: 100 }));
  await vi.advanceTimersByTimeAsync(200);
  await reading;
  expect(cache.getQueryData(key)).toMatchObject(held(65));
});
