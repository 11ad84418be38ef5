import { expect, it } from 'vitest';
import { ordersIn, type ReportedOrder } from '../../orderupdates/page';
import { canCancel, canModify, canRetry, changeTo, faultIn, legOf, orderIdOf } from './orderActions';

const CALL = 'NIFTY 11AUG2026 CE 24500';

const orderOf = (changes: object = {}): ReportedOrder => {
  const row = { OrderType: 'Limit', OrderStatus: 'New', OrderSide: 'SELL', OrderQuantity: 130 };
  return ordersIn([{ AppOrderID: 1100012345, TradingSymbol: CALL, ...row, ...changes }], 'xts')[0]!;
};

it.each<[object, actions: string]>([
  [{ OrderStatus: 'PendingNew' }, 'modify cancel'],
  [{ OrderStatus: 'TRIGGER_PENDING', OrderType: 'LMT' }, 'modify cancel'],
  [{ OrderStatus: 'trigger pending', OrderType: 'SL' }, 'cancel'],
  [{ OrderStatus: 'Modified', OrderType: 'L' }, 'modify cancel'],
  [{ OrderStatus: 'open', OrderType: 'MARKET' }, 'cancel'],
  [{ OrderStatus: 'PartiallyFilled' }, 'cancel'],
  [{ OrderStatus: 'PendingReplace' }, 'cancel'],
  [{ OrderStatus: 'Filled' }, ''],
  [{ OrderStatus: 'CANCELED' }, 'retry'],
  [{ OrderStatus: 'Cancelled', CumulativeQuantity: 130 }, ''],
  [{ OrderStatus: 'Cancelled', OrderType: 'StopLimit', OrderStopPrice: 120 }, ''],
  [{ AppOrderID: undefined }, ''],
])('%o: %s', (changes, actions) => {
  const order = orderOf(changes);
  const offered = [canModify(order) && 'modify', canCancel(order) && 'cancel', canRetry(order) && 'retry'];
  expect(offered.filter(Boolean).join(' ')).toBe(actions);
});

it.each<[object, leg: string]>([
  [{ OrderStatus: 'Cancelled', LeavesQuantity: 0 }, 'SELL 130 CE 24500'],
  [{ LeavesQuantity: 0, CumulativeQuantity: 65 }, 'SELL 65 CE 24500'],
  [{ LeavesQuantity: 65, OrderSide: 'buy' }, 'BUY 65 CE 24500'],
  [{ OrderSide: 3 }, 'nothing'],
  [{ OrderSide: undefined }, 'nothing'],
  [{ TradingSymbol: 'NIFTY 11AUG26 CE 24500' }, 'nothing'],
  [{ TradingSymbol: 'NIFTY26AUGFUT' }, 'nothing'],
])('a retry of %o places %s', (changes, expected) => {
  const leg = legOf(orderOf(changes));
  const text = leg && `${leg.action} ${leg.netQuantity} ${leg.tradingSymbol.split(' ').slice(2).join(' ')}`;
  expect(text ?? 'nothing').toBe(expected);
});

it.each<[id: string, sent: string | number]>([
  ['1100012345', 1100012345],
  ['1234567890123456', '1234567890123456'],
  ['0012', '0012'],
  ['26081000000A', '26081000000A'],
])('names the order %o as %o', (id, sent) => {
  expect(orderIdOf(id)).toBe(sent);
});

it.each<[type: string, price: string, outcome: string | number]>([
  ['LIMIT', '102.35', 102.35],
  ['MARKET', '102.35', 0],
  ['LIMIT', '', 'Please enter limit price'],
  ['LIMIT', '-1', 'Please enter limit price'],
  ['', '1', 'Please select order type'],
])('a change to type "%s" at "%s": %s', (type, price, outcome) => {
  const change = changeTo(type, price);
  expect(faultIn(change) ?? change.modifiedLimitPrice).toBe(outcome);
});
