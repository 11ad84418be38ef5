// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, expect, it, vi } from 'vitest';
import { type OwedExit, owedExits } from '../execution/placement/owed/owedExits';
import { quoteKey } from '../marketdata';
import { type BrokerAccount, type BrokersAlias, primaryBrokerKey, userSettingsKey } from '../model';
import { askBroker } from '../shell/gateway/page';
import { logWarn } from '../shell/logging/page';
import { rowsIn } from './brokerAnswers';
import { memoryOf } from './duties/memory';
import { readPositions } from './freshReading';
import { positionsKey } from './keys';
import { cancellableIds, hasPendingOrders, ownPendingOrders } from './orderRows/openOrders';
import { heldOptions } from './positions/heldOptions';
import { fetchNewestPositions } from './positions/newestPositions';
import { positionsFormats } from './positions/table';

vi.mock('../shell/gateway/page');
vi.mock('../shell/logging/page', () => ({ logWarn: vi.fn() }));
afterEach(() => void vi.useRealTimers());

const readAtZerodha = () =>
  readPositions(new QueryClient(), { id: 2, brokerName: 'Zerodha' } as BrokerAccount);

it('does not take an account for flat while the instrument files are missing', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const net = [{ exchange: 'NFO', product: 'NRML', instrument_token: 1, quantity: -65 }];
  vi.mocked(askBroker).mockResolvedValue({ data: { status: 'success', data: { net } } });
  await expect(readAtZerodha()).rejects.toThrow('without the instrument list');
});

it('gives a silent broker ten seconds', async () => {
  vi.useFakeTimers();
  vi.mocked(askBroker).mockReturnValue(new Promise<never>(() => {}));
  const failed = vi.fn();
  readAtZerodha().catch(failed);
  await vi.advanceTimersByTimeAsync(9999);
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(failed).toHaveBeenCalled();
});

it('believes a broker that shows less once a minute has passed since the last trade', async () => {
  vi.useFakeTimers({ now: new Date('2026-08-10T10:00') });
  const TradingSymbol = 'NIFTY 18AUG2026 CE 24500';
  const row = { TradingSymbol, ProductType: 'NRML', ExchangeSegment: 'NSEFO' };
  const bought = (units: number) => ({
    result: { positionList: [{ ...row, Quantity: units, OpenBuyQuantity: units }] },
  });
  const cache = new QueryClient();
  cache.setQueryData(positionsKey(2), { data: bought(130) });
  vi.mocked(askBroker).mockResolvedValue({ data: bought(65) });
  const read = () => readPositions(cache, { id: 2, brokerName: 'xts' } as BrokerAccount);
  expect(await read()).toMatchObject({ held: [{ netQuantity: 130 }] });
  vi.advanceTimersByTime(60_000);
  expect(await read()).toMatchObject({ held: [{ netQuantity: 65 }] });
});

it.each([
  ['what has been closed today', '10:00', 0, undefined, 0],
  ['nothing that another position filter has shown', '10:00', 0, undefined, undefined, 1],
  ['nothing that may have been closed the day before', '08:50', 0, undefined, undefined],
  ['nothing that was open', '10:00', -65, undefined, undefined],
  ['what the broker lists again as he lists it', '10:00', 0, -65, -65],
])('adds to a list without it %s', async (_, time, netBefore, netListed, expected, isNetWise = 0) => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  const account = { id: 2, brokerName: 'xts' } as BrokerAccount;
  const position = (strike: number, net: number) => ({
    ...{ TradingSymbol: `NIFTY 18AUG2026 CE ${strike}`, ProductType: 'NRML', ExchangeSegment: 'NSEFO' },
    ...{ Quantity: net, OpenBuyQuantity: 65 + net, OpenSellQuantity: 65 },
  });
  const read = async (clock: string, net?: number) => {
    const positionList = [position(24_600, -65), ...(net === undefined ? [] : [position(24_500, net)])];
    vi.mocked(askBroker).mockResolvedValue({ data: { result: { positionList } } });
    vi.setSystemTime(`2026-08-10T${clock}`);
    cache.setQueryData(positionsKey(2), await fetchNewestPositions(cache, account));
    vi.advanceTimersByTime(60_000);
  };
  cache.setQueryData(primaryBrokerKey, account);
  cache.setQueryData(userSettingsKey, { isNetWise });
  await read(time, netBefore);
  cache.setQueryData(userSettingsKey, { isNetWise: 0 });
  await read('11:00');
  await read('12:00', netListed);
  const rows = heldOptions('xts', cache.getQueryData(positionsKey(2))?.data);
  expect(rows.find(({ tradingSymbol }) => tradingSymbol.endsWith('24500'))?.netQuantity).toBe(expected);
});

it.each([
  ['for some minutes where some were known', '08:50', -65, [true, true, false]],
  ['again and again while an exit is owed', '10:00', 0, [true, true, true]],
  ['not all night for an exit that is owed', '08:50', 0, [false, false, false]],
])('has a list that stays empty read %s', async (_, time, known, expected) => {
  vi.useFakeTimers({ now: new Date(`2026-08-10T${time}`) });
  const cache = new QueryClient();
  memoryOf(cache, 2).tradedAt = Number.NEGATIVE_INFINITY;
  const account = { id: 2, brokerName: 'xts' } as BrokerAccount;
  const row = { TradingSymbol: 'NIFTY 18AUG2026 CE 24500', ProductType: 'NRML', ExchangeSegment: 'NSEFO' };
  const positionList = [{ ...row, Quantity: known, OpenBuyQuantity: 65 + known, OpenSellQuantity: 65 }];
  vi.mocked(askBroker).mockResolvedValue({ data: { result: { positionList } } });
  cache.setQueryData(positionsKey(2), await fetchNewestPositions(cache, account));
  if (known === 0) owedExits(cache).set('1', { debts: new Set([{ accountId: 2 }]) } as OwedExit);
  vi.mocked(askBroker).mockResolvedValue({ data: { type: 'success', result: {} } });
  for (const isBehind of expected) {
    const reading = fetchNewestPositions(cache, account);
    await vi.advanceTimersByTimeAsync(1000);
    cache.setQueryData(positionsKey(2), await reading);
    expect(cache.getQueryData(positionsKey(2))?.isBehind).toBe(isBehind);
    await vi.advanceTimersByTimeAsync(150_000);
  }
});

it.each<[BrokersAlias, answer: unknown, rows: number | 'fails']>([
  ['Kambala', [{ stat: 'Ok' }], 1],
  ['Kambala', [], 0],
  ['Kambala', { stat: 'Not_Ok', emsg: 'Error Occurred : 5 "no data"' }, 0],
  ['Kambala', { stat: 'Not_Ok', emsg: 'Session Expired' }, 'fails'],
  ['Kambala', { stat: 'Not_Ok', emsg: 'No database connection' }, 'fails'],
  ['Kambala', {}, 'fails'],
  ['Kambala', '<html>no data</html>', 'fails'],
  ['AngleOne', { status: true, data: null }, 0],
  ['AngleOne', { status: false, message: 'Invalid Token', data: null }, 'fails'],
  ['Kotak', { stat: 'Not_Ok', stCode: 5203, errMsg: 'No Data' }, 0],
  ['Kotak', { stCode: 1008, data: [] }, 'fails'],
  ['xts', { type: 'success', result: {} }, 0],
  ['xts', { type: 'error', result: {} }, 'fails'],
  ['Greek', { data: [] }, 0],
  ['Greek', { message: 'Try later' }, 'fails'],
  ['Zerodha', null, 'fails'],
])('positions from %s as %j: %s', (kind, answer, expected) => {
  const read = () => rowsIn(answer, positionsFormats[kind].rowsOf);
  if (expected === 'fails') expect(read).toThrow();
  else expect(read()).toHaveLength(expected);
});

it.each<[BrokersAlias, status: string, id: string, rejected: string]>([
  ['AngleOne', 'orderstatus', 'orderid', 'rejected'],
  ['multitrade', 'status', 'order_id', 'Reject'],
  ['Zerodha', 'status', 'order_id', 'REJECTED'],
  ['Greek', 'order_status', 'gorderid', 'RMS Rejected'],
  ['Kambala', 'status', 'norenordno', 'REJECTED'],
  ['Upstox', 'status', 'order_id', 'rejected'],
  ['Kotak', 'ordSt', 'nOrdNo', 'rejected'],
])(
  'at %s a chased order is pending and can be cancelled, a rejected one not',
  (kind, status, id, rejected) => {
    const words = ['Open Pending', 'modified', 'OPEN', 'Validation Pending', rejected, 'Cancelled'];
    const rows = words.map((word, place) => ({
      [status]: word,
      stat: word,
      [id]: place,
    }));
    expect(cancellableIds(rows, kind)).toEqual(['0', '1', '2', '3']);
    const isPending = (row: Record<string, unknown>) => hasPendingOrders(new QueryClient(), [row], kind);
    expect(rows.map(isPending)).toEqual([true, true, true, true, false, false]);
  },
);

it('takes a pending order at Kotak for the program’s own unless something says otherwise', async () => {
  const pending = (row: object) => ({ ordSt: 'open', stat: 'open', trnsTp: 'B', qty: 65, ...row });
  const rows = [{}, { strategyCode: 'PV' }, { GuiOrdId: 'G1' }, { strategyCode: 'ALGO' }].map(pending);
  expect(await ownPendingOrders(rows, 'Kotak', new Set())).toHaveLength(2);
});

it('counts an order with an unknown word until its cancel has been answered', async () => {
  const rows = ['Freezed', 'PendingReplace'].map((OrderStatus, AppOrderID) => {
    return { AppOrderID, OrderStatus, OrderUniqueIdentifier: 'PV', OrderSide: 'BUY', OrderQuantity: 65 };
  });
  expect(cancellableIds(rows, 'xts')).toEqual(['0', '1']);
  expect(await ownPendingOrders(rows, 'xts', new Set())).toHaveLength(2);
  expect(await ownPendingOrders(rows, 'xts', new Set(['0', '1']))).toHaveLength(1);
  expect(vi.mocked(logWarn).mock.calls).toEqual([[expect.any(String), { status: 'freezed' }]]);
});

it('lets an automatic reconcile pass a stop order until its price has been reached', () => {
  const cache = new QueryClient();
  const atZerodha = { trigger_price: 120, transaction_type: 'BUY', quantity: 65, pending_quantity: 65 };
  const isPending = (status: string) => hasPendingOrders(cache, [{ ...atZerodha, status }], 'Zerodha');
  expect(['TRIGGER PENDING', 'OPEN'].map(isPending)).toEqual([false, true]);

  const row = { ExchangeInstrumentID: 7, OrderStatus: 'New', OrderType: 'StopLimit', OrderStopPrice: 120 };
  const rows = [{ ...row, OrderSide: 'BUY', OrderQuantity: 65, LeavesQuantity: 65 }];
  const isPendingAt = (price: number) => {
    cache.setQueryData(quoteKey(7), price);
    return hasPendingOrders(cache, rows, 'xts');
  };
  expect([119, 121].map(isPendingAt)).toEqual([false, true]);
});
