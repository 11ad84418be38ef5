import { expect, it } from 'vitest';
import { PAPER_ACCOUNT_ID } from '../../../model';
import type { OrderTicket } from '../../records';
import { accountOf, CALL, type MarketState, marketOf, primaryAccount, ticketOf } from '../../testing/market';
import { decideOrders, type OrderSlice } from './decideOrders';
import type { OrderSnapshot } from './snapshot';

/** By account. */
type Units = Record<number, number>;

interface Case extends MarketState {
  name: string;
  ticket?: Partial<OrderTicket>;
  /** Net quantities of the call. */
  held: Units;
  /** The accounts where an exit has failed. */
  failed?: number[];
  /** Where the broker's last answer lacks the position. */
  unlisted?: number[];
  /** What the accounts owe already, and have not sent. */
  owed?: Units;
  /** Parts of what is on its way: what is traded, what somebody else has traded, and what nobody wants any more. */
  traded?: Units;
  outside?: Units;
  unwanted?: Units;
  /** Account, quantity and occasion of each order. */
  orders: string;
  /** The accounts that are watched: with "+" they are to keep a rest, with "?" only their books tell. */
  watched: string;
  /** What each account owes by this exit, where that is not what it gets. */
  owes?: string;
}

const unitsOf =
  (units: Units = {}) =>
  (account: number) =>
    units[account] ?? 0;

const both = { 1: -130, 2: -260 };
const direct = [primaryAccount({ isDirectCopy: 1 }), accountOf(2, { multiplier: 2 })];
const small = (fields = {}) => [primaryAccount(), accountOf(2, { multiplier: 0.5, ...fields })];
const equal = [primaryAccount(), accountOf(2)];
const one = { orderQuantity: 65 };
const byLevel = { exitId: 'stop loss' };
const copy = { isThirdPartyOrder: true };
const atOwnPrice = { orderType: 'Limit', limitPrice: 80 } as const;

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
    ticket: atOwnPrice,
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
    name: 'an earlier one gets the copies alone, as nobody knows what is kept',
    accounts: small(),
    settings: { disable_primary: 1 },
    ticket: one,
    held: { 1: -260, 2: -195 },
    orders: '',
    watched: '',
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
    name: 'a second exit at a price of the trader’s waits for the first',
    accounts: [primaryAccount()],
    ticket: atOwnPrice,
    held: { 1: -130 },
    resting: { 1: 65 },
    orders: '1:65 1:65exits',
    watched: '',
  },
  {
    name: 'an account without a share gets none, also where it rounds up',
    accounts: small({ multiplier: 0, thirdPartyLowerCopy: 1 }),
    held: { 1: -260, 2: -65 },
    orders: '1:130',
    watched: '1+',
  },
  {
    name: 'the exit of everything is the last one, also where nobody knows what the primary holds',
    accounts: small(),
    ticket: { ...one, isWhole: true },
    held: { 2: -130 },
    orders: '1:65story 2:130',
    watched: '1? 2',
  },
  {
    name: 'it takes all that an account holds beyond its copies',
    accounts: equal,
    held: { 1: -130, 2: -325 },
    onTheirWay: { 1: 65 },
    orders: '1:65 1:65exits 2:325',
    watched: '1 2',
  },
  {
    name: 'the copy of a filled stop order for everything is such a one before the positions show that',
    accounts: small(),
    ticket: { ...copy, ...one, isWhole: true },
    held: { 1: -65, 2: -65 },
    orders: '2:65',
    watched: '2',
  },
  {
    name: 'beside an exit that rests at the primary an earlier one takes no more than its copy',
    accounts: small(),
    ticket: one,
    held: { 1: -260, 2: -65 },
    resting: { 1: 130 },
    orders: '1:65',
    watched: '1+',
  },
  {
    name: 'what a broker lists no more waits until he does',
    held: both,
    unlisted: [1],
    orders: '1:130listing 2:260',
    watched: '1 2',
  },
  {
    name: 'beside a stop loss that has failed at the primary and leaves again, his own exit may be to close the same',
    accounts: equal,
    held: { 1: -260, 2: -130 },
    failed: [1],
    onTheirWay: { 1: 130 },
    orders: '1:130',
    watched: '1 2',
  },
  {
    name: 'or a part of it',
    accounts: equal,
    ticket: one,
    held: { 1: -260, 2: -195 },
    failed: [1],
    onTheirWay: { 1: 130 },
    orders: '1:65 2:65',
    watched: '1+ 2+',
  },
  {
    name: 'or it pays that before it is sent again',
    accounts: equal,
    ticket: one,
    held: { 1: -260, 2: -195 },
    failed: [1],
    owed: { 1: 130 },
    orders: '1:65',
    watched: '1+',
  },
  {
    name: 'but not where that has filled',
    accounts: equal,
    held: { 1: -390, 2: -260 },
    failed: [1],
    onTheirWay: { 1: 65 },
    traded: { 1: 65 },
    orders: '1:130 2:65',
    watched: '1+ 2+',
  },
  {
    name: 'a level closes on top of what the primary owes',
    accounts: equal,
    ticket: { ...one, ...byLevel },
    held: { 1: -260, 2: -130 },
    failed: [1],
    owed: { 1: 130 },
    orders: '1:65 2:65',
    watched: '1+ 2+',
  },
  {
    name: 'and the family no more than its part of that',
    accounts: equal,
    ticket: byLevel,
    held: { 1: -390, 2: -390 },
    failed: [1],
    owed: { 1: 260 },
    orders: '1:130 2:130',
    watched: '1+ 2+',
  },
  {
    name: 'what somebody else has closed there pays that',
    accounts: equal,
    ticket: { ...one, ...byLevel },
    held: { 1: -390, 2: -260 },
    failed: [1],
    owed: { 1: 65 },
    onTheirWay: { 1: 130 },
    outside: { 1: 130 },
    orders: '1:65 2:65',
    watched: '1+ 2+',
  },
  {
    name: 'what leaves there and nobody wants any more may come to nothing',
    accounts: equal,
    ticket: { ...one, ...byLevel },
    held: { 1: -260, 2: -260 },
    onTheirWay: { 1: 130, 2: 130 },
    unwanted: { 1: 130 },
    orders: '1:65',
    watched: '1+',
    owes: '1:65 2:65',
  },
  {
    name: 'then an account owes its copy, though it owes that exit as well',
    accounts: equal,
    ticket: byLevel,
    held: { 1: -260, 2: -260 },
    onTheirWay: { 1: 260 },
    unwanted: { 1: 260 },
    owed: { 2: 260 },
    orders: '1:130exits 2:130',
    watched: '1 2',
    owes: '1:130 2:130',
  },
  {
    name: 'the copy of an outside trade leaves an account its share of what the primary keeps',
    accounts: small(),
    ticket: { ...copy, orderQuantity: 195 },
    held: { 1: -455, 2: -195 },
    onTheirWay: { 1: 195 },
    orders: '2:65',
    watched: '2+',
  },
  {
    name: 'it closes no more than that, where an exit has failed at the primary',
    accounts: equal,
    ticket: copy,
    held: { 1: -260, 2: -260 },
    failed: [1],
    onTheirWay: { 1: 130 },
    outside: { 1: 65 },
    orders: '2:65',
    watched: '2+',
  },
  {
    name: 'a late copy closes nothing that the primary still holds',
    accounts: equal,
    ticket: { ...copy, isLate: true },
    held: { 1: -130, 2: -130 },
    orders: '',
    watched: '',
  },
  {
    name: 'what an account owes already it does not owe once more',
    accounts: small(),
    ticket: one,
    held: { 1: -130, 2: -130 },
    owed: { 2: 65 },
    orders: '1:65 2:65',
    watched: '1+ 2+',
    owes: '1:65',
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
])('$name', ({ ticket, held, orders, watched, owes, failed = [], unlisted = [], owed, ...state }) => {
  const positions = Object.fromEntries(Object.entries(held).map(([id, net]) => [id, { [CALL]: net }]));
  const accounts = [primaryAccount(), accountOf(2, { multiplier: 2 })];
  const market = {
    ...marketOf({ accounts, positions, ...state }),
    hasExitFailed: (account: number) => failed.includes(account),
    isUnlisted: (account: number) => unlisted.includes(account),
    owed: unitsOf(owed),
    unsent: unitsOf(owed),
    tradedOnItsWay: unitsOf(state.traded),
    outsideOnItsWay: unitsOf(state.outside),
    unwanted: unitsOf(state.unwanted),
  };
  const decision = decideOrders(ticketOf({ orderQuantity: 130, isExit: true, ...ticket }), market);
  const listed = decision.slices.map(
    ({ account, quantity, after = '' }) => `${account.id}:${quantity}${after}`,
  );
  const exits = decision.toWatch.map(
    ({ account, aim, isInDoubt }) => `${account.id}${aim === 'rest' ? '+' : ''}${isInDoubt ? '?' : ''}`,
  );
  expect([listed.join(' '), exits.join(' ')]).toEqual([orders, watched]);
  const shares = decision.owed?.map(({ account, quantity }) => `${account.id}:${quantity}`);
  if (owes) expect(shares?.join(' ')).toBe(owes);
});

const failed = { hasExitFailed: () => true };

/** The primary has sold 195, and the account copies it one and a half times. */
it.each<[string, Partial<OrderTicket>, Partial<OrderSnapshot>, Partial<OrderSlice>]>([
  ['gets its copy', one, {}, { quantity: 65, unseen: 65 }],
  [
    'gets whole lots of the last exit once they are',
    { orderQuantity: 195 },
    {},
    { quantity: 325, unseen: 260 },
  ],
  ['owes until then what may have to stay', one, failed, { quantity: 65, unseen: 0, keeps: 195 }],
  ['gets what nobody repeats', { ...one, ...atOwnPrice }, failed, { unseen: 65, keeps: 195 }],
  ['gets it where that has failed as well', one, { ...failed, owedOnLastPage: () => true }, { unseen: 65 }],
])('an account whose positions have never been read %s', (_, fields, facts, slice) => {
  const accounts = [primaryAccount(), accountOf(2, { multiplier: 1.5 })];
  const market = { ...marketOf({ accounts, positions: { 1: { [CALL]: -195 } } }), ...facts };
  const { slices } = decideOrders(ticketOf({ isExit: true, ...fields }), market);
  expect(slices.find(({ account }) => account.id === 2)).toMatchObject(slice);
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
