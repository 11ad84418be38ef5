import { describe, expect, it } from 'vitest';
import type { PayoffLeg } from '../../shell/records';
import { caculateLossAndProfit } from './caculateLossAndProfit';
import { priceTicksOf, seriesOf } from './chartFigures';

/** "-65 CE 24500 120" is 65 calls sold for 120. */
const payoffOf = (...legs: string[]) =>
  caculateLossAndProfit(
    legs.map((leg) => {
      const [quantity, type, strike, premium] = leg.split(' ');
      return {
        action: Number(quantity) > 0 ? 'Buy' : 'Sell',
        qty: Math.abs(Number(quantity)),
        type: type as PayoffLeg['type'],
        strikePrice: Number(strike),
        premium: Number(premium),
        instrumentName: 'NIFTY',
      };
    }),
  );

describe('the payoff at expiry', () => {
  const ENDLESS = 'Unlimited';
  it.each([
    ['bought call', ['65 CE 24500 120.35'], ENDLESS, -120.35 * 65, [24_621]],
    ['bought put, dear', ['65 PE 24500 812.5'], ENDLESS, -812.5 * 65, [23_688]],
    ['sold put', ['-65 PE 24500 100'], 100 * 65, ENDLESS, [24_400]],
    ['debit spread', ['65 CE 24500 130.4', '-65 CE 24700 50.15'], 119.75 * 65, -80.25 * 65, [24_581]],
    [
      'sold straddle in paise',
      ['-65 PE 24500 50.05', '-65 CE 24500 149.95'],
      200 * 65,
      ENDLESS,
      [24_300, 24_700],
    ],
    [
      'butterfly',
      ['65 CE 24500 150', '-130 CE 24700 60', '65 CE 24900 20'],
      150 * 65,
      -50 * 65,
      [24_550, 24_850],
    ],
    ['one option bought and sold', ['65 CE 24500 100', '-65 CE 24500 130'], 30 * 65, 0, []],
    ['range forward for nothing', ['65 CE 24700 40', '-65 PE 24300 40'], ENDLESS, ENDLESS, [24_300]],
    ['five puts and a call', ['-325 PE 24500 200', '-65 CE 24500 200'], 1200 * 65, ENDLESS, [24_260, 25_700]],
    [
      'five calls and a put',
      ['65 PE 24500 200.1', '325 CE 24500 200'],
      ENDLESS,
      -1200.1 * 65,
      [23_300, 24_741],
    ],
    ['a crossing that would need a price below 0', ['1 PE 900 10', '100 CE 900 10'], ENDLESS, -1010, [911]],
  ])('%s', (_, legs, profit, loss, breakEvens) => {
    const result = payoffOf(...legs);
    const near = (figure: number | string) => (typeof figure === 'number' ? expect.closeTo(figure) : figure);
    expect(result.hasUnlimitedProfit ? ENDLESS : result.maxProfit).toEqual(near(profit));
    expect(result.hasUnlimitedLoss ? ENDLESS : result.maxLoss).toEqual(near(loss));
    expect(result.breakevenPoints.map(({ price }) => price)).toEqual(breakEvens);
  });

  it('reaches 500 and the premiums beyond the strikes, and keeps every tenth price', () => {
    const { priceRange, payoffs } = payoffOf('65 CE 24500 120.35');
    expect([priceRange[0], priceRange.at(-1)]).toEqual([23_879, 25_121]);
    expect(payoffs.slice(0, 2).map(({ price }) => price)).toEqual([23_880, 23_890]);
    expect(payoffOf()).toMatchObject({
      priceRange: [],
      breakevenPoints: [],
      maxProfit: -Infinity,
      maxLoss: 0,
    });
  });
});

describe('the chart', () => {
  it('gives each point to one series, 0 to the profits', () => {
    const series = seriesOf([-5, 0, 5].map((profit) => ({ price: 1, profit })));
    expect(series.map(({ Profit, Loss }) => [Profit, Loss])).toEqual([
      [null, -5],
      [0, null],
      [5, null],
    ]);
  });

  it.each([
    [1100, [24_000, 24_500], 24_500],
    [5000, [24_000, 24_500], 28_500],
    [7000, [24_000, 25_000], 30_000],
    [12_000, [24_000, 26_000], 34_000],
    [12_430, [24_000, 26_000], 36_000],
  ])('has its ticks at round prices within a span of %i', (span, firstTwo, last) => {
    const ticks = priceTicksOf(23_570, 23_570 + span);
    expect([ticks.slice(0, 2), ticks.at(-1)]).toEqual([firstTwo, last]);
  });
});
