import type { TradingAccount } from '../../../../sandbox';
import { now } from '../../../model';
import type { Scene } from '../scenes/scene';

type Market = Scene['market'];

/** What the account has gained today, as its broker reckons it. */
export const mtmOf = ({ positions, market }: TradingAccount): number =>
  [...positions.values()].reduce(
    (sum, { contract, netQuantity, carriedQuantity, carriedPrice, buyValue, sellValue }) =>
      sum + netQuantity * market.price(contract) + sellValue - buyValue - carriedQuantity * carriedPrice,
    0,
  );

const indices = {
  NIFTY: {
    interval: 50,
    expiry: () => (now() < new Date('2026-08-12').getTime() ? '11AUG2026' : '18AUG2026'),
  },
  SENSEX: { interval: 100, expiry: () => '13AUG2026' },
};

/** What a call and a put of the nearest expiry cost together, at the strike next to the index. */
export const premiumOf = (market: Market, index: keyof typeof indices = 'NIFTY'): number => {
  const { interval, expiry } = indices[index];
  const strike = Math.round(market.spots.get(index)!.value / interval) * interval;
  return ['CE', 'PE'].reduce(
    (sum, type) => sum + market.price(market.contract(`${index} ${expiry()} ${type} ${strike}`)!),
    0,
  );
};

/** By how many percent the sold options of one type are worth more than those of the other. */
export const imbalanceOf = ({ positions, market }: TradingAccount): number => {
  const [calls, puts] = ['CE', 'PE'].map((type) =>
    [...positions.values()]
      .filter(({ contract }) => contract.type === type)
      .reduce((sum, { contract, netQuantity }) => sum - netQuantity * market.price(contract), 0),
  ) as [number, number];
  const less = Math.min(calls, puts);
  return less > 0 ? (100 * Math.abs(calls - puts)) / less : 0;
};

const STEP = 0.001;
const volatilities = new WeakMap<Market, number>();

/** Makes the options of the index dearer or cheaper, bit by bit, until a straddle costs `goal`. */
export const movePremium = (market: Market, goal: number): void => {
  const sign = Math.sign(goal - premiumOf(market));
  let volatility = volatilities.get(market) ?? 0.12;
  while (sign * (goal - premiumOf(market)) > 0 && volatility > STEP && volatility < 3) {
    volatility += sign * STEP;
    market.setVolatility({ NIFTY: volatility });
  }
  volatilities.set(market, volatility);
};
