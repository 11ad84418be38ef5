// @vitest-environment jsdom

import { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ohlcKey, writeQuote } from '../../marketdata';
import {
  applyDeploymentSettings,
  type BrokersAlias,
  type DeploymentSettings,
  followClock,
  type IndexMetricsSample,
  InstrumentIDs,
  type InstrumentId,
  indexContractExpirationsKey,
  indexMetricsHistoryKey,
  positionsStoryKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
  utcDay,
} from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import { limitOrderKey, slTargetKey, storedSlTarget } from '../../orderupdates';
import type { ReportedOrder } from '../../orderupdates/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { changeDiffRules, readDiffRules } from '../engines/price/priceRecords';
import { positionValueKey, priceCheckRuleKey } from '../keys';
import type { PriceCheckRule, PriceDiffRule } from '../records';
import { positionOf } from '../testing/positions';
import { followPrices } from './followPrices';
import { lookAtLevels } from './lookAtLevels';
import { payoffLegs } from './satelliteWindows';
import type { TickPage } from './tickPage';

vi.mock('../../marketdata/page', async (original) => ({
  ...(await original<object>()),
  sinceLastMove: () => 0,
}));
vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

const CALL = 'NIFTY 29DEC2026 CE 24000';
const ID = 24_000;

const itIs = (time: string) => followClock({ time: new Date(time).getTime(), at: Date.now(), rate: 1 });

let cache: QueryClient;
const buy = vi.fn(async (_order: object) => {});
const sell = vi.fn(async (_order: object) => {});
const placeLegs = vi.fn(async (_legs: object) => 'successful' as const);

beforeEach(() => {
  itIs('2026-12-28T10:00');
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  clearAllLocalStorageData();
  cache = new QueryClient();
  cache.setQueryData(userSettingsKey, {});
  cache.setQueryData(indexContractExpirationsKey, {
    NIFTY: [{ expiry: '2026-12-29T14:30:00', LotSize: 65, FreezeQty: 1800 }],
  });
  hold(-130);
});
afterEach(() => {
  followClock();
  vi.clearAllMocks();
  globalThis.ipcBridge = undefined as never;
});

const hold = (net: number) => cache.setQueryData(positionsStoryKey(1), { data: [positionOf(CALL, net)] });

const openPage = (brokerName: BrokersAlias = 'xts'): TickPage => {
  const settings = cache.getQueryData(userSettingsKey) ?? {};
  const isPaperTrade = settings.isPaperMode === 1;
  const primary = { id: 1, brokerServer: '', brokerName, isPaperTrade, tag: 'My account' };
  return { cache, settings, primary, orderQuantity: 65, buy, sell, placeLegs, fetchQuote: vi.fn() };
};

const tick = (price: number, id: InstrumentId = ID, brokerName?: BrokersAlias) => {
  writeQuote(cache, id, price);
  followPrices([{ ExchangeInstrumentID: id, LastTradedPrice: price }], openPage(brokerName));
};

const slOf = () => cache.getQueryData(slTargetKey('sl', ID))?.data.value;

test('a stop loss that only storage knows yet protects after a new start of the page', () => {
  setLocalStorageData(storedSlTarget('sl', ID), { data: { value: '120.00', qty: '1 E' } });
  tick(119);
  expect(buy).not.toHaveBeenCalled();
  tick(130);
  tick(131);
  expect(buy).toHaveBeenCalledTimes(1);
  expect(buy.mock.calls[0]?.[0]).toMatchObject({
    tradingSymbol: CALL,
    exitQty: 130,
    logContext: { message: 'User Action SL Triggered', Ltp: 130, qty: '1', qtyType: 'E', orderQty: 130 },
  });
  expect(enqueueSnackbar).toHaveBeenCalledWith(`SL triggered for ${CALL}`, {
    variant: 'success',
    brokerId: 'My account',
  });
  // The stop loss stands until its exit is paid.
  expect(slOf()).toBe('120.00');
});

test('levels act by prices of the day alone, and then at once', () => {
  const setStopLoss = (value: number) => cache.setQueryData(slTargetKey('sl', ID), { data: { value } });
  const ordersAfter = (time: string, price?: number) => {
    itIs(`2026-12-28T${time}`);
    if (price) tick(price);
    lookAtLevels(openPage());
    return buy.mock.calls.length;
  };
  setStopLoss(83);
  expect([ordersAfter('09:10', 111), ordersAfter('09:15'), ordersAfter('09:15', 19)]).toEqual([0, 0, 0]);
  // The option need not trade again.
  setStopLoss(18);
  expect(ordersAfter('09:30')).toBe(1);
});

test('no level acts on an option that has expired', () => {
  cache.setQueryData(slTargetKey('sl', ID), { data: { value: 83 } });
  itIs('2026-12-30T09:15:01');
  tick(111);
  tick(112);
  lookAtLevels(openPage());
  expect(buy).not.toHaveBeenCalled();
  itIs('2026-12-29T09:15:01');
  tick(113);
  expect(buy).toHaveBeenCalledOnce();
});

test('a price check that the first trade of the day has passed needs no second one', () => {
  cache.setQueryData(priceCheckRuleKey(ID), { target: '120' } as PriceCheckRule);
  const isApplied = () => cache.getQueryData(priceCheckRuleKey(ID))?.isApplied === true;
  itIs('2026-12-28T09:14:55');
  tick(100);
  itIs('2026-12-28T09:15:00');
  tick(130);
  expect(isApplied()).toBe(false);
  itIs('2026-12-28T09:15:04');
  lookAtLevels(openPage());
  expect(isApplied()).toBe(true);
});

test('a price difference does not count a leg that has not traded yet today', () => {
  const PUT = 'NIFTY 29DEC2026 PE 24000';
  const put = { ...positionOf(PUT, -130), instrumentId: 7 };
  cache.setQueryData(positionsStoryKey(1), { data: [positionOf(CALL, -130), put] });
  const legs = { ceInstrumentId: ID, peInstrumentId: 7, ceStrike: '24000-NIFTY', peStrike: '24000-NIFTY' };
  changeDiffRules(cache, () => [{ ...legs, type: 'Net', target: 40, isApplicable: true } as PriceDiffRule]);
  const isApplied = () => readDiffRules(cache)[0]?.isApplied === true;
  itIs('2026-12-28T09:14:55');
  tick(100);
  tick(100, 7);
  itIs('2026-12-28T09:15:04');
  tick(50);
  expect(isApplied()).toBe(false);
  tick(95, 7);
  expect(isApplied()).toBe(true);
});

test('the figures follow prices at once, in a burst with the next ones, and in the end on their own', () => {
  vi.useFakeTimers();
  const primary = { id: 1, brokerServer: '', brokerName: 'xts' as const };
  cache.setQueryData(primaryBrokerKey, primary);
  const values: (number | undefined)[] = [];
  const after = (pause: number, act: () => void) => {
    vi.advanceTimersByTime(pause);
    act();
    values.push(cache.getQueryData(positionValueKey)?.netValue);
  };
  after(0, () => tick(10));
  after(20, () => tick(11));
  after(80, () => tick(12));
  after(20, () => tick(13));
  after(150, () => {});
  vi.useRealTimers();
  expect(values).toEqual([1300, 1300, 1560, 1560, 1690]);
});

test('a trailing stop loss stays where it is while its exit is not paid', () => {
  cache.setQueryData(userSettingsKey, { trail_sl_start_point: 10, trail_sl_amount: 5 });
  cache.setQueryData(slTargetKey('sl', ID), { data: { value: 120, trailing: true } });
  for (const price of [110, 100]) tick(price);
  expect(slOf()).toBe('115.00');
  for (const price of [116, 80]) tick(price);
  expect(buy).toHaveBeenCalledTimes(1);
  expect(slOf()).toBe('115.00');
});

test('a stop loss acts where storage is full', () => {
  cache.setQueryData(slTargetKey('sl', ID), { data: { value: 120 } });
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  tick(130);
  tick(131);
  full.mockRestore();
  expect(buy).toHaveBeenCalledTimes(1);
});

test.each<[settings: UserSettings, broker: BrokersAlias, code: string, orders: number, kept: boolean]>([
  [{ sl_broker: 1 }, 'xts', '1 E', 0, true],
  [{ sl_broker: 1 }, 'xts', '1 A', 1, false],
  [{ sl_broker: 1, isPaperMode: 1 }, 'xts', '1 E', 1, true],
  [{ sl_broker: 1 }, 'Zerodha', '1 E', 1, true],
])('with %o at %s a stop loss "%s" places %i orders', (settings, broker, code, orders, isKept) => {
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(slTargetKey('sl', ID), { data: { value: 120, qty: code } });
  tick(125, ID, broker);
  expect(buy.mock.calls.length + sell.mock.calls.length).toBe(orders);
  expect(slOf()).toBe(isKept ? 120 : null);
});

test('where the primary takes no orders, a level that has added closes its share of the whole next time', () => {
  cache.setQueryData(userSettingsKey, { disable_primary: 1, predefined_sl: 10, sl_quantity: '1/2' });
  cache.setQueryData(slTargetKey('sl', ID), { data: { value: 120, qty: '1/2 A' } });
  hold(-260);
  for (const price of [120, 140]) tick(price);
  expect([sell, buy].map(({ mock }) => mock.calls)).toMatchObject([
    [[{ orderQuantity: 130 }]],
    [[{ exitQty: 130 }]],
  ]);
});

test('a closed position loses its levels, one without a lot size keeps them', () => {
  cache.setQueryData(slTargetKey('sl', ID), { data: { value: 120 } });
  cache.setQueryData(indexContractExpirationsKey, {});
  tick(125);
  expect(enqueueSnackbar).toHaveBeenCalledWith('Lot size not found for NIFTY', expect.anything());
  expect(slOf()).toBe(120);
  hold(0);
  tick(126);
  expect(slOf()).toBeUndefined();
  expect(buy).not.toHaveBeenCalled();
});

test('paper limit orders fill once, at a price better than their limit', () => {
  cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
  const order = { tradingSymbol: CALL, quantity: 65, id: '17' } as ReportedOrder;
  cache.setQueryData(limitOrderKey(7), { ...order, side: 'BUY', limitPrice: 100 });
  cache.setQueryData(limitOrderKey(8), { ...order, side: 'SELL', limitPrice: 100 });
  cache.setQueryData(limitOrderKey('NSE_FO|7'), { ...order, side: 'BUY', limitPrice: 100 });
  tick(50, 'NSE_FO|8', 'Upstox');
  for (const price of [100, 99.95, 99.9]) tick(price, 7, 'PaperTrade');
  for (const price of [99, 100, 100.05]) tick(price, 8, 'xts');
  expect(buy).toHaveBeenCalledTimes(1);
  expect(buy.mock.calls[0]?.[0]).toMatchObject({ exitQty: 65, order_id: 17, tradingSymbol: CALL });
  expect(sell).toHaveBeenCalledTimes(1);
  expect(sell.mock.calls[0]?.[0]).toMatchObject({ orderQuantity: 65, isHedge: false });
});

test('the day of an index widens, and the satellite windows hear of it', async () => {
  const NIFTY = InstrumentIDs.NIFTY!;
  const send = vi.fn();
  const isOpen = vi.fn(async () => true);
  globalThis.ipcBridge = { send, invoke: isOpen } as unknown as IpcBridge;
  cache.setQueryData(ohlcKey(NIFTY), { data: { HIGH: '24600', LOW: '', LP: '24400' } });
  const samples = [{ timestamp: 0, spotPrice: 24_500 }] as IndexMetricsSample[];
  cache.setQueryData(indexMetricsHistoryKey(utcDay(), 'NIFTY'), samples);
  tick(24_650.5, NIFTY);
  tick(100);
  tick(24_300, NIFTY);
  expect(cache.getQueryData(ohlcKey(NIFTY))?.data).toEqual({ HIGH: 24_650.5, LOW: '', LP: '24400' });

  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(4));
  const [channel, data] = send.mock.calls[0]!;
  expect(channel).toBe('window-b-positions');
  expect(data).toMatchObject({ instrumentQuotes: { NIFTY: 24_650.5, SENSEX: 0 } });
  expect(data.positions).toEqual([
    { premium: 100, strikePrice: 24_000, qty: 130, type: 'CE', action: 'Sell', instrumentName: 'NIFTY' },
  ]);
  expect(send).toHaveBeenLastCalledWith(
    'spot-window-data',
    expect.objectContaining({
      instrumentQuotes: expect.objectContaining({ NIFTY: expect.objectContaining({ quote: 24_300 }) }),
    }),
  );
  isOpen.mockResolvedValue(false);
  tick(24_301, NIFTY);
  await Promise.resolve();
  const toSpotWindow = send.mock.calls.filter(([name]) => name === 'spot-window-data');
  expect(toSpotWindow.map(([, { indexMetrics }]) => indexMetrics)).toEqual([{ NIFTY: samples }, {}]);
});

test('an index moves the spot window even if its high and low of the day could not be read', async () => {
  const send = vi.fn();
  globalThis.ipcBridge = { send, invoke: async () => true } as unknown as IpcBridge;
  tick(24_500, InstrumentIDs.NIFTY!);
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('spot-window-data', expect.anything()));
});

test('the payoff leaves out an option that has expired, though it is still listed as held', () => {
  itIs('2026-12-30T09:15');
  const legs = payoffLegs([positionOf(CALL, -65), positionOf('NIFTY 05JAN2027 CE 24100', -65)]);
  expect(legs).toMatchObject([{ strikePrice: 24_100 }]);
});
