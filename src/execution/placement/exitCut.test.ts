import { expect, it } from 'vitest';
import { PAPER_ACCOUNT_ID } from '../../model';
import type { OrderTicket } from '../records';
import { accountOf, CALL, type MarketState, marketOf, primaryAccount, ticketOf } from '../testing/market';
import { decideOrders } from './decideOrders';

interface Case extends MarketState {
  name: string;
  ticket?: Partial<OrderTicket>;
  /** Net quantities of the call, by account. */
  held: Record<number, number>;
  /** Account and quantity of each order. */
  orders: string;
  inDoubt: number[];
}

const both = { 1: -130, 2: -260 };
const direct = [primaryAccount({ isDirectCopy: 1 }), accountOf(2, { multiplier: 2 })];

/** A buy of 130 that is marked as an exit, on a primary and on an account that copies it twice. */
it.each<Case>([
  { name: 'all of it goes where nothing is on its way', held: both, orders: '1:130 2:260', inDoubt: [] },
  {
    name: 'each account by its own orders',
    held: both,
    onTheirWay: { 1: 65, 2: 260 },
    orders: '1:65',
    inDoubt: [1, 2],
  },
  {
    name: 'a sale on its way is closed too',
    held: { 1: -65, 2: -260 },
    onTheirWay: { 1: -65 },
    orders: '1:130 2:260',
    inDoubt: [],
  },
  {
    name: 'whole lots, before slicing',
    held: { 1: -130, 2: -230 },
    freezeQuantity: 140,
    orders: '1:130 2:130 2:65',
    inDoubt: [2],
  },
  { name: 'a closed row and a turned one', held: { 1: 0, 2: 65 }, orders: '', inDoubt: [1, 2] },
  {
    name: 'a sell of a bought position',
    ticket: { orderSide: 'SELL' },
    held: { 1: 130, 2: 260 },
    onTheirWay: { 2: -195 },
    orders: '1:130 2:65',
    inDoubt: [2],
  },
  {
    name: 'no row: as much as the primary has left',
    held: { 1: -130 },
    onTheirWay: { 1: 65 },
    orders: '1:65 2:130',
    inDoubt: [1, 2],
  },
  { name: 'no row, and the primary has nothing left', held: { 1: 0 }, orders: '', inDoubt: [1, 2] },
  {
    name: 'no row, for the copy of a filled stop order',
    ticket: { isThirdPartyOrder: true },
    held: { 1: 0 },
    orders: '2:260',
    inDoubt: [2],
  },
  { name: 'no row: in doubt though nothing is cut', held: { 1: -130 }, orders: '1:130 2:260', inDoubt: [2] },
  {
    name: 'direct copy passes nothing on',
    accounts: direct,
    held: { 1: 0, 2: -260 },
    orders: '',
    inDoubt: [1],
  },
  {
    name: 'on paper',
    settings: { isPaperMode: 1 },
    held: { [PAPER_ACCOUNT_ID]: -65 },
    orders: '-1:65',
    inDoubt: [PAPER_ACCOUNT_ID],
  },
  {
    name: 'without the mark nothing is cut',
    ticket: { isExit: false },
    held: { 1: 0, 2: 0 },
    orders: '1:130 2:260',
    inDoubt: [],
  },
])('$name', ({ ticket, held, orders, inDoubt, ...state }) => {
  const positions = Object.fromEntries(Object.entries(held).map(([id, net]) => [id, { [CALL]: net }]));
  const market = marketOf({
    accounts: [primaryAccount(), accountOf(2, { multiplier: 2 })],
    positions,
    ...state,
  });
  const decision = decideOrders(ticketOf({ orderQuantity: 130, isExit: true, ...ticket }), market);
  expect(decision.slices.map(({ account, quantity }) => `${account.id}:${quantity}`).join(' ')).toBe(orders);
  expect(decision.inDoubt.map(({ id }) => id)).toEqual(inDoubt);
  expect(decision.remarks).toMatchObject(orders ? [] : [{ notice: `${CALL} is being closed already` }]);
});

it('an account that trades another strike is cut by the row of that one', () => {
  const positions = { 1: { [CALL]: -130 }, 2: { [CALL]: -130, 'NIFTY 29DEC2026 CE 24550': -65 } };
  const market = marketOf({ accounts: [primaryAccount(), accountOf(2, { copy_to: 1 })], positions });
  const { slices } = decideOrders(ticketOf({ orderQuantity: 130, isExit: true }), market);
  expect(slices.map(({ quantity }) => quantity)).toEqual([130, 65]);
});
