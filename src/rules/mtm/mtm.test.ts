// @vitest-environment jsdom

import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mtmKey, unrealizedMtmKey } from '../../execution';
import { quoteKey, writeQuote } from '../../marketdata';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  backupMtmHistoryKey,
  brokerAccountsKey,
  type DeploymentSettings,
  mtmHistoryKey,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import { mtmSlTargetKey } from '../keys';
import type { LimitKind } from '../records';
import { storedMtmSlTarget } from '../storedKeys';
import { positionOf } from '../testing/positions';
import { computeBrokerMtm, refreshMtm } from './computeBrokerMtm';
import { anchorsAt, updateMTMPredefine, updateMtmTrailingStopLoss } from './mtmStopLoss';
import { saveLimits } from './saveMtmLimits';

const CALL = 'NIFTY 29DEC2026 CE 24000';
const PUT = 'NIFTY 29DEC2026 PE 23500';
const DAY = '2026-08-10';

let cache: QueryClient;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(`${DAY}T10:30`) });
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  clearAllLocalStorageData();
  cache = new QueryClient();
});
afterEach(() => vi.useRealTimers());

const mtmOf = (id = 1) => computeBrokerMtm(cache, { id }).data;
const points = () => cache.getQueryData(mtmHistoryKey(DAY, 1))?.map(({ mtm }) => mtm);

test('an MTM counts what is open at market prices and what is closed at its own', () => {
  const partlyClosed = positionOf(CALL, 50, {
    closedBuyQuantity: 100,
    closedSellQuantity: 50,
    avgBuyPrice: 10,
    avgSellPrice: 12,
  });
  const closed = positionOf(PUT, 0, { realizedMtm: -30.5 });
  cache.setQueryData(positionsStoryKey(1), { data: [partlyClosed, closed] });
  cache.setQueryData(quoteKey(24_000), 11);
  expect(mtmOf()).toBe(119.5);
  expect(cache.getQueryData(unrealizedMtmKey(CALL, 1))).toBe(150);

  // The MTM counts as unknown before the positions have been read, and while one option has no price.
  expect(computeBrokerMtm(cache, { id: 2 })).toEqual({ data: 0, isUnknown: true });
  cache.setQueryData(positionsStoryKey(1), { data: [partlyClosed, positionOf(PUT, -65)] });
  expect(computeBrokerMtm(cache, { id: 1 })).toEqual({ data: 0, isUnknown: true });
  expect(points()).toEqual([119.5]);
});

test('an option that has expired holds nothing up, though paper trading keeps it open and it has no price any more', () => {
  const expired = positionOf('NIFTY 04AUG2026 PE 24000', -65);
  cache.setQueryData(positionsStoryKey(1), { data: [expired, positionOf(PUT, 0, { realizedMtm: -30 })] });
  expect(mtmOf()).toBe(-30);
});

test('what the day before has brought counts no more from the opening on, and what it has left open soon does', () => {
  const closed = positionOf(PUT, 0, { realizedMtm: -5000 });
  const reduced = { closedBuyQuantity: 130, closedSellQuantity: 65, avgBuyPrice: 100, avgSellPrice: 60 };
  const data = [closed, positionOf(CALL, 65, reduced)];
  cache.setQueryData(quoteKey(24_000), 90);
  const mtmAt = (time: string, tradingDay = '') => {
    vi.setSystemTime(new Date(`${DAY}T${time}`));
    cache.setQueryData(positionsStoryKey(1), { data, tradingDay });
    return mtmOf();
  };
  expect(mtmAt('09:14:59')).toBe(-5000 - 30 * 65 - 10 * 130);
  expect(mtmAt('09:15:00', '2026-08-07')).toBe(0);
  expect(mtmAt('09:15:03', '2026-08-07')).toBe(-10 * 65);
  // The broker has answered, but the options have not traded yet.
  expect(mtmAt('09:15:02', DAY)).toBe(0);
  expect(mtmAt('09:15:03', DAY)).toBe(-5000 - 30 * 65 - 10 * 130);
});

test('one option at a price of the day before, beside another at one of today, makes no loss', () => {
  const priceAt = (time: string, id: number, price: number) => {
    vi.setSystemTime(new Date(`${DAY}T${time}`));
    writeQuote(cache, id, price);
    return mtmOf();
  };
  cache.setQueryData(positionsStoryKey(1), { data: [positionOf(CALL, -65), positionOf(PUT, -65)] });
  const [call, put] = [24_000, 23_500];
  expect([priceAt('09:10:00', call, 100), priceAt('09:10:00', put, 100)]).toEqual([0, 0]);
  expect(points()).toBeUndefined();
  expect([priceAt('09:15:04', put, 180), priceAt('09:15:08', call, 15)]).toEqual([0, 65 * 5]);
});

test('the history takes one changed value a second', () => {
  cache.setQueryData(positionsStoryKey(1), { data: [positionOf(CALL, -65)] });
  const moveTo = (price: number, milliseconds: number) => {
    vi.advanceTimersByTime(milliseconds);
    cache.setQueryData(quoteKey(24_000), price);
    mtmOf();
  };
  moveTo(90, 0);
  moveTo(89, 100);
  moveTo(88, 900);
  moveTo(88, 1000);
  expect(points()).toEqual([650, 780]);
  // The points go to the database every ten seconds; the last ones stay beside it.
  cache.setQueryData(backupMtmHistoryKey(DAY, 1), cache.getQueryData(mtmHistoryKey(DAY, 1)));
  cache.setQueryData(mtmHistoryKey(DAY, 1), []);
  moveTo(88, 1000);
  expect(points()).toEqual([]);
});

test('on paper only the paper account counts', () => {
  const account = (id: number, fields = {}) => ({ id, ...fields }) as BrokerAccount;
  cache.setQueryData(brokerAccountsKey, { data: [account(1), account(2)] });
  cache.setQueryData(primaryBrokerKey, account(-1, { isPaperTrade: true }));
  for (const id of [1, 2, -1])
    cache.setQueryData(positionsStoryKey(id), { data: [positionOf(PUT, 0, { realizedMtm: id })] });
  refreshMtm(cache);
  expect([-1, 1, 2].map((id) => cache.getQueryData(mtmKey(id))?.data)).toEqual([-1, undefined, undefined]);
  cache.setQueryData(primaryBrokerKey, account(1));
  refreshMtm(cache);
  expect([1, 2].map((id) => cache.getQueryData(mtmKey(id))?.data)).toEqual([1, 2]);
});

test('a trailing MTM stop loss rises with new highs, in whole steps', () => {
  vi.setSystemTime(new Date(`${DAY}T10:00:00`));
  const settings = { trail_mtm_start_point: 1000, trail_mtm_amount: '500' };
  const record = () => cache.getQueryData(mtmSlTargetKey('SL'));
  const trail = (...values: number[]) =>
    values.map((mtm) => updateMtmTrailingStopLoss(cache, -5000, mtm, settings));
  expect(trail(9000)).toEqual([null]);
  cache.setQueryData(mtmSlTargetKey('SL'), { value: '-5000', trailing: true });
  expect(trail(1000, 1999, 2500, 2900, 3100, 2000)).toEqual([null, null, '-4500.00', null, '-4000.00', null]);
  expect(record()).toMatchObject({
    value: '-4000.00',
    slAnchorMtm: 3000,
    highestMtmSeen: 3100,
    trailing: true,
  });
  expect(record()?.lastTrailedAt).toBe(Date.now());

  // The high of an earlier day no longer holds the stop loss back, and the way back from a loss is no gain.
  cache.setQueryData(mtmSlTargetKey('SL'), (held) => ({ ...held, anchoredOn: '2026-08-07' }));
  expect(trail(-3000, 100, 1100)).toEqual([null, null, '-3500.00']);

  // What the page still shows of an earlier day before the opening does not hold it back either.
  vi.setSystemTime(new Date(`${DAY}T08:30:00`));
  const anchors = anchorsAt(9000);
  vi.setSystemTime(new Date(`${DAY}T10:00:00`));
  cache.setQueryData(mtmSlTargetKey('SL'), { value: '-5000', trailing: true, ...anchors });
  expect(trail(100, 1100)).toEqual([null, '-4500.00']);
});

test('a trailing MTM stop loss stays below the MTM, however much more than a step it rises', () => {
  const settings = { trail_mtm_start_point: '', trail_mtm_amount: 500 };
  cache.setQueryData(mtmSlTargetKey('SL'), { value: '-2000', trailing: true });
  const trail = (mtm: number) => updateMtmTrailingStopLoss(cache, -2000, mtm, settings);
  expect([600, 1000, 1400, 3200].map(trail)).toEqual([null, '500.00', '1000.00', '3000.00']);
});

test('the settings give a level once, and what the page has stored goes before them', () => {
  const settings = { predefined_mtm_sl: -3000, predefined_mtm_target: null };
  const seed = (kind: LimitKind) => {
    updateMTMPredefine(cache, kind, settings, cache.getQueryData(mtmSlTargetKey(kind)));
    return cache.getQueryData(mtmSlTargetKey(kind));
  };
  expect(seed('Target')).toBeUndefined();
  expect(seed('SL')).toEqual({ value: '-3000.00', qty: '1', trailing: false, isManual: true });
  cache.setQueryData(mtmSlTargetKey('SL'), { value: null, isManual: true });
  expect(seed('SL')?.value).toBeNull();

  cache.setQueryData(mtmSlTargetKey('SL'), {});
  setLocalStorageData(
    storedMtmSlTarget('SL'),
    JSON.stringify({ value: -2500, qty: '0.5 S', trailing: true }),
  );
  expect(seed('SL')).toEqual({ value: '-2500.00', qty: '0.5 S', trailing: true, isManual: true });
});

test('a reload leaves a trailing MTM stop loss where it stands', () => {
  vi.setSystemTime(new Date(`${DAY}T10:00:00`));
  const settings = { predefined_mtm_sl: -5000, trail_mtm_start_point: 1000, trail_mtm_amount: '500' };
  const key = mtmSlTargetKey('SL');
  const trail = (mtm: number) => updateMtmTrailingStopLoss(cache, -5000, mtm, settings);
  cache.setQueryData(key, { value: '-5000', trailing: true });
  expect([1000, 5000].map(trail)).toEqual([null, '-3000.00']);
  cache.clear();
  updateMTMPredefine(cache, 'SL', settings, undefined);
  expect([3600, 5000, 6000].map(trail)).toEqual([null, null, '-2500.00']);
});

test('a cleared limit is gone from the settings at once, unless the account service refuses', async () => {
  const settings = { predefined_mtm_sl: -5000, max_quantity: 65 };
  cache.setQueryData(userSettingsKey, settings);
  const saving = saveLimits(cache, { predefined_mtm_sl: null }, () => Promise.reject(new Error('Busy')));
  expect(cache.getQueryData(userSettingsKey)).toEqual({ ...settings, predefined_mtm_sl: null });
  await expect(saving).rejects.toThrow('Busy');
  expect(cache.getQueryData(userSettingsKey)).toEqual(settings);
});
