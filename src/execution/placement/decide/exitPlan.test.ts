import { expect, it } from 'vitest';
import { PAPER_ACCOUNT_ID } from '../../../model';
import type { OrderTicket } from '../../records';
import { accountOf, CALL, type MarketState, marketOf, primaryAccount, ticketOf } from '../../testing/market';
import { decideOrders } from './decideOrders';

interface Case extends MarketState {
  name: string;
  ticket?: Partial<OrderTicket>;
  /** Net quantities of the call, by account. */
  held: Record<number, number>;
  /** Account, quantity and occasion of each order. */
  orders: string;
  /** The accounts that are watched: with "+" they are to keep a rest, with "?" only their books tell. */
  watched: string;
}

const both = { 1: -130, 2: -260 };
const direct = [primaryAccount({ isDirectCopy: 1 }), accountOf(2, { multiplier: 2 })];
const small = (fields = {}) => [primaryAccount(), accountOf(2, { multiplier: 0.5, ...fields })];
const one = { orderQuantity: 65 };

/** A buy of 130 that is marked as an exit, on a primary and on an account that copies it twice. */
it.each<Case>([
  { name: 'all of it goes where nothing is on its way', held: both, orders: '1:130 2:260', watched: '1 2' },
  { name: 'a part of it leaves the rest', held: both, ticket: one, orders: '1:65 2:130', watched: '1+ 2+' },
  {
    name: 'what another order is closing is closed only if that one fails',
    held: both,
    onTheirWay: { 1: 65, 2: 260 },
    orders: '1:65 1:65exits 2:260exits',
    watched: '1 2',
  },
  {
    name: 'a sale on its way is closed after it',
    held: { 1: -65, 2: -260 },
    onTheirWay: { 1: -65 },
    orders: '1:65 1:65entry 2:260',
    watched: '1 2',
  },
  {
    name: 'what an exit that rests leaves uncovered goes at once',
    held: both,
    resting: { 1: 65 },
    ticket: one,
    orders: '1:65 2:130 2:130primary',
    watched: '1 2',
  },
  {
    name: 'an exit that rests is withdrawn for one that asks for more',
    held: both,
    resting: { 1: 130, 2: 65 },
    orders: '1:130withdrawal 2:195 2:65withdrawal',
    watched: '1 2',
  },
  {
    name: 'beside a stop order whose price has been passed an exit of a part closes no more than that',
    held: both,
    resting: { 1: 130 },
    areStops: true,
    ticket: one,
    orders: '1:65stops 2:130',
    watched: '1+ 2+',
  },
  {
    name: 'whole lots, before slicing',
    held: { 1: -130, 2: -230 },
    freezeQuantity: 140,
    orders: '1:130 2:130 2:65',
    watched: '1 2',
  },
  {
    name: 'an account that has closed it, or turned it, is asked',
    held: { 1: 0, 2: 65 },
    orders: '1:130reading 2:260reading',
    watched: '',
  },
  {
    name: 'more than the story shows leaves doubt',
    ticket: { orderSide: 'SELL' },
    held: { 1: 130, 2: 130 },
    orders: '1:130 2:130',
    watched: '1 2?',
  },
  {
    name: 'no story: as much as the primary has left',
    held: { 1: -130 },
    onTheirWay: { 1: 65 },
    orders: '1:65 1:65exits 2:130story',
    watched: '1 2?',
  },
  {
    name: 'no story, and the primary has nothing left',
    held: { 1: 0 },
    orders: '1:130reading',
    watched: '2?',
  },
  {
    name: 'no story, for the copy of a filled stop order',
    ticket: { isThirdPartyOrder: true },
    held: { 1: 0 },
    orders: '2:260story',
    watched: '2?',
  },
  {
    name: 'direct copy passes nothing on',
    accounts: direct,
    held: { 1: 0, 2: -260 },
    orders: '1:130reading',
    watched: '2',
  },
  {
    name: 'the last exit has no lower bound',
    accounts: small(),
    ticket: one,
    held: { 1: -65, 2: -65 },
    orders: '1:65 2:65',
    watched: '1 2',
  },
  {
    name: 'an earlier one has',
    accounts: small(),
    ticket: one,
    held: { 1: -130, 2: -65 },
    orders: '1:65',
    watched: '1+',
  },
  {
    name: 'whoever follows is flat with the primary, and whoever stays open is watched',
    accounts: [...small({ multiplier: 1.5 }), accountOf(3, { multiplier: 0 })],
    ticket: one,
    held: { 1: -65, 2: -195, 3: -65 },
    orders: '1:65 2:195',
    watched: '1 2 3',
  },
  {
    name: 'what rounding has left to an account goes with a later copy, by less than a lot each time',
    accounts: small(),
    ticket: one,
    held: { 1: -195, 2: -260 },
    orders: '1:65 2:65',
    watched: '1+ 2+',
  },
  {
    name: 'what goes beyond the copy of an exit at a price of the trader’s waits until that has filled',
    ticket: { orderType: 'Limit', limitPrice: 80 },
    held: { 1: -130, 2: -325 },
    orders: '1:130 2:260 2:65primary',
    watched: '',
  },
  {
    name: 'where the primary held none, a copy takes no more than its share, and leaves the rest',
    ticket: one,
    held: { 1: 0, 2: -325 },
    orders: '1:65reading 2:130',
    watched: '2+',
  },
  {
    name: 'but it is to leave none of a position that the exit is as large as',
    accounts: small(),
    held: { 1: 0, 2: -130 },
    orders: '1:130reading 2:65',
    watched: '2',
  },
  {
    name: 'nor after an exit of everything',
    ticket: { ...one, isWhole: true },
    held: { 1: 0, 2: -325 },
    orders: '1:65reading 2:130',
    watched: '2',
  },
  {
    name: 'a copy below one lot asks nobody',
    accounts: small(),
    ticket: one,
    held: { 1: -65, 2: 0 },
    orders: '1:65',
    watched: '1',
  },
  {
    name: 'without the primary only an exit that is whole is the last one',
    accounts: small(),
    settings: { disable_primary: 1 },
    ticket: one,
    held: { 1: 0, 2: -65 },
    orders: '',
    watched: '',
  },
  {
    name: 'such a one',
    accounts: small(),
    settings: { disable_primary: 1 },
    ticket: { ...one, isWhole: true },
    held: { 1: 0, 2: -65 },
    orders: '2:65',
    watched: '2',
  },
  {
    name: "a rule's whole leg, where the trader holds more of the option",
    ticket: { ...one, isWhole: true },
    held: { 1: -195, 2: -390 },
    orders: '1:65 2:130',
    watched: '1+ 2+',
  },
  {
    name: 'whoever is yet to copy the entry that is closed is watched too',
    accounts: direct,
    held: { 1: 0, 2: 0 },
    onTheirWay: { 1: -130 },
    orders: '1:130entry',
    watched: '1 2',
  },
  {
    name: 'on paper',
    settings: { isPaperMode: 1 },
    held: { [PAPER_ACCOUNT_ID]: -130 },
    orders: '-1:130',
    watched: '-1',
  },
  {
    name: 'without the mark nothing is cut',
    ticket: { isExit: false },
    held: { 1: 0, 2: 0 },
    orders: '1:130 2:260',
    watched: '',
  },
])('$name', ({ ticket, held, orders, watched, ...state }) => {
  const positions = Object.fromEntries(Object.entries(held).map(([id, net]) => [id, { [CALL]: net }]));
  const market = marketOf({
    accounts: [primaryAccount(), accountOf(2, { multiplier: 2 })],
    positions,
    ...state,
  });
  const decision = decideOrders(ticketOf({ orderQuantity: 130, isExit: true, ...ticket }), market);
  const listed = decision.slices.map(
    ({ account, quantity, after = '' }) => `${account.id}:${quantity}${after}`,
  );
  const exits = decision.toWatch.map(
    ({ account, aim, isInDoubt }) => `${account.id}${aim === 'rest' ? '+' : ''}${isInDoubt ? '?' : ''}`,
  );
  expect([listed.join(' '), exits.join(' ')]).toEqual([orders, watched]);
});

it('an account that trades another strike is cut by the row of that one', () => {
  const positions = { 1: { [CALL]: -130 }, 2: { [CALL]: -130, 'NIFTY 29DEC2026 CE 24550': -65 } };
  const market = marketOf({ accounts: [primaryAccount(), accountOf(2, { copy_to: 1 })], positions });
  const { slices } = decideOrders(ticketOf({ orderQuantity: 130, isExit: true }), market);
  expect(slices.map(({ quantity }) => quantity)).toEqual([130, 65]);
});

it('the shift that an account had in the family is not read once it is the primary', () => {
  const market = marketOf({ accounts: [primaryAccount({ copy_to: 2 })], positions: { 1: { [CALL]: -130 } } });
  const { slices } = decideOrders(ticketOf({ orderQuantity: 130, isExit: true }), market);
  expect(slices.map(({ quantity }) => quantity)).toEqual([130]);
});
