import { QueryClient, QueryObserver } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { orderBookKey, tradeBookKey } from '../../execution';
import { retrySocketOrder } from '../../execution/reports';
import { sideOrdersOf } from '../../execution/underway';
import {
  type BrokerAccount,
  brokerAccountsKey,
  pause,
  positionsStoryKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { type BrokerRow, numberIn } from '../brokerRows';
import { registerFailedPriceRuleHandler } from '../failedPriceRules';
import { positionsKey } from '../keys';
import { cancelOrder, modifyOrder } from '../orderChanges';
import { positionsFormats } from '../positions/table';
import { angelOneFormat } from '../streams/angelOneFormat';
import { greekFormat } from '../streams/greekFormat';
import { kambalaFormat } from '../streams/kambalaFormat';
import { getKambalaWsUrl } from '../streams/kambalaRequests';
import { kotakFormat } from '../streams/kotakFormat';
import { multiTradeFormat } from '../streams/multiTradeFormat';
import { upstoxFormat } from '../streams/upstoxFormat';
import { xtsFormat } from '../streams/xtsFormat';
import { zerodhaFormat } from '../streams/zerodhaFormat';
import { parseZerodhaTickPackets } from '../streams/zerodhaPackets';
import { memoryOf } from './memory';
import { OrderStream, type StreamPage } from './orderStream';

const CALL = 'NIFTY 18AUG2026 CE 24500';
/** Every broker lists this one option, under the id 41 and as "CALL". */
const list = vi.hoisted(() => ({
  byId: (id: string) => (Number(id) === 41 ? { name: 'NIFTY', instrument_type: 'CE' } : undefined),
  byBrokerSymbol: (symbol: string) => (symbol === 'CALL' ? {} : undefined),
  bySymbol: () => undefined,
  symbolOf: () => 'NIFTY 18AUG2026 CE 24500',
  idOf: () => 41,
}));

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../execution/reports', async (original) => ({
  ...(await original<object>()),
  announceSocketOrder: (...[, , , kind]: object[]) => ({ ...kind, withdraw: () => {} }),
  retrySocketOrder: vi.fn(async () => {}),
}));
vi.mock('../../execution/page', async (original) => ({
  ...(await original<object>()),
  notifyThrottled: (text: string) => enqueueSnackbar(`throttled: ${text}`),
}));
vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  loadedInstruments: () => ({ zerodhaInstruments: list, kambalaInstruments: list, greekInstruments: list }),
  getInstrumentData: async () => ({}),
  getExchangeId: async () => 41,
  instrumentsOf: () => list,
}));
vi.mock('../orderChanges', () => ({
  modifyOrder: vi.fn(async () => {}),
  cancelOrder: vi.fn(async () => {}),
  cancelledBy: () => undefined,
}));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn(), logWarn: vi.fn() }));

const formats = {
  xts: xtsFormat,
  Zerodha: zerodhaFormat,
  multitrade: multiTradeFormat,
  Upstox: upstoxFormat,
  Kotak: kotakFormat,
  AngleOne: angelOneFormat,
  Greek: greekFormat,
  Kambala: kambalaFormat,
};
type Kind = keyof typeof formats;

/** A buy of 150 of the one option, tagged "PV", in each broker's words. */
const plain = {
  order_id: '7',
  instrument_token: 41,
  tradingsymbol: 'CALL',
  transaction_type: 'BUY',
  tag: 'PV',
};
const rows: Record<Kind, BrokerRow> = {
  xts: { TradingSymbol: CALL, ProductType: 'NRML', OrderSide: 'BUY' },
  Zerodha: { ...plain, product: 'NRML', quantity: 150 },
  multitrade: { ...plain, parent_order_id: '8', exchange_order_id: '9', product: 'CNC', quantity: '150' },
  Upstox: { ...plain, quantity: 150 },
  Kotak: { nOrdNo: '7', tok: '41', trdSym: 'CALL', trnsTp: 'B', prod: 'NRML', qty: 150, strategyCode: 'PV' },
  AngleOne: {
    ...{ orderid: '7', symboltoken: '41', tradingsymbol: 'CALL', transactiontype: 'BUY' },
    ...{ producttype: 'CARRYFORWARD', quantity: '150', ordertag: 'PV' },
  },
  Greek: {
    ...{ gorderid: '7', eorderid: '9', symbol: 'NIFTY 18AUG26 CE 24500', tradeSymbol: 'NIFTY', gtoken: '41' },
    ...{ side: 1, qty: 150, pending_qty: 150, userTag: 'PV' },
  },
  Kambala: { norenordno: '7', tsym: 'CALL', trantype: 'B', prd: 'M', qty: '150', remarks: 'PV' },
};

/** Lets a stream that has just begun read the books as they are. */
const readDay = async (stream: OrderStream) => {
  stream.awaitDay();
  for (const queryKey of [orderBookKey(1), tradeBookKey(1)]) {
    const book = cache.getQueryData(queryKey) ?? { data: { data: [] } };
    await cache.fetchQuery<object>({ queryKey, queryFn: () => book });
  }
};

let cache: QueryClient;
let page: StreamPage;

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers();
  cache = new QueryClient();
  page = {
    cache,
    latency: { getTimestamp: () => undefined, setTimestamp: () => {} } as never,
    ...{ holdEngines: vi.fn(), sell: vi.fn(), buy: vi.fn(), syncStopOrders: vi.fn() },
    refetch: { orderBook: vi.fn(), tradeBook: vi.fn(), positions: vi.fn(), balance: vi.fn() },
  };
});
afterEach(() => vi.useRealTimers());

/** The primary's stream. The fields of an event are laid over the row that its kind of broker has in `rows`. */
const streamOf = (kind: Kind, { settings = {} as UserSettings, family = 0, isDirectCopy = 0 } = {}) => {
  const account = { id: 1, brokerName: kind, tag: 'Main', isDirectCopy } as BrokerAccount;
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: [account, { ...account, id: 2, copyTradeStatus: family }] });
  cache.setQueryData(primaryBrokerKey, account);
  const stream = new OrderStream(account, formats[kind], page);
  return {
    stream,
    order: (fields: BrokerRow) => stream.updatedOrder({ ...rows[kind], ...fields }),
    trade: (fields: BrokerRow) => stream.updatedTrade({ ...rows[kind], ...fields }),
  };
};

/** What went to the placement core, as "tag quantity family". */
const placed = () =>
  vi.mocked(retrySocketOrder).mock.calls.map(([, { tag, quantity, tradingSymbol }, , onFamily]) => {
    expect(tradingSymbol).toBe(CALL);
    return [tag, quantity, onFamily && 'family'].filter(Boolean).join(' ');
  });
const notices = () => vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => text);
const refetched = () =>
  Object.keys(page.refetch).filter((book) => vi.mocked(page.refetch[book as 'balance']).mock.calls.length);

const ANSWER_MS = 420;
/** Reads a book that the broker is slow to answer. */
const slowly = (queryKey: readonly unknown[], data: unknown) => {
  const queryFn = () => pause(ANSWER_MS).then(() => ({ data }));
  return new QueryObserver<unknown>(cache, { queryKey, queryFn, enabled: false }).refetch;
};

const rejected = (name: string) => `Order rejected for ${name}, reason: why`;
const canceled = (name: string, reason = 'why') => `Order canceled for ${name}, reason: ${reason}`;
const why = { status_message: 'why', rejRsn: 'why', text: 'why', reason: 'why' };

it.each<[Kind, BrokerRow, placed: string[], notices: string[]]>([
  ['Zerodha', { status: 'REJECTED', filled_quantity: 75 }, ['PV R1 75'], []],
  ['Zerodha', { status: 'REJECTED', filled_quantity: 150 }, [], []],
  ['Zerodha', { status: 'REJECTED', tag: 'PV R2' }, [], [`throttled: ${rejected('CALL')}`]],
  ['Zerodha', { status: 'REJECTED', trigger_price: 80 }, [], [`throttled: ${rejected('CALL')}`]],
  ['Zerodha', { status: 'REJECTED', product: 'MIS' }, [], []],
  ['Zerodha', { status: 'CANCELLED', status_message: 'self trade' }, [], [canceled('CALL', 'self trade')]],
  ['Zerodha', { status: 'COMPLETE', tag: null }, ['PV 150 family'], []],
  [
    'Zerodha',
    { status: 'COMPLETE', tag: null, instrument_token: 5, tradingsymbol: 'NEW' },
    [],
    ['Main: NEW is not in the instrument list and was not copied'],
  ],
  ['multitrade', { status: 'Reject', filled_quantity: '75' }, ['PV R1 75'], [`throttled: ${rejected(CALL)}`]],
  [
    'multitrade',
    { status: 'Cancel', status_message: 'SELF' },
    ['PV R1 150'],
    [`throttled: ${canceled(CALL, 'SELF')}`],
  ],
  ['multitrade', { status: 'Execute', tag: 'PVX' }, [], []],
  ['Upstox', { status: 'rejected' }, [], [`Order rejected, reason: why (${CALL})`]],
  ['Upstox', { status: 'complete', tag: null }, [], []],
  ['Kotak', { ordSt: 'rejected', fldQty: 75 }, ['PV R1 75'], []],
  ['Kotak', { ordSt: 'complete', strategyCode: '', GuiOrdId: 'G7' }, ['PV 150 family'], []],
  ['Kotak', { ordSt: 'complete', strategyCode: '' }, [], []],
  ['Kotak', { ordSt: 'rejected', strategyCode: '' }, [], [`throttled: ${rejected('CALL')}`]],
  ['AngleOne', { status: 'rejected' }, [], [rejected('CALL')]],
  ['AngleOne', { status: 'cancelled', text: '' }, [], []],
  ['Greek', { order_status: 'RMS Rejected', userTag: '' }, ['PV R1 150'], [`throttled: ${rejected(CALL)}`]],
  ['Greek', { order_status: 'Cancel' }, [], [`throttled: ${canceled('NIFTY')}`]],
  ['Kambala', { status: 'REJECTED', pending_quantity: '0' }, ['PV R1 150'], [`throttled: ${rejected(CALL)}`]],
  ['Kambala', { status: 'REJECTED', fillshares: '150' }, [], [`throttled: ${rejected(CALL)}`]],
  ['Kambala', { status: 'REJECTED', remarks: '' }, [], [`throttled: ${rejected(CALL)}`]],
  ['Kambala', { status: 'REJECTED', trgprc: '80' }, [], [`throttled: ${rejected(CALL)}`]],
  [
    'Kambala',
    { status: 'OPEN', reporttype: 'Fill', flid: '1', flqty: '75', remarks: '' },
    ['PV 75 family'],
    [],
  ],
  ['Kambala', { status: 'OPEN', reporttype: 'Fill', flid: '1', flqty: '75', remarks: '', prd: 'I' }, [], []],
])('%s answers %j once', async (kind, fields, orders, texts) => {
  const { order } = streamOf(kind);
  for (let time = 0; time < 2; time++) {
    order({ ...why, ...fields });
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect([placed(), notices()]).toEqual([orders, texts]);
});

it('leaves a rejected order alone that may be one of the day before', async () => {
  const { order } = streamOf('Zerodha');
  await vi.advanceTimersByTimeAsync(24 * 3_600_000);
  order({ ...why, status: 'REJECTED' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect([placed(), notices()]).toEqual([[], [`throttled: ${rejected('CALL')}`]]);
});

it('copies every fill of a Kambala primary after the delay where the user wants own orders copied', () => {
  const { order } = streamOf('Kambala', { settings: { copyDelay: 500 }, isDirectCopy: 1 });
  order({ status: 'OPEN', reporttype: 'Fill', flid: '1', flqty: '75' });
  expect(cache.getQueryData(orderBookKey(1))?.data).toMatchObject([{ qty: '150' }]);
  expect(cache.getQueryData(tradeBookKey(1))).toBeUndefined();
  vi.advanceTimersByTime(499);
  expect(placed()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(placed()).toEqual(['PV 75 family']);
});

it.each([true, false])(
  'copies a part of a Kambala primary’s order as what the whole is, before its answer (exit: %s)',
  (isExit) => {
    const { order } = streamOf('Kambala', { isDirectCopy: 1 });
    const sum = sideOrdersOf(cache, 1, CALL, 'BUY');
    sum.add({ quantity: 75, isExit: !isExit }).answered('');
    sum.add({ quantity: 150, isExit });
    order({ status: 'OPEN', reporttype: 'Fill', flid: '1', flqty: '75' });
    expect(vi.mocked(retrySocketOrder).mock.calls.map(([, , , , kind]) => kind?.isExit)).toEqual([isExit]);
  },
);

it.each([
  [
    ['Executed', 'Executed'],
    [75, 75],
  ],
  [['Pending', 'Executed'], [150]],
  [
    ['Executed', 'Pending'],
    [75, 75],
  ],
  [['Pending'], []],
])('copies the halves of an outside order at Greek that come as %j as %j', (statuses, quantities) => {
  const { trade } = streamOf('Greek');
  for (const [part, order_status] of statuses.entries()) {
    trade({ tradeid: part + 1, traded_qty: 75, order_status, userTag: '' });
  }
  expect(placed()).toEqual(quantities.map((quantity) => `PV ${quantity} family`));
});

describe('an outside order of the primary that is filled in parts', () => {
  const notCopied = (quantity: number) => `BUY ${quantity} ${CALL}: not copied to the family accounts`;
  const half = (tradeid: number, order_status: string) => ({
    tradeid,
    traded_qty: 75,
    order_status,
    userTag: '',
  });
  const halves = [half(1, 'Pending'), half(2, 'Executed')];
  const listAsTraded = () =>
    cache.setQueryData(tradeBookKey(1), {
      data: { data: [{ ...rows.Greek, userTag: '', order_status: 'Traded' }] },
    });

  it('is not copied at Greek when it was filled before the page began', async () => {
    listAsTraded();
    const { stream, trade } = streamOf('Greek', { family: 1 });
    await readDay(stream);
    halves.forEach(trade);
    vi.advanceTimersByTime(60_000);
    expect([placed(), notices()]).toEqual([[], []]);
  });

  it.each([
    ['still open', { order_status: 'Pending', pending_qty: 75 }, [75]],
    ['cancelled', { order_status: 'Cancelled', pending_qty: 0 }, []],
  ])(
    'has at Greek no second follow-up for the half of an order that was %s at a reload',
    async (_, row, sold) => {
      cache.setQueryData(tradeBookKey(1), { data: { data: [{ ...rows.Greek, ...row }] } });
      const { stream, trade } = streamOf('Greek');
      await readDay(stream);
      trade({ ...halves[0], userTag: 'PV PC 24400', pending_qty: 75 });
      if (row.pending_qty) trade({ ...halves[1], userTag: 'PV PC 24400', pending_qty: 0 });
      expect(vi.mocked(page.sell).mock.calls.map(([order]) => order.orderQuantity)).toEqual(sold);
    },
  );

  it('is named at Greek as far as it was not heard, and not copied by a replay', () => {
    const { trade } = streamOf('Greek', { family: 1 });
    trade(halves[1]!);
    listAsTraded();
    vi.advanceTimersByTime(60_000);
    halves.forEach(trade);
    expect([placed(), notices()]).toEqual([['PV 75 family'], [notCopied(75)]]);
  });

  it.each<[Kind, BrokerRow]>([
    ['Zerodha', { status: 'CANCELLED', tag: null, filled_quantity: 75 }],
    ['Greek', { order_status: 'Cancel', userTag: '' }],
  ])('is named at %s when its rest is cancelled', (kind, fields) => {
    const { order, trade } = streamOf(kind, { family: 1 });
    trade(halves[0]!);
    order(fields);
    order(fields);
    expect([placed(), notices()]).toEqual([[], [notCopied(75)]]);
  });

  it('is copied at Greek where it is told after the cancellation of the rest', () => {
    const { order, trade } = streamOf('Greek', { family: 1 });
    order({ order_status: 'Cancel', userTag: '' });
    trade(halves[0]!);
    expect([placed(), notices()]).toEqual([['PV 75 family'], []]);
  });
});

describe('the positions after a fill', () => {
  const bodies: Partial<Record<Kind, (held: BrokerRow[]) => unknown>> = {
    xts: (positionList) => ({ result: { positionList } }),
    Zerodha: (net) => ({ data: { net, day: net } }),
    Kambala: (held) => held,
  };
  const bodyOf = (kind: Kind, held: BrokerRow[]) => bodies[kind]?.(held) ?? { data: held };
  const complete = { status: 'COMPLETE', filled_quantity: 75, average_price: 100 };
  const angel = { status: 'complete', filledshares: '75', averageprice: 100 };

  it.each<[Kind, 'order' | 'trade', fill: BrokerRow, before: BrokerRow | undefined, after: BrokerRow]>([
    [
      'xts',
      'trade',
      { ExecutionID: '1', OrderSide: 'SELL', LastTradedQuantity: 50, LastTradedPrice: '110' },
      { TradingSymbol: CALL, OpenBuyQuantity: 50, BuyAmount: '5000.0000' },
      {
        BuyAveragePrice: 100,
        SellAveragePrice: 110,
        SellAmount: '5500.0000',
        Quantity: 0,
        NetValue: '500.0000',
      },
    ],
    [
      'Zerodha',
      'order',
      complete,
      { instrument_token: 41, sell_quantity: 75, sell_value: 9000, last_price: 110 },
      { buy_value: 7500, buy_price: 100, quantity: 0, average_price: 0, value: -1500, pnl: 1500, m2m: 1500 },
    ],
    [
      'Zerodha',
      'order',
      { ...complete, transaction_type: 'SELL', filled_quantity: 50, average_price: 120 },
      undefined,
      {
        quantity: -50,
        value: -6000,
        average_price: 120,
        sell_m2m: 6000,
        day_sell_quantity: 50,
        buy_value: 0,
      },
    ],
    [
      'multitrade',
      'trade',
      { trade_id: '1', quantity: '50', average_price: '100' },
      { security_id: '41', buy_qty: '50', buy_avg: '90' },
      { buy_qty: '100', buy_amount: '9500', buy_avg: '95', net_qty: '100' },
    ],
    [
      'AngleOne',
      'order',
      { ...angel, transactiontype: 'SELL' },
      { symboltoken: '41', buyqty: '75', buyamount: '7612.50', ltp: '99' },
      { sellamount: '7500.00', sellavgprice: '100.00', netqty: '0', netvalue: '112.50', pnl: '-112.50' },
    ],
    [
      'AngleOne',
      'order',
      angel,
      { symboltoken: '41', cfsellqty: '75', cfsellamount: '9000', ltp: '99' },
      { netqty: '0', pnl: '1500.00' },
    ],
    [
      'Kambala',
      'order',
      { status: 'COMPLETE', reporttype: 'Fill', flid: '1', flqty: '50', flprc: '120', trantype: 'S' },
      { tsym: 'CALL', daybuyqty: '50', daybuyamt: '5000.00', cfsellqty: '50', cfsellamt: '5500.00' },
      { daysellamt: '6000.00', totsellamt: '11500.00', netqty: '-50', netavgprc: '115.00', rpnl: '750.00' },
    ],
  ])('at %s (%#)', (kind, way, fill, before, after) => {
    const other = { note: 'another position' };
    cache.setQueryData(positionsKey(1), { data: bodyOf(kind, before ? [other, before] : [other]) });
    streamOf(kind)[way](fill);
    expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject(bodyOf(kind, [other, after]) as object);
  });

  const half = {
    Zerodha: { exchange: 'NFO', product: 'NRML', instrument_token: 41, buy_quantity: 75, quantity: 75 },
    AngleOne: {
      ...{ symbolname: 'NIFTY', exchange: 'NFO', instrumenttype: 'OPTIDX', producttype: 'CARRYFORWARD' },
      ...{ expirydate: '18AUG2026', strikeprice: '24500', tradingsymbol: 'NIFTY18AUG2624500CE' },
      ...{ symboltoken: '41', buyqty: '75', netqty: '75' },
    },
  };
  it.each([
    ['Zerodha', { ...complete, filled_quantity: 150 }, { order_id: '7', quantity: 75 }, { quantity: 150 }],
    ['AngleOne', { ...angel, filledshares: '150' }, { orderid: '7', fillsize: '75' }, { netqty: '150' }],
  ] as const)(
    'hold a whole order at %s, whether they are as late as the trade book or older',
    (kind, fill, trade, after) => {
      for (const before of [[half[kind]], []]) {
        cache.setQueryData(positionsKey(1), { data: bodyOf(kind, before) });
        cache.setQueryData(tradeBookKey(1), { data: { data: [trade] } });
        streamOf(kind).order({ ...fill, order_id: '7' });
        expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject(bodyOf(kind, [after]) as object);
        cache = page.cache = new QueryClient();
      }
    },
  );

  it('gain only the rest of an order whose first part an answer without the trades no longer lists', async () => {
    const read = (queryKey: readonly unknown[], data: unknown) =>
      cache.fetchQuery({ queryKey, queryFn: () => ({ data }) });
    const { order } = streamOf('AngleOne');
    await read(tradeBookKey(1), { data: [{ ...rows.AngleOne, orderid: '7', fillsize: '75' }] });
    await read(positionsKey(1), bodyOf('AngleOne', [half.AngleOne]));
    await read(tradeBookKey(1), { message: 'Access denied' });
    order({ ...angel, orderid: '7', filledshares: '150' });
    expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject(
      bodyOf('AngleOne', [{ netqty: '150' }]) as object,
    );
  });

  it.each<[Kind, intraday: BrokerRow, listed: BrokerRow, position: BrokerRow, trade: BrokerRow]>([
    [
      'multitrade',
      { order_id: '1', product: 'NRML', status: 'Execute' },
      { trade_id: '5', quantity: '75' },
      {
        ...{
          product: 'CNC',
          exchange: 'NSEFO',
          symbol: 'NIFTY',
          expiry_date: '18AUG2026',
          option_type: 'CE',
        },
        ...{ strike_price: '24500', security_id: '41', buy_qty: '75', net_qty: '75' },
      },
      { trade_id: '5', quantity: '75' },
    ],
    [
      'Kambala',
      { norenordno: '1', prd: 'I', status: 'COMPLETE', fillshares: '150' },
      { flid: '5', flqty: '75' },
      {
        tsym: 'CALL',
        exch: 'NFO',
        symname: 'NIFTY',
        cname: 'NIFTY CALL',
        prd: 'M',
        daybuyqty: '75',
        netqty: '75',
      },
      { reporttype: 'Fill', status: 'OPEN', fillshares: '75', flid: '5', flqty: '75' },
    ],
  ])('gain nothing at %s by an order of another product', (kind, intraday, listed, position, trade) => {
    const put = (key: readonly unknown[], row: BrokerRow) =>
      cache.setQueryData(key, { data: bodyOf(kind, [{ ...rows[kind], ...row }]) });
    put(orderBookKey(1), intraday);
    put(tradeBookKey(1), listed);
    cache.setQueryData(positionsKey(1), { data: bodyOf(kind, [position]) });
    streamOf(kind)[kind === 'Kambala' ? 'order' : 'trade'](trade);
    expect(cache.getQueryData(positionsKey(1))?.data).toEqual(bodyOf(kind, [position]));
  });

  it.each([75, 150])(
    'are read at once when the trade book has listed %s of 150 units after them',
    async (quantity) => {
      const read = (queryKey: readonly unknown[], data: unknown) =>
        cache.fetchQuery({ queryKey, queryFn: () => ({ data: { data } }) });
      const { order } = streamOf('Zerodha');
      await read(positionsKey(1), { net: [], day: [] });
      vi.advanceTimersByTime(100);
      await read(tradeBookKey(1), [{ order_id: '7', quantity }]);
      order({ ...complete, filled_quantity: 150 });
      vi.advanceTimersByTime(0);
      expect(page.refetch.positions).toHaveBeenCalledOnce();
    },
  );

  it('lack nothing once they hold a fill, though multitrade calls the order otherwise in its trades', () => {
    const order = { ...rows.multitrade, status: 'Execute', filled_quantity: '150' };
    cache.setQueryData(orderBookKey(1), { data: { data: [order] } });
    streamOf('multitrade').trade({ trade_id: '1', quantity: '150', average_price: '100' });
    const contract = { symbol: 'NIFTY', expiry_date: '18AUG2026', option_type: 'CE', strike_price: '24500' };
    const lacks = (units: number) => {
      const held = {
        ...contract,
        exchange: 'NSEFO',
        product: 'CNC',
        security_id: '41',
        buy_qty: units,
        net_qty: units,
      };
      return memoryOf(cache, 1).lacksFill({ data: [held] }, CALL);
    };
    expect([75, 150].map(lacks)).toEqual([true, false]);
  });

  it('lack a fill for a minute at most: then it was annulled, or the position is one of another product', () => {
    const order = { ...rows.multitrade, status: 'Execute', filled_quantity: '150' };
    cache.setQueryData(orderBookKey(1), { data: { data: [order] } });
    streamOf('multitrade');
    const lacks = () => memoryOf(cache, 1).lacksFill({ data: [] }, CALL);
    expect(lacks()).toBe(true);
    vi.advanceTimersByTime(59_000);
    expect(lacks()).toBe(true);
    vi.advanceTimersByTime(1000);
    expect(lacks()).toBe(false);
  });

  it('do not gain a fill again that they have shown before anything else told of it', async () => {
    const read = (queryKey: readonly unknown[], data: unknown) =>
      cache.fetchQuery({ queryKey, queryFn: () => ({ data: { data } }) });
    const { order } = streamOf('Zerodha');
    await read(orderBookKey(1), []);
    vi.advanceTimersByTime(10_000);
    const held = { net: [{ ...half.Zerodha, buy_quantity: 150, quantity: 150 }] };
    await read(positionsKey(1), held);
    await read(tradeBookKey(1), [{ order_id: '7', quantity: 150 }]);
    order({ ...complete, filled_quantity: 150 });
    expect(cache.getQueryData(positionsKey(1))?.data).toEqual({ data: held });
  });

  it.each([
    ['gain a fill that the trade book has told of first', [{ ...rows.Zerodha, quantity: 75 }], 75],
    ['hold a fill that has fallen between the answers of two books', [], 150],
  ])('%s, beside what was carried in', async (_, trades, quantity) => {
    const read = (queryKey: readonly unknown[], data: unknown) =>
      cache.fetchQuery({ queryKey, queryFn: () => ({ data: { data } }) });
    const holding = (units: number) => ({ net: [{ ...half.Zerodha, buy_quantity: units, quantity: units }] });
    const { order } = streamOf('Zerodha');
    vi.advanceTimersByTime(10_000);
    await read(positionsKey(1), holding(75));
    await read(tradeBookKey(1), []);
    vi.advanceTimersByTime(5000);
    await read(tradeBookKey(1), trades);
    await read(positionsKey(1), holding(quantity));
    order({ ...complete, quantity: 75, filled_quantity: 75 });
    expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject({ data: holding(150) });
  });

  const xtsTrade = { ExchangeSegment: 'NSEFO', ExecutionID: '5', LastTradedQuantity: 75, LastTradedPrice: 9 };
  it.each([
    ['xts', 'trade', xtsTrade, { OpenBuyQuantity: 75 }],
    ['Zerodha', 'order', { ...complete, exchange: 'NFO', quantity: 75 }, { buy_quantity: 75 }],
  ] as const)(
    'hold a trade at %s that only the trade book has told of, and gain nothing by its event',
    async (kind, event, trade, after) => {
      const told = streamOf(kind);
      const readTrades = (listed: BrokerRow[]) =>
        cache.fetchQuery({
          queryKey: tradeBookKey(1),
          queryFn: () => ({ data: formats[kind].tradeBook.withRows(undefined, listed) }),
        });
      await readDay(told.stream);
      await readTrades([]);
      cache.setQueryData(positionsKey(1), { data: bodyOf(kind, []) });
      await readTrades([{ ...rows[kind], ...trade }]);
      const held = () => cache.getQueryData(positionsKey(1))?.data;
      expect(held()).toMatchObject(bodyOf(kind, [after]) as object);
      told[event](trade);
      expect(held()).toMatchObject(bodyOf(kind, [after]) as object);
    },
  );

  it('hold the part of an order at Greek that has been listed with them, and gain the next', async () => {
    const read = (queryKey: readonly unknown[], row: BrokerRow) =>
      cache.fetchQuery({ queryKey, queryFn: () => ({ data: { data: [row] } }) });
    const { trade } = streamOf('Greek');
    const option = { tradeSymbol: 'NIFTY', instrument: 'OPTIDX', description: 'NIFTY 18AUG26 CE 24500' };
    await read(positionsKey(1), { ...option, token: 41, buyQty: 75 });
    await read(tradeBookKey(1), { ...rows.Greek, order_status: 'Pending', pending_qty: 75 });
    const bought = () =>
      numberIn(positionsFormats.Greek.rowsOf(cache.getQueryData(positionsKey(1))?.data)?.[0]?.buyQty);
    const part = { gtoken: 41, traded_qty: 75, order_status: 'Pending' };
    trade({ ...part, tradeid: 1, pending_qty: 75 });
    expect(bought()).toBe(75);
    trade({ ...part, tradeid: 2, pending_qty: 0 });
    expect(bought()).toBe(150);
  });

  it('are read again when a fill breaks a reading off that was to bring an earlier one', async () => {
    const { order } = streamOf('Zerodha');
    cache.setQueryData(positionsKey(1), { data: bodyOf('Zerodha', []) });
    page.refetch.positions = slowly(positionsKey(1), bodyOf('Zerodha', [{ quantity: 300 }]));
    void slowly(tradeBookKey(1), { data: [{ order_id: '7', quantity: 150 }] })();
    await vi.advanceTimersByTimeAsync(ANSWER_MS - 1);
    void page.refetch.positions();
    await vi.advanceTimersByTimeAsync(1);
    for (const order_id of ['7', '8']) order({ ...complete, order_id, filled_quantity: 150 });
    await vi.advanceTimersByTimeAsync(ANSWER_MS + 50);
    expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject({ data: { net: [{ quantity: 300 }] } });
  });

  it.each([
    ['390', '520'],
    ['650', '650'],
  ])('of 520 units that have been read as sold, a message about %s leaves %s', (told, after) => {
    const position = { tok: '41', flBuyQty: '260', flSellQty: '520' };
    cache.setQueryData(positionsKey(1), { data: { data: [position] } });
    streamOf('Kotak').stream.updatedPosition({ ...rows.Kotak, flSellQty: told });
    expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject({ data: [{ flSellQty: after }] });
  });

  it('gain a fill at Upstox only with its price', () => {
    cache.setQueryData(positionsKey(1), { data: { data: [] } });
    const { order } = streamOf('Upstox');
    const filled = { status: 'complete', filled_quantity: 150 };
    order({ ...filled, order_id: '7' });
    expect(cache.getQueryData(positionsKey(1))?.data).toEqual({ data: [] });
    order({ ...filled, order_id: '8', average_price: 9 });
    expect(cache.getQueryData(positionsKey(1))?.data).toMatchObject({
      data: [{ quantity: 150, buy_price: 9 }],
    });
  });

  it('stay absent until they have been read', () => {
    streamOf('Kambala').order({ status: 'COMPLETE', reporttype: 'Fill', flid: '1', flqty: '50' });
    streamOf('Kotak').stream.updatedPosition(rows.Kotak);
    vi.advanceTimersByTime(600);
    expect(cache.getQueryData(positionsKey(1))).toBeUndefined();
    expect(page.refetch.positions).toHaveBeenCalledTimes(2);
  });

  it.each([
    ['Greek', { product: 0, tradeid: 1, traded_qty: 75 }, ['positions', 'balance']],
    ['multitrade', { product: 'NRML', trade_id: 1 }, []],
  ] as const)('are left as they are at %s for %j', (kind, fill, books) => {
    cache.setQueryData(positionsKey(1), { data: { data: [] } });
    streamOf(kind).trade(fill);
    vi.advanceTimersByTime(5000);
    expect(cache.getQueryData(positionsKey(1))?.data).toEqual({ data: [] });
    expect(cache.getQueryData(tradeBookKey(1))?.data).toMatchObject({ data: [fill] });
    expect(refetched()).toEqual(books);
  });
});

it('lets a slow broker tell the positions while orders go on changing', async () => {
  const { order } = streamOf('Upstox');
  cache.setQueryData(positionsKey(1), { data: 'old' });
  page.refetch.positions = slowly(positionsKey(1), 'new');
  for (let change = 0; change < 10; change++) {
    order({ status: 'open' });
    await vi.advanceTimersByTimeAsync(150);
  }
  expect(cache.getQueryData(positionsKey(1))).toEqual({ data: 'new' });
});

describe('the chase', () => {
  const settings = { open_order_type: 'Market Limit', market_limit_modify_count: 2 } as const;
  const open = { status: 'Pending', price: '100', pending_quantity: '150' };

  it('skips an order while its change is unanswered, and then moves it as it stands', async () => {
    const { stream, order } = streamOf('multitrade', { settings });
    const pass = async (fields: BrokerRow) => {
      order({ ...open, ...fields });
      stream.chaseMarketLimitOrders();
      await vi.advanceTimersByTimeAsync(1);
    };
    vi.mocked(modifyOrder).mockImplementationOnce(() => new Promise((answer) => setTimeout(answer, 100)));
    for (let message = 0; message < 9; message++) await pass(message < 8 ? {} : { price: '110' });
    await vi.advanceTimersByTimeAsync(100);
    const changes = vi.mocked(modifyOrder).mock.calls.map(([, change]) => change);
    expect(changes).toMatchObject(
      [110, 121].map((modifiedLimitPrice) => ({ appOrderID: '7', modifiedLimitPrice })),
    );
    expect(cancelOrder).not.toHaveBeenCalled();
    expect(notices()).toEqual([]);
    await pass({});
    expect(cancelOrder).toHaveBeenCalledExactlyOnceWith(expect.anything(), '7', 'unknown');
    expect(notices()).toEqual([`Main: BUY 150 ${CALL} was not filled and is being cancelled`]);
  });

  it.each([
    ['says nothing where its cancel is refused: it has filled', { isError: true, statusCode: 400 }, []],
    [
      'names an order whose cancel gets no answer',
      { isError: true },
      [`Main: BUY 150 ${CALL} was not filled and is being cancelled`],
    ],
  ])('%s', async (_, failure, named) => {
    const once = { ...settings, market_limit_modify_count: 1 };
    const { stream, order } = streamOf('multitrade', { settings: once });
    vi.mocked(cancelOrder).mockRejectedValueOnce(failure);
    for (const price of ['100', '110']) {
      order({ ...open, price });
      stream.chaseMarketLimitOrders();
      await vi.advanceTimersByTimeAsync(1);
    }
    expect(cancelOrder).toHaveBeenCalledOnce();
    expect(notices()).toEqual(named);
  });

  it('leaves an order alone that has ended, whatever its row said before or a late message says', async () => {
    cache.setQueryData(orderBookKey(1), { data: [{ ...rows.Kambala, status: 'OPEN', st_intrn: 'OPEN' }] });
    const { stream, order } = streamOf('Kambala', { settings });
    for (const status of ['COMPLETE', 'OPEN']) order({ status });
    stream.chaseMarketLimitOrders();
    await vi.advanceTimersByTimeAsync(1);
    expect(modifyOrder).not.toHaveBeenCalled();
  });
});

describe('a price rule whose exit has ended', () => {
  const rearm = vi.fn();
  const exit = (order_id: string, status: string, filled_quantity = 0) => ({
    ...{ order_id, status, filled_quantity, tag: 'PV PA 24600' },
  });
  beforeEach(() => registerFailedPriceRuleHandler(rearm));

  it.each<[string, boolean, BrokerRow[], family?: number, held?: number]>([
    ['rejected', true, [exit('1', 'open'), exit('1', 'rejected'), exit('1', 'open')]],
    ['cancelled in both slices', true, [exit('1', 'cancelled'), exit('2', 'rejected')]],
    ['still open in one slice', false, [exit('1', 'open'), exit('2', 'rejected')]],
    ['partly filled', false, [exit('1', 'cancelled', 75)]],
    ['rejected while another account copies', false, [exit('1', 'rejected')], 1],
    ['rejected when the position is gone', false, [exit('1', 'rejected')], 0, 0],
  ])('%s is armed again: %s', (_, isArmed, messages, family = 0, netQuantity = -150) => {
    cache.setQueryData(positionsStoryKey(1), { data: [{ instrumentId: 41, netQuantity } as never] });
    messages.forEach(streamOf('Upstox', { family }).order);
    vi.advanceTimersByTime(2999);
    expect(rearm).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(rearm.mock.calls).toEqual(isArmed ? [['PA', 41]] : []);
  });

  it('is not armed while a retry is unanswered', async () => {
    vi.mocked(retrySocketOrder).mockImplementationOnce(() => pause(9000).then(() => true));
    streamOf('Kotak').order({ ordSt: 'rejected', strategyCode: 'PV PC 24600' });
    await vi.advanceTimersByTimeAsync(12_999);
    expect(rearm).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(rearm).toHaveBeenCalledExactlyOnceWith('PC', 41);
  });
});

it('reads Zerodha’s prices by segment, and skips packets of another length and what a frame lacks', () => {
  const packet = (token: number, price: number, length = 8) => {
    const bytes = Buffer.alloc(2 + length);
    bytes.writeInt32BE(price, bytes.writeInt32BE(token, bytes.writeUInt16BE(length)));
    return bytes;
  };
  const packets = [
    packet(265, 2_450_035),
    packet(9, 1, 12),
    packet(1027, 123_456_789, 44),
    packet(774, 1_234_567),
  ];
  const frame = Buffer.concat([Buffer.of(0, 9), ...packets, packet(265, 1).subarray(0, 7)]);
  const read: number[][] = [];
  parseZerodhaTickPackets(new Uint8Array(frame).buffer, (...price) => read.push(price));
  expect(read).toEqual([
    [265, 24_500.35],
    [1027, 12.345_678_9],
    [774, 123.4567],
  ]);
});

it.each([
  ['https://noren.test/NorenWClientAPI', 'wss://noren.test/NorenWSAPI/'],
  ['http://noren.test:8080/x', 'ws://noren.test:8080/NorenWSAPI/'],
  ['noren.test', 'wss://noren.test/NorenWSAPI/'],
  ['http.noren.test/x', 'wss://http.noren.test/NorenWSAPI/'],
])('finds Kambala’s socket for %s', (InteractiveUrl, address) => {
  expect(getKambalaWsUrl({ InteractiveUrl } as BrokerAccount)).toBe(address);
});
