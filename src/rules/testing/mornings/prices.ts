import type { TradingAccount } from '../../../../sandbox';
import { now } from '../../../model';
import type { Scene } from '../scenes/scene';

type Market = Scene['market'];

/** What the account has brought today, as its broker reckons it. */
export const mtmOf = ({ positions, market }: TradingAccount): number =>
  [...positions.values()].reduce(
    (sum, { contract, netQuantity, carriedQuantity, carriedPrice, buyValue, sellValue }) =>
      sum + netQuantity * market.price(contract) + sellValue - buyValue - carriedQuantity * carriedPrice,
    0,
  );

/** The expiry that the program shows by itself. */
export const nearestExpiry = (): string =>
  now() < new Date('2026-08-12').getTime() ? '11AUG2026' : '18AUG2026';

/** What a call and a put of the nearest expiry cost together, at the strike next to the index. */
export const premiumOf = (market: Market): number => {
  const strike = Math.round(market.spots.get('NIFTY')!.value / 50) * 50;
  return ['CE', 'PE'].reduce(
    (sum, type) => sum + market.price(market.contract(`NIFTY ${nearestExpiry()} ${type} ${strike}`)!),
    0,
  );
};

const STEP = 0.001;
const volatilities = new WeakMap<Market, number>();

/** Makes the options of the index dearer or cheaper, bit by bit, until a straddle costs so much. */
export const movePremium = (market: Market, goal: number): void => {
  const sign = Math.sign(goal - premiumOf(market));
  let volatility = volatilities.get(market) ?? 0.12;
  while (sign * (goal - premiumOf(market)) > 0 && volatility > STEP && volatility < 3) {
    volatility += sign * STEP;
    market.setVolatility({ NIFTY: volatility });
  }
  volatilities.set(market, volatility);
};
