import { afterEach, beforeEach, expect, it } from 'vitest';
import { SandboxClock } from '../clock';
import type { Contract } from '../market/contracts';
import { Market } from '../market/market';
import { Exchange } from './exchange';
import type { OrderTerms, TradingAccount } from './tradingAccount';

let clock: SandboxClock;
let market: Market;
let account: TradingAccount;
let call: Contract;
/** What the account told about its orders. */
let events: string[];

beforeEach(() => {
  clock = new SandboxClock(new Date('2026-08-10T10:00:00').getTime());
  clock.stand();
  market = new Market(1, clock.now());
  account = new Exchange(market, 1).open('xts');
  call = market.contract('NIFTY 18AUG2026 CE 24500')!;
  events = [];
  account.on('order', (order, change) => events.push(`${change} ${order.filledQuantity}`));
  account.on('trade', ({ quantity }) => events.push(`trade ${quantity}`));
});
afterEach(() => clock.end());

const order = (changes: Partial<OrderTerms> = {}): OrderTerms => ({
  contract: call,
  side: 'BUY',
  quantity: 130,
  limitPrice: 0,
  triggerPrice: 0,
  tag: 'PV',
  ...changes,
});

it('fills a market order at the last price', () => {
  account.place(order());
  expect(events).toEqual(['new 0', 'filled 130', 'trade 130']);
  expect(account.trades[0]?.price).toBe(market.price(call));
  expect(account.holdings()).toEqual({ [call.symbol]: 130 });
});

it.each([
  ['a buyer once the market falls to the limit', 'BUY', -20, 24_300],
  ['a seller once it rises there', 'SELL', 20, 24_700],
] as const)('fills %s', (_who, side, away, spot) => {
  const placed = account.place(order({ side, limitPrice: Math.round(market.price(call)) + away }));
  market.step({ NIFTY: 24_500 });
  expect(placed.status).toBe('open');
  market.step({ NIFTY: spot });
  expect(placed.status).toBe('filled');
});

it('lets a stop order wait for its trigger', () => {
  const price = Math.round(market.price(call));
  const placed = account.place(order({ side: 'SELL', triggerPrice: price - 30, limitPrice: price - 100 }));
  market.step({ NIFTY: 24_600 });
  expect(placed.status).toBe('waiting');
  market.step({ NIFTY: 24_400 });
  expect(events).toEqual(['new 0', 'triggered 0', 'filled 130', 'trade 130']);
});

it('fills in parts where the market is thin, and cancels the rest on request', () => {
  account.depth = 65;
  const placed = account.place(order({ quantity: 195 }));
  market.step();
  account.cancel(placed.id);
  market.step();
  expect(events).toEqual([
    'new 0',
    'partlyFilled 65',
    'trade 65',
    'partlyFilled 130',
    'trade 65',
    'cancelled 130',
  ]);
  expect(account.holdings()).toEqual({ [call.symbol]: 130 });
  expect(() => account.cancel(placed.id)).toThrow('already cancelled');
});

it('cancels at once what an immediate order leaves open', () => {
  expect(account.place(order({ limitPrice: 0.05, isImmediate: true })).status).toBe('cancelled');
});

it('begins each day with new books, and with what was held the day before', () => {
  const expiring = market.contract('NIFTY 11AUG2026 PE 24500')!;
  account.place(order());
  const price = market.price(call);
  account.place(order({ contract: expiring }));
  account.place(order({ limitPrice: 0.05 }));
  clock.jump('2026-08-12T10:00:00');
  market.followClock();
  expect(account.orders.map(({ status }) => status)).toEqual(['filled', 'filled', 'cancelled']);
  expect([account.ordersToday, account.tradesToday]).toEqual([[], []]);
  expect([...account.positions.values()]).toMatchObject([
    { contract: call, carriedQuantity: 130, carriedPrice: price, netQuantity: 130, buyQuantity: 0 },
  ]);
  expect(account.place(order({ contract: expiring })).reason).toBe('The contract has expired');
});

it('rejects what the broker has taken but cannot trade', () => {
  const far = { side: 'SELL', quantity: 1_755 } as const;
  account.funds = 6_000_000;
  account.place(order(far));
  account.place(order(far));
  account.place(order({ quantity: 65 }));
  clock.jump('2026-08-10T15:30:00');
  account.place(order());
  account.rejects = ({ tag }) => (tag === 'PV R1' ? 'self trade' : undefined);
  account.place(order({ tag: 'PV R1' }));
  expect(account.orders.map((each) => each.reason)).toEqual([
    '',
    'Margin exceeds the available funds',
    '',
    'The market is closed',
    'self trade',
  ]);
});
