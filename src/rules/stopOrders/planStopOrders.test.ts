import { expect, test } from 'vitest';
import type { SlTargetRecord } from '../../orderupdates';
import type { ReportedOrder } from '../../orderupdates/page';
import { positionOf } from '../testing/positions';
import { planStopOrders } from './planStopOrders';

interface Case {
  net: number;
  /** Units that resting exits are going to close, beside those of `net`. */
  resting?: number;
  /** Stop loss and code. */
  record?: SlTargetRecord;
  /** "BUY 130 @150.5 PV SL", in the order of the book; "BUY 65 of 130" has been filled in part. */
  orders?: string[];
  /** The option's last price. */
  price?: number;
  steps: string[];
}

const orderOf = (text: string, place: number): ReportedOrder => {
  const [, side, unfilled, , whole, price, tag] = text.match(/^(\w+) (\d+)( of (\d+))? @([\d.]+) (.*)$/)!;
  return {
    id: String(place + 1),
    side: side as 'BUY',
    quantity: Number(whole ?? unfilled),
    unfilled: Number(unfilled),
    stopPrice: Number(price),
    tag: tag!,
  } as ReportedOrder;
};

const plan = (
  { net, resting = 0, record, orders = [], price = 0 }: Case,
  freezeQuantity = 1800,
  lotSize = 65,
) =>
  planStopOrders(positionOf('NIFTY 29DEC2026 CE 24000', net), record, orders.map(orderOf), {
    lotSize,
    freezeQuantity,
    resting,
    lastPrice: price,
    orderQuantity: 65,
    toWholeLots: (quantity, lot) => Math.max(Math.floor(quantity / lot), 1) * lot,
  }).map((step) => {
    if ('cancel' in step) return `cancel ${step.cancel.id}`;
    const terms = `${step.quantity} @${step.stopPrice} ${step.tag}`;
    return 'modify' in step ? `modify ${step.modify.id}: ${terms}` : `${step.place} ${terms}`;
  });

const at = (value: string | null, qty = '1 E') => ({ value, qty });

test.each<Case>([
  { net: -130, record: at('150.50'), steps: ['BUY 130 @150.5 PV SL'] },
  { net: 130, record: at('80.00', '1/2 Close2'), steps: ['SELL 65 @80 PV SLC2'] },
  // A share is taken of the whole position, as far as resting exits leave it.
  { net: -130, resting: 130, record: at('150.00', '1/2 E'), steps: ['BUY 130 @150 PV SL'] },
  { net: -65, resting: 195, record: at('150.00', '1/2 E'), steps: ['BUY 65 @150 PV SL'] },
  // Predefined levels are percentages; the exchange takes whole ticks.
  { net: -130, record: at('121.62'), steps: ['BUY 130 @121.6 PV SL'] },
  { net: -130, record: at('121.62'), orders: ['BUY 130 @121.6 PV SL'], steps: [] },
  { net: -130, record: at('150.00', '1950 E'), steps: ['BUY 130 @150 PV SL'] },
  { net: -130, record: at('150.00', '1 A'), orders: ['BUY 130 @150 PV SL'], steps: ['cancel 1'] },
  {
    net: -130,
    record: at(null),
    orders: ['BUY 65 @150 PV SL', 'BUY 65 @150 PV SL'],
    steps: ['cancel 1', 'cancel 2'],
  },
  // After a new start no stop loss is known: what stands at the broker goes on protecting the position.
  { net: -130, orders: ['BUY 130 @150 PV SL', 'SELL 65 @80 XY'], steps: [] },
  { net: -130, record: { qty: '1/2 E' }, orders: ['BUY 130 @150 PV SL'], steps: [] },
  { net: 0, orders: ['BUY 130 @150 PV SL'], steps: ['cancel 1'] },
  { net: 0, record: at('150.00'), orders: ['BUY 130 @150 PV SL'], steps: ['cancel 1'] },
  { net: 0, record: at('150.00'), steps: [] },

  // Only orders with a wrong price are changed, unless a code is wrong, too.
  {
    net: -130,
    record: at('150.05'),
    orders: ['BUY 65 @150 PV SL', 'BUY 65 @150.05 PV SL R1'],
    steps: ['modify 1: 65 @150.05 PV SL'],
  },
  {
    net: -130,
    record: at('150.05', '1 Away1'),
    orders: ['BUY 65 @150.05 PV SL R1', 'BUY 65 @150.05 PV SLA1'],
    steps: ['modify 1: 65 @150.05 PV SLA1 R1', 'modify 2: 65 @150.05 PV SLA1'],
  },
  // An order that the price has leapt over rests. At a new price it would fill at once.
  { net: -130, record: at('190.00'), orders: ['BUY 130 @150 PV SL'], price: 170, steps: ['cancel 1'] },
  { net: 130, record: at('80.00'), orders: ['SELL 130 @120 PV SL'], price: 100, steps: ['cancel 1'] },
  {
    net: -130,
    record: at('150.00', '1 Away1'),
    orders: ['BUY 130 @150 PV SL'],
    price: 170,
    steps: ['modify 1: 130 @150 PV SLA1'],
  },
  // Orders keep their price while their size changes.
  {
    net: -130,
    record: at('120.00', '1/2 Away1'),
    orders: ['BUY 130 @150 PV SL'],
    steps: ['modify 1: 65 @150 PV SLA1'],
  },
  {
    net: -130,
    record: at('150.00'),
    orders: ['BUY 130 @150 PV SLA1', 'BUY 65 @150 PV SL'],
    steps: ['cancel 2', 'modify 1: 130 @150 PV SL'],
  },
  // An order on the other side would make the position larger.
  {
    net: -130,
    record: at('150.00'),
    orders: ['SELL 130 @150 PV SL'],
    steps: ['cancel 1', 'BUY 130 @150 PV SL'],
  },
  // No order joins one that is being filled. That one follows its stop loss, and is never larger than the position.
  { net: -390, record: at('150.00', '1/2 E'), orders: ['BUY 130 of 260 @150 PV SL'], steps: [] },
  {
    net: -65,
    record: at('160.00'),
    orders: ['BUY 65 of 130 @150 PV SL'],
    steps: ['modify 1: 130 @160 PV SL'],
  },
  {
    net: -65,
    record: at('150.00'),
    orders: ['BUY 195 of 260 @150 PV SL'],
    steps: ['modify 1: 130 @150 PV SL'],
  },
  { net: -65, record: at(null), orders: ['BUY 65 of 130 @150 PV SL'], steps: ['cancel 1'] },
])('$net with $record and $orders', (given) => {
  expect(plan(given)).toEqual(given.steps);
});

test('fills orders up to the exchange limit before it places new ones', () => {
  const grow = { net: -3900, record: at('150.00'), orders: ['BUY 1800 @140 PV SL', 'BUY 90 @140 PV SL'] };
  expect(plan({ ...grow, steps: [] }, 1800, 30)).toEqual(['modify 2: 1800 @140 PV SL', 'BUY 300 @140 PV SL']);
});

test.each([
  [-130, 0],
  [-130, 195],
  [-65e9, 65],
])('changes nothing while the position or its lot size cannot be right (%i, %i)', (net, lotSize) => {
  const given = { net, record: at('150.00'), orders: ['BUY 65 @150 PV SL'], steps: [] };
  expect(plan(given, 1800, lotSize)).toEqual([]);
});
