interface ChurningPosition {
  entryPrice: number;
  /** The net premium at which the position is valued. */
  price: number;
  /** The step, in points. */
  average: number;
  /** Lots per step. */
  multiplier: number;
  lotSize: number;
}

const risen = (rise: number, step: number, lots: number, initialLots: number) => {
  const steps = Math.floor(rise / step);
  const rest = rise - steps * step;
  const finalLots = initialLots + lots * steps;
  const loss =
    initialLots * rise + lots * (steps * rise - (step * steps * (steps + 1)) / 2) + rest * finalLots;
  return {
    pnlPoints: 0 - loss,
    finalLots,
    stepsUp: steps + (rest > 0 ? 1 : 0),
    stepsDown: 0,
    breakdown: { realizedPts: 0, unrealizedPts: loss },
  };
};

const fallen = (fall: number, step: number, lots: number, initialLots: number) => {
  const steps = Math.min(Math.floor(fall / step), Math.floor(initialLots / lots));
  const rest = Math.max(0, fall - steps * step);
  const finalLots = initialLots - lots * steps;
  const realizedPts = (lots * step * steps * (steps + 1)) / 2;
  return {
    pnlPoints: realizedPts + rest * finalLots,
    finalLots,
    stepsUp: 0,
    stepsDown: steps + (rest > 0 ? 1 : 0),
    breakdown: { realizedPts, unrealizedPts: rest * finalLots },
  };
};

/**
 * Estimates what a churning position holds and has gained at one price. The position is taken to have begun with the
 * lots of one step for every step down to 0. Answers nothing without a step, its lots or a lot size.
 */
export const calculateChurningPnl = ({
  entryPrice,
  price,
  average,
  multiplier,
  lotSize,
}: ChurningPosition) => {
  if (!(average > 0 && multiplier > 0 && lotSize > 0)) return undefined;
  const initialLots = Math.floor(entryPrice / average) * multiplier;
  const moved = price >= entryPrice ? risen : fallen;
  const result = moved(Math.abs(price - entryPrice), average, multiplier, initialLots);
  return { ...result, initialLots, pnlMoney: result.pnlPoints * lotSize };
};
