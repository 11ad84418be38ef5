import { expect, it } from 'vitest';
import type { NormalizedOrder } from '../records';
import { waitingOrders } from './PaperLimitOrders';

/** "5 New on 40" is the order 5 for the instrument 40. */
const orderOf = (text: string): NormalizedOrder => {
  const [id, OrderStatus, , instrumentId] = text.split(' ');
  return { Broker: 'PaperTrade', AppOrderID: id === '?' ? undefined : Number(id), OrderStatus, instrumentId };
};

it.each([
  ['an open order waits', ['1 New on 40'], { 40: 1 }],
  ['the last of two open orders does', ['1 New on 40', '2 New on 40'], { 40: 2 }],
  ['ended orders leave none', ['1 Execute on 40', '2 Cancelled on 50'], { 40: undefined, 50: undefined }],
  ['an ended order leaves the other', ['1 New on 40', '2 Cancelled on 40'], { 40: 1 }],
  ['a fill on its way counts', ['1 New on 40', '1 Execute on 40'], { 40: undefined }],
  ['an order without an id does not wait yet', ['? New on 40'], {}],
])('%s', (_, orders, waiting) => {
  const found = [...waitingOrders(orders.map(orderOf))].map(([id, order]) => [id, order?.AppOrderID]);
  expect(Object.fromEntries(found)).toEqual(waiting);
});
