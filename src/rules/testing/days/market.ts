import type { Sandbox } from '../../../../sandbox';
import { diary } from '../common/diary';
import { diceFor } from '../common/dice';
import type { Day } from './plan';

/** A market that stands still, except for a tremor, until a test moves it. */
export const openMarket = ({ market }: Sandbox, { seed, swings, automatic }: Day) => {
  const { between, chance } = diceFor('market', seed);
  let [spot, tremor, volatility, gaps] = [24_500.3, 0.05, 0.12, 0];
  const tick = () => {
    tremor = -tremor;
    market.step({ NIFTY: spot + tremor, SENSEX: (spot + tremor) * (80_000 / 24_500) });
  };
  const beat = setInterval(tick, 1000);
  const leap = () => {
    if (swings) return 60 * (++gaps % 2 ? 1 : -1);
    return between(35, 80) * (chance(0.5 - (spot - 24_500) / 400) ? 1 : -1);
  };
  const price = (symbol: string) => market.price(market.contract(symbol)!);
  return {
    spot: () => spot,
    price,
    /** Moves the market until the option has gained this much, or a little more. */
    raise: (symbol: string, gain: number) => {
      const goal = price(symbol) + gain;
      while (price(symbol) < goal) {
        spot += symbol.includes(' CE ') ? 10 : -10;
        tick();
      }
      diary.note(`market ${spot}`);
    },
    move: (isGap: boolean) => {
      // The index always moves, because the program looks at a stop loss when a price changes.
      spot += isGap ? leap() : between(-8, 8) || 1;
      volatility += between(-10, 10) / (isGap ? 2000 : 8000);
      if (automatic.includes('pair')) market.setVolatility({ SENSEX: volatility });
      diary.note(`market ${spot}`);
      tick();
    },
    close: () => clearInterval(beat),
  };
};
export type DayMarket = ReturnType<typeof openMarket>;
