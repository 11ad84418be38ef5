import type { Contract } from './contracts';

const year = 365 * 24 * 3_600_000;
const closingTime = 15.5 * 3_600_000;
const tick = 0.05;

/** The cumulative normal distribution, to about seven digits. */
const normal = (x: number): number => {
  const t = 1 / (1 + 0.2316419 * Math.abs(x));
  const tail =
    0.3989422804 *
    Math.exp((-x * x) / 2) *
    t *
    (0.31938153 + t * (-0.356563782 + t * (1.781477937 + t * (-1.821255978 + t * 1.330274429))));
  return x > 0 ? 1 - tail : tail;
};

/** A fair price without interest, with dearer wings, in whole ticks and never below one. */
export const optionPrice = (
  spot: number,
  { strike, type, expiryDay }: Contract,
  time: number,
  volatility = 0.12,
): number => {
  const left = Math.max((expiryDay.getTime() + closingTime - time) / year, 0);
  const distance = Math.log(spot / strike);
  const spread = (volatility + 0.6 * Math.abs(distance)) * Math.sqrt(left);
  let call = Math.max(spot - strike, 0);
  if (spread > 0) {
    const d1 = distance / spread + spread / 2;
    call = spot * normal(d1) - strike * normal(d1 - spread);
  }
  const price = type === 'CE' ? call : call - spot + strike;
  return Math.max(Math.round(price / tick), 1) / 20;
};
