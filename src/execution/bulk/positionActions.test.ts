import { describe, expect, it } from 'vitest';
import type { PositionsStoryRow } from '../../model';
import {
  openPositions,
  ordersFor,
  ordersToMatch,
  type PositionOrder,
  restrictedPositions,
  selectedPositions,
} from './positionActions';

const row = (tradingSymbol: string, netQuantity: number) => {
  const [instrument, expiry, derivativeType] = tradingSymbol.split(' ');
  return { tradingSymbol, netQuantity, instrument, expiry, derivativeType } as PositionsStoryRow;
};

const shortCall = row('NIFTY 17JUL2025 CE 24500', -130);
const shortPut = row('NIFTY 17JUL2025 PE 24500', -65);
const longPut = row('SENSEX 22JUL2025 PE 80000', 195);
const flat = row('NIFTY 17JUL2025 CE 25000', 0);
const story = [shortCall, shortPut, longPut, flat];

const lots = { sizeOf: () => 65, round: (q: number, lot: number) => Math.max(Math.floor(q / lot), 1) * lot };
const roundingUp = { ...lots, round: (q: number, lot: number) => Math.ceil(q / lot) * lot };
const described = (orders: PositionOrder[]) =>
  orders.map(({ orderSide, quantity }) => `${orderSide} ${quantity}`);

describe('which positions', () => {
  it('open ones, by option type only the sold ones, without what the screen hides', () => {
    expect(openPositions(story)).toEqual([shortCall, shortPut, longPut]);
    expect(openPositions(story, 'PE')).toEqual([shortPut]);
    expect(openPositions(story, 'ALL', { instrumentFilters: { SENSEX: false }, expiryFilters: {} })).toEqual([
      shortCall,
      shortPut,
    ]);
    const expiryFilters = { 'NIFTY::17JUL2025': false };
    expect(openPositions(story, 'ALL', { instrumentFilters: {}, expiryFilters })).toEqual([longPut]);
  });

  it.each([
    ['B', [longPut]],
    ['S', [shortCall, shortPut]],
    ['L', [shortPut]],
    ['SENSEX', [longPut]],
    ['something else', []],
  ])('restricted to %s', (restriction, chosen) => {
    const mtm = (position: PositionsStoryRow) => ({ [-130]: 500, [-65]: -20 })[position.netQuantity];
    expect(restrictedPositions(story, restriction, mtm)).toEqual(chosen);
  });

  it('selected ones, however their symbols are written', () => {
    expect(selectedPositions(story, [' nifty 17jul2025 ce 24500 '])).toEqual([shortCall]);
    expect(selectedPositions(story, [])).toEqual(story);
  });
});

describe('how much of a position', () => {
  it.each([
    ['exit', -130, 0.5, true, lots, ['BUY 65']],
    ['exit', -130, 0.25, true, lots, ['BUY 65']],
    ['exit', 130, 0, true, lots, ['SELL 130']],
    ['exit', 130, 650, false, lots, ['SELL 130']],
    ['exit', 130, 0, false, lots, []],
    ['exit', -100, 1, true, roundingUp, ['BUY 65']],
    ['exit', -30, 1, true, lots, []],
    ['add', -130, 0.5, true, lots, ['SELL 65']],
    ['add', 130, 650, false, lots, ['BUY 650']],
  ] as const)('%s %d: %d (a fraction: %s)', (action, net, quantity, isPercentage, rounding, orders) => {
    expect(
      described(
        ordersFor(action, [row('NIFTY 17JUL2025 CE 24500', net)], { quantity, isPercentage }, rounding),
      ),
    ).toEqual(orders);
  });

  it.each([
    ['half', [-130, 65, 65], ['BUY 65']],
    ['half', [-260, 195, 65], ['BUY 130', 'SELL 65']],
    ['half', [-65, 65], ['BUY 65', 'SELL 65']],
    ['half', [65, 65], ['SELL 65', 'SELL 65']],
    ['one lot', [-130, 130, 65], ['BUY 65', 'SELL 65']],
    ['all', [-100, 65], ['BUY 65', 'SELL 65']],
  ])('leaves hedges to what stays sold: %s of %o', (share, nets, orders) => {
    const rows = nets.map((net, place) => row(`NIFTY 17JUL2025 CE ${24500 + 50 * place}`, net));
    const quantity = { half: 0.5, 'one lot': 65, all: 1 }[share]!;
    const size = { quantity, isPercentage: share !== 'one lot' };
    expect(described(ordersFor('exit', rows, size, lots))).toEqual(orders);
  });

  it.each(['NIFTY 17JUL2025 PE 24000', 'NIFTY 24JUL2025 CE 25000', 'SENSEX 17JUL2025 CE 80000'])(
    'keeps back no %s for a sold call',
    (bought) => {
      const rows = [shortCall, row(bought, 65)];
      const half = { quantity: 0.5, isPercentage: true };
      expect(described(ordersFor('exit', rows, half, lots))).toEqual(['BUY 65', 'SELL 65']);
    },
  );

  it('is all of it where the lot size is unknown: the order is then refused by name', () => {
    const noLots = { sizeOf: () => 0, round: () => 0 };
    const size = { quantity: 0.5, isPercentage: true };
    expect(described(ordersFor('exit', [shortCall], size, noLots))).toEqual(['BUY 130']);
    expect(described(ordersToMatch([shortCall], 65, noLots))).toEqual(['BUY 130']);
  });

  it.each([
    [-260, ['BUY 130']],
    [-65, ['SELL 65']],
    [195, ['SELL 65']],
    [65, ['BUY 65']],
    [-100, []],
    [130, []],
  ])('%d to a size of 130', (net, orders) => {
    expect(described(ordersToMatch([row('NIFTY 17JUL2025 CE 24500', net)], 130, lots))).toEqual(orders);
  });
});
