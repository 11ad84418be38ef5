import { describe, expect, it } from 'vitest';
import type { NormalizedOrder } from '../../orderupdates';
import {
  canCancel,
  canModify,
  canRetry,
  editedType,
  faultIn,
  legOf,
  modifyRequestOf,
  retryQuantity,
} from './orderActions';

const CALL = 'NIFTY 11AUG2026 CE 24500';

const orderOf = (changes: Partial<NormalizedOrder> = {}): NormalizedOrder => ({
  Broker: 'xts',
  AppOrderID: 1100012345,
  OrderType: 'Limit',
  OrderStatus: 'New',
  OrderSide: 'SELL',
  OrderQuantity: 130,
  OrderPrice: 101.5,
  ...changes,
});

it.each<[Partial<NormalizedOrder>, actions: string]>([
  [{ OrderStatus: 'PendingNew' }, 'modify cancel'],
  [{ OrderStatus: 'TRIGGER_PENDING', OrderType: 'LMT' }, 'modify cancel'],
  [{ OrderStatus: 'open', OrderType: 'L' }, 'modify cancel'],
  [{ OrderStatus: 'Modified', OrderType: 'LIMIT' }, 'modify cancel'],
  [{ OrderStatus: 'open', OrderType: 'MARKET' }, 'cancel'],
  [{ OrderStatus: 'PartiallyFilled' }, 'cancel'],
  [{ OrderStatus: 'PendingReplace' }, 'cancel'],
  [{ OrderStatus: 'Filled' }, ''],
  [{ OrderStatus: 'CANCELED' }, 'retry'],
  [{ OrderStatus: 'Rejected' }, 'retry'],
  [{ OrderStatus: 'Cancelled', FilledQuantity: 130 }, ''],
  [{ AppOrderID: undefined }, ''],
])('%o: %s', (changes, actions) => {
  const order = orderOf(changes);
  const offered = { modify: canModify(order), cancel: canCancel(order), retry: canRetry(order) };
  expect(
    Object.entries(offered)
      .flatMap(([name, isOffered]) => (isOffered ? [name] : []))
      .join(' '),
  ).toBe(actions);
});

describe('a retry', () => {
  it.each<[Partial<NormalizedOrder>, quantity: number]>([
    [{ LeavesQuantity: 65 }, 65],
    [{ LeavesQuantity: 0 }, 130],
    [{ LeavesQuantity: 0, FilledQuantity: 65 }, 65],
    [{ LeavesQuantity: '130', FilledQuantity: '65', OrderQuantity: '130' }, 65],
    [{ LeavesQuantity: 0, FilledQuantity: 0 }, 130],
  ])('of %o sends %i', (changes, quantity) => {
    expect(retryQuantity(orderOf(changes))).toBe(quantity);
  });

  it.each<[side: string | number | undefined, symbol: string, leg: string]>([
    ['SELL', CALL, 'SELL CE 24500'],
    ['S', 'NIFTY 11AUG2026 PE 24500', 'SELL PE 24500'],
    ['B', CALL, 'BUY CE 24500'],
    ['buy', CALL, 'BUY CE 24500'],
    [3, CALL, 'nothing'],
    [undefined, CALL, 'nothing'],
    ['SELL', '', 'nothing'],
    ['SELL', 'NIFTY 11AUG26 CE 24500', 'nothing'],
    ['SELL', 'NIFTY26AUGFUT', 'nothing'],
  ])('of side %s and option "%s" places %s', (OrderSide, symbol, expected) => {
    const leg = legOf(orderOf({ OrderSide }), symbol);
    expect(leg ? `${leg.action} ${leg.derivativeType} ${leg.strikePrice}` : 'nothing').toBe(expected);
  });
});

describe('a change', () => {
  it.each<[id: string | number, sent: string | number]>([
    [1100012345, 1100012345],
    ['1100012345', 1100012345],
    ['1234567890123456', '1234567890123456'],
    ['0012', '0012'],
    ['26081000000A', '26081000000A'],
  ])('names the order %o as %o', (AppOrderID, sent) => {
    expect(modifyRequestOf(orderOf({ AppOrderID }), 'LIMIT', '1').appOrderID).toBe(sent);
  });

  it.each<[type: string, price: string, outcome: string | number]>([
    ['LIMIT', '102.35', 102.35],
    ['MARKET', '102.35', 0],
    ['LIMIT', '', 'Please enter limit price'],
    ['LIMIT', '-1', 'Please enter limit price'],
    ['', '1', 'Please select order type'],
  ])('to type "%s" at "%s": %s', (type, price, outcome) => {
    const change = modifyRequestOf(orderOf(), type, price);
    expect(faultIn(change) ?? change.modifiedLimitPrice).toBe(outcome);
    expect(change.modifiedOrderQuantity).toBe(130);
  });

  it.each([
    ['L', 'LIMIT'],
    ['LMT', 'LIMIT'],
    ['Limit', 'LIMIT'],
    [undefined, 'LIMIT'],
    ['Market', 'MARKET'],
  ])('begins with type %s as %s', (OrderType, type) => {
    expect(editedType(orderOf({ OrderType }))).toBe(type);
  });
});
