import type { OptionType, Side } from '../../../model';

/**
 * "Delta" is no Greek here: it tells by how many percent the net value of the calls exceeds that of the puts. The
 * simulations trade one lot after another until the delta has passed its target.
 */

export interface NetValues {
  netValueCE: number;
  netValuePE: number;
}

const simulatedDelta = ({ netValueCE, netValuePE }: NetValues): number =>
  ((netValueCE - netValuePE) / Math.min(netValueCE || 1, netValuePE || 1)) * 100;

/** The delta of these values; 0 while one side has no value. */
export const deltaOf = (values: NetValues): number =>
  values.netValueCE && values.netValuePE ? simulatedDelta(values) : 0;

interface Goal extends NetValues {
  lotSize: number;
  toDelta: number;
}

interface PricedGoal extends Goal {
  ceLtp: number;
  peLtp: number;
}

/** What one move adds to the net value of the calls and of the puts, for each unit. */
type Move = Partial<Record<OptionType, number>>;

/** Makes moves while they bring the delta nearer. `lastDelta` is that after the last move, also one that did not. */
const simulate = (goal: Goal, moveAt: (count: number) => Move, mostMoves = Number.POSITIVE_INFINITY) => {
  let values: NetValues = goal;
  let finalDelta = simulatedDelta(goal);
  let lastDelta = finalDelta;
  let count = 0;
  const towards = finalDelta > goal.toDelta ? -1 : 1;
  while ((goal.toDelta - finalDelta) * towards > 0) {
    if (count >= mostMoves) return { count, finalDelta, lastDelta, isOutOfMoves: true };
    const { CE = 0, PE = 0 } = moveAt(count);
    values = {
      netValueCE: values.netValueCE + CE * goal.lotSize,
      netValuePE: values.netValuePE + PE * goal.lotSize,
    };
    lastDelta = simulatedDelta(values);
    if (!((lastDelta - finalDelta) * towards > 0)) break;
    finalDelta = lastDelta;
    count += 1;
    if (values.netValueCE <= 0 || values.netValuePE <= 0) break;
  }
  return { count, finalDelta, lastDelta, isOutOfMoves: false };
};

/** The two possible moves: to buy one lot of the heavy side, or to sell one lot of the light side. */
const movesOf = (goal: PricedGoal) =>
  simulatedDelta(goal) > 0
    ? ({ heavy: 'CE', light: 'PE', BUY: { CE: -goal.ceLtp }, SELL: { PE: goal.peLtp } } as const)
    : ({ heavy: 'PE', light: 'CE', BUY: { PE: -goal.peLtp }, SELL: { CE: goal.ceLtp } } as const);

/** Buys the heavy side and sells the light one by turns. */
export const simulateSyntheticDelta = (goal: PricedGoal) => {
  const { heavy, light, BUY, SELL } = movesOf(goal);
  const { count, finalDelta } = simulate(goal, (made) => (made % 2 === 0 ? BUY : SELL));
  return { heavy, light, boughtLots: Math.ceil(count / 2), soldLots: Math.floor(count / 2), finalDelta };
};

/** Buys the heavy side only, or sells the light one only. */
export const simulateAdditionalDelta = (goal: PricedGoal, action: Side) =>
  simulate(goal, () => movesOf(goal)[action]);

/** Ends the search for spreads: with two equal premiums the delta comes ever nearer to 0 and never reaches it. */
const MOST_SPREADS = 1000;

/** Sells a call and a put together. */
export const simulateSpreadDelta = (goal: PricedGoal) =>
  simulate(goal, () => ({ CE: goal.ceLtp, PE: goal.peLtp }), MOST_SPREADS);

interface Shift extends Goal {
  derivativeType: OptionType;
  oldLtp: number;
  newLtp: number;
  maxQty: number;
}

/** Moves a sold leg to another strike. */
export const simulateShiftDelta = (shift: Shift) => {
  const { derivativeType, oldLtp, newLtp, maxQty, lotSize } = shift;
  const move = { [derivativeType]: newLtp - oldLtp };
  const { count, lastDelta } = simulate(shift, () => move, Math.floor(maxQty / lotSize));
  return { shiftedQty: count * lotSize, currentDelta: lastDelta };
};
