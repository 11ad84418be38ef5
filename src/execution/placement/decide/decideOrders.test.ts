import { describe, expect, it } from 'vitest';
import type { OrderTicket } from '../../records';
import { accountOf, CALL, type MarketState, marketOf, primaryAccount, ticketOf } from '../../testing/market';
import { decideOrders } from './decideOrders';

const family = (fields = {}) => accountOf(2, fields);

interface Case {
  name: string;
  ticket?: Partial<OrderTicket>;
  market?: MarketState;
  /** Account and quantity of each order. */
  orders: string;
  notices?: string[];
}

const limits: Case[] = [
  { name: 'a plain order goes to the primary', orders: '1:65' },
  {
    name: 'an odd quantity becomes whole lots',
    ticket: { orderQuantity: 100 },
    orders: '1:65',
  },
  {
    name: 'slices of the freeze quantity, in whole lots',
    ticket: { orderQuantity: 3900 },
    orders: '1:1755 1:1755 1:390',
  },
  {
    name: 'slices of the user, where they are smaller',
    ticket: { orderQuantity: 325 },
    market: { settings: { order_slice_lot: '2' } },
    orders: '1:130 1:130 1:65',
  },
  {
    name: 'one slice while the freeze quantity is unknown',
    ticket: { orderQuantity: 3900 },
    market: { freezeQuantity: 0 },
    orders: '1:3900',
  },
  {
    name: 'an account that loses the smallest leg gets no other, unless it takes one lot for less',
    ticket: { orderQuantity: 130, smallestLegLots: { NIFTY: 1 } },
    market: {
      accounts: [
        primaryAccount(),
        family({ multiplier: 0.5 }),
        accountOf(3, { multiplier: 0.5, thirdPartyLowerCopy: 1 }),
        accountOf(4, { multiplier: 0.25 }),
      ],
    },
    orders: '1:130 3:65',
    notices: ['user2 was left out: some legs are below one lot.'],
  },
  {
    name: 'the same account where the stream of the primary copies',
    ticket: { orderQuantity: 130, smallestLegLots: { NIFTY: 1 } },
    market: { accounts: [primaryAccount({ isDirectCopy: 1 }), family({ multiplier: 0.5 })] },
    orders: '1:130',
    notices: ['user2 gets only some of the legs.'],
  },
  {
    name: 'an account that is too small for the leg of another index',
    ticket: { orderQuantity: 130, smallestLegLots: { NIFTY: 2, SENSEX: 1 } },
    market: { accounts: [primaryAccount(), family({ nifty_multiplier: 1, sensex_multiplier: 0.5 })] },
    orders: '1:130',
    notices: ['user2 was left out: some legs are below one lot.'],
  },
  {
    name: 'a contract without a lot size',
    market: { lotSize: 0 },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : The lot size of this contract is unknown.`],
  },
  {
    name: 'a quantity that is no number',
    ticket: { orderQuantity: Number.NaN },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : The quantity is unknown.`],
  },
  {
    name: 'a price that is no number',
    ticket: { orderType: 'Limit', limitPrice: Number.NaN },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : The price is unknown.`],
  },
  {
    name: 'a protection that takes any price',
    ticket: { orderType: 'Market Protection', limitPrice: 120 },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : 120 % is too far from the market.`],
  },
  {
    name: 'a stop-loss order without a trigger',
    ticket: { orderType: 'SL', limitPrice: 0 },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : The price is unknown.`],
  },
  {
    name: 'a call nearer the money than two strikes out of it',
    ticket: { tradingSymbol: 'NIFTY 29DEC2026 CE 24550' },
    market: { settings: { max_strike: 2 } },
    orders: '',
    notices: ['Selected strike 24550 exceeds your allowed max strike range OTM2'],
  },
  {
    name: 'a call two strikes out of the money',
    ticket: { tradingSymbol: 'NIFTY 29DEC2026 CE 24600' },
    market: { settings: { max_strike: 2 } },
    orders: '1:65',
  },
  {
    name: 'a put above the ATM strike, with the limit at the money',
    ticket: { tradingSymbol: 'NIFTY 29DEC2026 PE 24550' },
    market: { settings: { max_strike: 0 } },
    orders: '',
    notices: ['Selected strike 24550 exceeds your allowed max strike range ATM'],
  },
  {
    name: 'a call three strikes in the money, with two allowed',
    ticket: { tradingSymbol: 'NIFTY 29DEC2026 CE 24350' },
    market: { settings: { max_strike: -2 } },
    orders: '',
    notices: ['Selected strike 24350 exceeds your allowed max strike range ITM-2'],
  },
  {
    name: 'any strike while the ATM strike is unknown',
    market: { settings: { max_strike: 2 }, atmStrike: 0 },
    orders: '1:65',
  },
  {
    name: 'a strike beyond the limit that the primary holds',
    market: { settings: { max_strike: 2 }, positions: { 1: { [CALL]: -65 } } },
    orders: '1:65',
  },
  {
    name: 'a strike beyond the limit that only the one account of the order holds',
    ticket: { isSingleOrder: true, positionBroker: family() },
    market: {
      settings: { max_strike: 2 },
      accounts: [primaryAccount(), family()],
      positions: { 2: { [CALL]: -65 } },
    },
    orders: '2:65',
  },
];

const caps: Case[] = [
  {
    name: 'a buy up to the cap',
    ticket: { orderQuantity: 195 },
    market: { settings: { max_nifty_qty: 300 }, positions: { 1: { [CALL]: 130 } } },
    orders: '1:130',
    notices: ['Qty reduced to 130 for user1 (Max: 300)'],
  },
  {
    name: 'a buy with less than a lot of room',
    market: { settings: { max_nifty_qty: 300 }, positions: { 1: { [CALL]: 260 } } },
    orders: '',
    notices: ['Order Cancelled: NIFTY 300 Limit reached for user1'],
  },
  {
    name: 'a second buy while the first is on its way',
    ticket: { orderQuantity: 195 },
    market: { settings: { max_nifty_qty: 260 }, onTheirWay: { 1: 195 } },
    orders: '1:65',
    notices: ['Qty reduced to 65 for user1 (Max: 260)'],
  },
  {
    name: 'a sell has room down to the cap on the other side',
    ticket: { orderSide: 'SELL', orderQuantity: 455 },
    market: { settings: { max_common_qty: '260' }, positions: { 1: { [CALL]: 195 } } },
    orders: '1:455',
  },
  {
    name: 'the cap grows with the account and counts the strike that it trades',
    ticket: { orderQuantity: 195 },
    market: {
      settings: { max_common_qty: 195 },
      accounts: [primaryAccount(), family({ multiplier: 2, copy_to: 1 })],
      positions: { 2: { 'NIFTY 29DEC2026 CE 24550': 260 } },
    },
    orders: '1:195 2:130',
    notices: ['Qty reduced to 130 for user2 (Max: 390)'],
  },
  {
    name: 'a rejected copy may go as far when it is placed again',
    ticket: { isSingleOrder: true, positionBroker: family(), orderUniqueIdentifier: 'PV R1' },
    market: {
      settings: { max_common_qty: 195 },
      accounts: [primaryAccount(), family({ multiplier: 2 })],
      positions: { 2: { [CALL]: 195 } },
    },
    orders: '2:65',
  },
  {
    name: 'the cap of a multiplier with decimals',
    ticket: { orderQuantity: 650 },
    market: {
      settings: { max_common_qty: 650 },
      accounts: [primaryAccount(), family({ multiplier: 0.4815 })],
      positions: { 2: { [CALL]: 65 } },
    },
    orders: '1:650 2:195',
    notices: ['Qty reduced to 195 for user2 (Max: 312.97)'],
  },
];

const copying: Case[] = [
  {
    name: 'multipliers: of the index, else the base one; never of the primary',
    market: {
      accounts: [
        primaryAccount({ multiplier: 0, nifty_multiplier: -3 }),
        family({ multiplier: 5, nifty_multiplier: 2 }),
        accountOf(3, { multiplier: 3, nifty_multiplier: 0 }),
        accountOf(4, { multiplier: null }),
      ],
    },
    orders: '1:65 2:130 3:195',
  },
  {
    name: 'accounts in the order of the user, each once',
    market: {
      settings: { broker_sorting: '[7, "3", 7]' },
      accounts: [accountOf(3), primaryAccount(), accountOf(7)],
    },
    orders: '7:65 3:65 1:65',
  },
  {
    name: 'a family account without copying, and a stopped one',
    market: {
      accounts: [primaryAccount(), family({ copyTradeStatus: 0 }), accountOf(3)],
      stopped: { 3: true },
    },
    orders: '1:65',
  },
  {
    name: 'an exit of a stopped account',
    ticket: { isSingleOrder: true, isExitSecondary: true, positionBroker: family() },
    market: { accounts: [primaryAccount(), family({ multiplier: 4 })], stopped: { 2: true } },
    orders: '2:65',
  },
  {
    name: 'an exit, on a stopped account whose safe exit runs, and on one whose does not',
    ticket: { isExit: true },
    market: {
      accounts: [primaryAccount(), family(), accountOf(3)],
      positions: { 1: { [CALL]: -65 }, 2: { [CALL]: -65 }, 3: { [CALL]: -65 } },
      stopped: { 2: true, 3: true },
      waiting: [3],
    },
    orders: '1:65 3:65',
  },
  {
    name: 'no session',
    market: { accounts: [primaryAccount(), family({ token: null, tag: 'Aunt' })] },
    orders: '1:65',
    notices: ['Broker user2 is not connected. Please Generate Token again.'],
  },
  {
    name: 'less than a lot, on an account that takes it and on one that does not',
    market: {
      accounts: [
        primaryAccount(),
        family({ multiplier: 0.5 }),
        accountOf(3, { multiplier: 0.5, thirdPartyLowerCopy: 1 }),
      ],
    },
    orders: '1:65 3:65',
  },
  {
    name: 'an outside order of the primary',
    ticket: { isThirdPartyOrder: true },
    market: { accounts: [primaryAccount({ isDirectCopy: 1 }), family()] },
    orders: '2:65',
  },
  {
    name: 'the copy of a slice of an exit, where the copy before it has closed all',
    ticket: { isThirdPartyOrder: true, isExit: true },
    market: {
      accounts: [primaryAccount({ isDirectCopy: 1 }), family()],
      positions: { 1: { [CALL]: 0 }, 2: { [CALL]: 0 } },
    },
    // The broker is asked whether the account holds any.
    orders: '2:65',
  },
  {
    name: 'a disabled primary',
    market: { settings: { disable_primary: 1 }, accounts: [primaryAccount(), family()] },
    orders: '2:65',
  },
  {
    name: 'an exit of what a disabled primary alone still holds',
    ticket: { isExit: true },
    market: {
      settings: { disable_primary: 1 },
      accounts: [primaryAccount(), family()],
      positions: { 1: { [CALL]: -65 }, 2: { [CALL]: 0 } },
    },
    // The broker is asked whether the account holds any.
    orders: '2:65',
    notices: [`user1 : holds ${CALL} and got no exit: "Disable Primary Broker Order" is on.`],
  },
  {
    name: 'a stop-loss order',
    ticket: { orderType: 'SL', limitPrice: 120 },
    market: { accounts: [primaryAccount(), family()] },
    orders: '1:65',
  },
  {
    name: 'an order that no account takes',
    market: { accounts: [primaryAccount({ copyTradeStatus: 0 }), family()], stopped: { 2: true } },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : No account takes this order.`],
  },
  {
    name: 'half a lot',
    ticket: { orderQuantity: 32.5 },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : It is for less than a lot.`],
  },
  {
    name: 'an outside order of a primary without a family',
    ticket: { isThirdPartyOrder: true },
    orders: '',
  },
  {
    name: 'a stop-loss order of a disabled primary',
    ticket: { orderType: 'SL', limitPrice: 120 },
    market: { settings: { disable_primary: 1 }, accounts: [primaryAccount(), family()] },
    orders: '',
  },
  {
    name: 'a primary whose stream copies the fills',
    market: { accounts: [primaryAccount({ isDirectCopy: 1 }), family()] },
    orders: '1:65',
  },
  {
    name: 'a primary whose stream would copy the fills, but that takes no orders',
    market: { accounts: [primaryAccount({ isDirectCopy: 1 }), family()], stopped: { 1: true } },
    orders: '2:65',
  },
  {
    name: 'an exit where that primary is not connected',
    ticket: { isExit: true },
    market: {
      accounts: [primaryAccount({ isDirectCopy: 1, token: undefined }), family()],
      positions: { 1: { [CALL]: -130 }, 2: { [CALL]: -130 } },
    },
    orders: '2:65',
    notices: ['Broker user1 is not connected. Please Generate Token again.'],
  },
  ...[1, 2].map((wrong) => ({
    name: `an exit where account ${wrong} passes for larger than it can be`,
    ticket: { isExit: true, orderQuantity: wrong === 1 ? 65e9 : 130 },
    market: {
      accounts: [primaryAccount({ isDirectCopy: 2 - wrong }), family(), accountOf(3)],
      positions: {
        1: { [CALL]: -130 },
        2: { [CALL]: -130 },
        3: { [CALL]: -130 },
        [wrong]: { [CALL]: -65e9 },
      },
    },
    orders: wrong === 1 ? '2:130 3:130' : '1:130 3:130',
    notices: [
      `user${wrong} : BUY Order Failed for ${CALL}, message : 65000000000 units cannot be right. Please check the positions at the broker.`,
    ],
  })),
  {
    name: 'a primary of a kind whose stream does not copy fills',
    market: { accounts: [primaryAccount({ isDirectCopy: 1, brokerName: 'Kotak' }), family()] },
    orders: '1:65 2:65',
  },
];

const twentyPositions = Object.fromEntries(
  Array.from({ length: 20 }, (_, place) => [`NIFTY 29DEC2026 PE ${23_000 + place * 50}`, -65]),
);

const twentyExpired = Object.fromEntries(
  Object.entries(twentyPositions).map(([option, units]) => [option.replace('2026', '2020'), units]),
);

const EXPIRED = 'NIFTY 29DEC2020 CE 24500';

const paper: Case[] = [
  {
    name: 'the paper account alone, unsliced and without multipliers',
    ticket: { orderQuantity: 3900 },
    market: { settings: { isPaperMode: 1 }, accounts: [primaryAccount(), family()] },
    orders: '-1:3900',
  },
  {
    name: 'nothing for nothing',
    ticket: { orderQuantity: 0 },
    market: { settings: { isPaperMode: 1 } },
    orders: '',
  },
  {
    name: 'a twenty-first position',
    market: { settings: { isPaperMode: 1 }, positions: { [-1]: twentyPositions } },
    orders: '',
    notices: [
      'You can not open more than 20 open positions, please close some positions before placing new orders. or switch to live trading',
    ],
  },
  {
    name: 'an option that has expired',
    ticket: { tradingSymbol: EXPIRED, isExit: true },
    market: { settings: { isPaperMode: 1 }, positions: { [-1]: { [EXPIRED]: -65 } } },
    orders: '',
    notices: [`BUY Order Failed for ${EXPIRED}, message : The option has expired.`],
  },
  {
    name: 'the same by a level, which tries again and would say so each time',
    ticket: { tradingSymbol: EXPIRED, isExit: true, exitId: 'level' },
    market: { settings: { isPaperMode: 1 }, positions: { [-1]: { [EXPIRED]: -65 } } },
    orders: '-1:65',
  },
  {
    name: 'a position beside twenty that have expired',
    market: { settings: { isPaperMode: 1 }, positions: { [-1]: twentyExpired } },
    orders: '-1:65',
  },
  {
    name: 'more of an open position beside nineteen others',
    ticket: { tradingSymbol: 'NIFTY 29DEC2026 PE 23000' },
    market: { settings: { isPaperMode: 1 }, positions: { [-1]: twentyPositions } },
    orders: '-1:65',
  },
  {
    name: 'the cap',
    ticket: { orderQuantity: 130 },
    market: { settings: { isPaperMode: 1, max_nifty_qty: 100 } },
    orders: '-1:65',
    notices: ['Qty reduced to 65 for (Max: 100)'],
  },
  {
    name: 'the reached cap',
    market: { settings: { isPaperMode: 1, max_nifty_qty: 65 }, positions: { [-1]: { [CALL]: 65 } } },
    orders: '',
    notices: ['Order Cancelled: NIFTY 65 Limit reached for'],
  },
  {
    name: 'a stop-loss order, which would be booked as filled',
    ticket: { orderType: 'SL', limitPrice: 120 },
    market: { settings: { isPaperMode: 1 } },
    orders: '',
    notices: [`BUY Order Failed for ${CALL}, message : Paper trading has no stop-loss orders.`],
  },
];

const check = ({ ticket, market, orders, notices = [] }: Case) => {
  const { slices, remarks } = decideOrders(ticketOf(ticket), marketOf(market));
  expect(slices.map(({ account, quantity }) => `${account.id}:${quantity}`).join(' ')).toBe(orders);
  expect(remarks.flatMap((remark) => ('notice' in remark ? remark.notice : []))).toEqual(notices);
};

describe('how many units each account trades', () => {
  it.each(limits)('limits: $name', check);
  it.each(caps)('caps: $name', check);
  it.each(copying)('copying: $name', check);
  it.each(paper)('paper: $name', check);
});

describe('the order tag', () => {
  it.each([
    ['PV', {}],
    ['PV PC 24600', { priceRule: { code: 'PC', strike: 24_600 } }],
    ['PV R2', { orderUniqueIdentifier: 'PV R2', priceRule: { code: 'PA', strike: 1 } }],
  ] as const)('%s', (tag, ticket) => {
    expect(decideOrders(ticketOf(ticket), marketOf()).request.orderUniqueIdentifier).toBe(tag);
  });
});

describe('the price', () => {
  const protectedBy = (limit_price: number) => ({ open_order_type: 'Market Protection', limit_price });
  const marketLimit = { open_order_type: 'Market Limit' };
  it.each<[expected: string, quote: number, ticket: Partial<OrderTicket>, settings?: object]>([
    ['MARKET 0', 100, {}],
    ['MARKET 0', 100, { orderType: 'Market', limitPrice: 5 }, protectedBy(5)],
    ['LIMIT 102.35', 100, { orderType: 'Limit', limitPrice: 102.37 }],
    ['LIMIT 102.35', 0, { orderType: 'Limit', limitPrice: 102.37 }],
    ['LIMIT 0.05', 100, { orderType: 'Limit', limitPrice: 0.01 }],
    ['LIMIT 105', 100, { orderType: 'Market Protection', limitPrice: 5 }],
    ['MARKET 0', 0, { orderType: 'Market Protection', limitPrice: 5 }],
    ['LIMIT 104', 99.05, {}, protectedBy(5)],
    ['LIMIT 94.1', 99.05, { orderSide: 'SELL' }, protectedBy(5)],
    ['MARKET 0', 99.05, {}, protectedBy(0)],
    ['LIMIT 0.05', 0.4, { orderSide: 'SELL' }, protectedBy(5)],
    ['LIMIT 0.3', 0.2, {}, protectedBy(10)],
    ['LIMIT 0.4', 0.25, {}, protectedBy(10)],
    ['LIMIT 0.35', 0.25, {}, marketLimit],
    ['LIMIT 0.7', 0.5, {}, marketLimit],
    ['LIMIT 0.95', 0.7, {}, marketLimit],
    ['LIMIT 1.1', 0.8, {}, marketLimit],
    ['LIMIT 110', 100, {}, marketLimit],
    ['StopLimit 120', 0, { orderType: 'SL', limitPrice: 120 }],
    ['MARKET 85.2', 85.2, { orderType: 'Market' }, { isPaperMode: 1 }],
    ['MARKET 85.2', 85.2, {}, { isPaperMode: 1, ...protectedBy(5) }],
    ['LIMIT 80', 85.2, { orderType: 'Limit', limitPrice: 80 }, { isPaperMode: 1 }],
  ])('%s at %d for %o and %o', (expected, quote, ticket, settings) => {
    const { request } = decideOrders(ticketOf(ticket), marketOf({ settings, quotes: { 40500: quote } }));
    expect(`${request.orderType} ${request.limitPrice}`).toBe(expected);
    expect(request.stopPrice).toBe(ticket.orderType === 'SL' ? 120 : 0);
  });
});
