import { expect, test } from 'vitest';
import type { UserSettings } from '../../model';
import type { SlTargetRecord } from '../../orderupdates';
import { positionOf } from '../testing/positions';
import { decideLevel, reachedLevel, rearmedRecord, trailStopLoss } from './positionRules';

const CALL = 'NIFTY 29DEC2026 CE 24000';
const PUT = 'NIFTY 29DEC2026 PE 24000';

test.each([
  // A sold position loses when the price rises.
  {
    net: -130,
    sl: '120.00',
    target: '80.00',
    at: { 100: undefined, 120: 'sl', 150: 'sl', 80: 'target', 60: 'target' },
  },
  {
    net: 130,
    sl: '80.00',
    target: '120.00',
    at: { 100: undefined, 80: 'sl', 50: 'sl', 120: 'target', 140: 'target' },
  },
  { net: 130, sl: null, target: '120.00', at: { 0.05: undefined, 119.95: undefined, 120: 'target' } },
  { net: -130, sl: '100.00', target: '100.00', at: { 100: 'sl' } },
  { net: -130, sl: '', target: 0, at: { 0.05: undefined, 999: undefined } },
])('reaches the levels $sl and $target of $net', ({ net, sl, target, at }) => {
  for (const [price, reached] of Object.entries(at)) {
    const records = { sl: { value: sl }, target: { value: target } };
    expect(reachedLevel(positionOf(CALL, net), records, Number(price))).toBe(reached);
  }
});

const both = { sl: { value: null }, target: { value: null } };

test.each<{
  code?: string | null;
  net?: number;
  symbol?: string;
  kind?: 'sl' | 'target';
  settings?: UserSettings;
  orderQuantity?: number;
  orders: string[];
  records: object;
}>([
  { code: undefined, orders: ['BUY 130 CE 24000'], records: both },
  { code: '1 E', net: 130, settings: { predefined_sl: 10 }, orders: ['SELL 130 CE 24000'], records: both },
  // A plain number, and half a lot rounded up, never take more than there is.
  { code: '1950 E', orders: ['BUY 130 CE 24000'], records: both },
  { code: '3/4 E', net: -65, settings: { quantity_mode: 1 }, orders: ['BUY 65 CE 24000'], records: both },
  { code: 'M E', orderQuantity: 195, orders: ['BUY 130 CE 24000'], records: both },
  { code: 'M A', orderQuantity: 195, orders: ['SELL 195 CE 24000'], records: { sl: { value: null } } },
  { code: '1/4 E', orders: ['BUY 65 CE 24000'], records: { sl: { value: null, isManual: true } } },
  {
    code: '1/2 E',
    settings: { predefined_sl: -10, sl_quantity: '1 Away1', is_trailing: 1 },
    orders: ['BUY 65 CE 24000'],
    records: { sl: { value: '130.00', qty: '1 Away1', trailing: true, isManual: true } },
  },
  {
    code: '1/2 E',
    kind: 'target',
    settings: { predefined_target: 10, target_type: 'Percentage', is_trailing: 1 },
    orders: ['BUY 65 CE 24000'],
    records: { target: { value: '108.00', qty: '1 E', trailing: false } },
  },
  {
    code: '1/2 E',
    kind: 'target',
    settings: { predefined_target: 150, target_quantity: '1/2 E' },
    orders: ['BUY 65 CE 24000'],
    records: { target: { value: null, qty: '1/2 E', trailing: false } },
  },
  { code: '1 Away1', orders: ['BUY 130 CE 24000', 'SELL 130 CE 24050'], records: both },
  { code: '1 Away2', symbol: PUT, orders: ['BUY 130 PE 24000', 'SELL 130 PE 23900'], records: both },
  { code: '1 Close3', net: 65, orders: ['SELL 65 CE 24000', 'BUY 65 CE 23850'], records: both },
])('$code on $net places $orders', (given) => {
  const { code, net = -130, symbol = CALL, kind = 'sl', settings = {}, orderQuantity = 65 } = given;
  const round = settings.quantity_mode ? Math.ceil : Math.floor;
  const decision = decideLevel(kind, code, positionOf(symbol, net), 120, settings, {
    lotSize: 65,
    orderQuantity,
    toWholeLots: (quantity, lot) => Math.max(round(quantity / lot), 1) * lot,
  });
  const orders = decision.orders.map(
    ({ action, netQuantity, tradingSymbol }) =>
      `${action} ${netQuantity} ${tradingSymbol.split(' ').slice(2).join(' ')}`,
  );
  expect(orders).toEqual(given.orders);
  expect(decision.records).toMatchObject(given.records);
  expect(Object.keys(decision.records)).toEqual(Object.keys(given.records));
});

test('a stop loss by percent lies a tick from the price of a cheap hedge', () => {
  const settings: UserSettings = { predefined_sl: 10, sl_type: 'Percentage' };
  const stopLossAt = (price: number) => rearmedRecord('sl', positionOf(CALL, 65), price, settings).value;
  expect([0.1, 0.05].map(stopLossAt)).toEqual(['0.05', '0.01']);
});

const follow = (net: number, record: SlTargetRecord, prices: number[], settings: UserSettings) =>
  prices.map((price) => {
    record = trailStopLoss(record, positionOf(CALL, net), price, settings) ?? record;
    return [record.value, record.slAnchorPrice];
  });
const steps = { trail_sl_start_point: 10, trail_sl_amount: 5 };

test('a trailing stop loss follows new extremes in whole steps', () => {
  const bought = { value: '90.00', trailing: true };
  expect(follow(65, bought, [100, 105, 112, 108, 125, 131, 90], steps)).toEqual([
    ['90.00', 100],
    ['90.00', 100],
    ['95.00', 110],
    ['95.00', 110],
    ['100.00', 120],
    ['105.00', 130],
    ['105.00', 130],
  ]);
  const sold = { value: '130.00', slAnchorPrice: 120, lowestPriceSeen: 115 };
  expect(follow(-65, sold, [116, 109, 110], steps)).toEqual([
    ['130.00', 120],
    ['125.00', 110],
    ['125.00', 110],
  ]);
  // A gap moves the stop loss by all steps at once; binary fractions lose none.
  expect(follow(65, { value: '90.00' }, [100.1, 110.1, 150.1], steps)).toEqual([
    ['90.00', 100.1],
    ['95.00', 110.1],
    ['115.00', 150.1],
  ]);
});

test('a trailing stop loss follows the price, though its steps were typed with a minus sign', () => {
  const sold = { value: '130.00', slAnchorPrice: 120, lowestPriceSeen: 115 };
  const typed = { trail_sl_start_point: '-10', trail_sl_amount: '-5' };
  expect(follow(-65, sold, [109], typed)).toEqual([['125.00', 110]]);
  expect(follow(-65, sold, [109], { ...typed, trail_sl_start_point: '10' })).toEqual([['125.00', 110]]);
});

test('an emptied stop loss only takes its first price', () => {
  const empty = { value: null, trailing: false, highestPriceSeen: 7 };
  expect(trailStopLoss(empty, positionOf(CALL, -65), 120, steps)).toEqual({
    value: null,
    trailing: false,
    slAnchorPrice: 120,
    lowestPriceSeen: 120,
  });
  expect(
    trailStopLoss({ value: 'x', slAnchorPrice: 9, lowestPriceSeen: 9 }, positionOf(CALL, -65), 5, steps),
  ).toBe(undefined);
});
