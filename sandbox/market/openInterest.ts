import type { Contract } from './contracts';
import { spotsAtStart } from './underlyings';

/** Traders sell the round strikes: every tenth most, then every second. */
const roundness = (step: number): number => {
  if (step % 10 === 0) return 2.5;
  return step % 2 === 0 ? 1 : 0.55;
};

/**
 * Units of an option that are open: most a little out of the money, calls further out than puts. The number grows with
 * every move of the market.
 */
export const openInterest = ({ underlying, strike, type }: Contract, moves: number): number => {
  const { name, interval, lotSize } = underlying;
  const stepsOut = ((strike - spotsAtStart[name]!) / interval) * (type === 'CE' ? 1 : -1);
  const [peak, lotsAtPeak] = type === 'CE' ? [8, 90_000] : [6, 75_000];
  const width = stepsOut < peak ? 6 : 14;
  const lots = lotsAtPeak * Math.exp(-(((stepsOut - peak) / width) ** 2)) + 400;
  return (Math.round(lots * roundness(strike / interval)) + moves) * lotSize;
};
