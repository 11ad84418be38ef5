import type { OrderLeg } from '../../../execution';
import type { LogContext } from '../../../gateway';
import {
  atStrike,
  type OptionType,
  optionSymbol,
  type PositionsStoryRow,
  type TradingSymbol,
} from '../../../model';
import { AUTO_DELTA_METHODS, AUTO_SHIFT, type AutoDeltaRule, SHIFT_MODES, STRIKE_TYPES } from '../../records';
import { strikeFromOffsetLabel } from '../../strikeLabels';
import { intervalOf, isShort, rollLegs, type Selection, strikeAway } from '../heldPositions';
import { buildHedgeLeg, buildOrderLeg } from '../orderLegs';
import {
  deltaOf,
  type NetValues,
  simulateAdditionalDelta,
  simulateShiftDelta,
  simulateSpreadDelta,
  simulateSyntheticDelta,
} from './simulations';

/** What an execution of the auto delta rule trades, by its method. */

export interface DeltaBook extends Selection, NetValues {
  /** The open positions of the underlying, of every expiry. */
  positions: readonly PositionsStoryRow[];
  lotSize: number;
  hedgeDistance: number;
  priceOf: (symbol: TradingSymbol) => number | undefined;
}

type Strikes = Record<OptionType, number>;

interface Adjustment {
  orders: OrderLeg[];
  logContext: LogContext;
  /** The delta that the simulation has reached. Spreads that `maxQty` has cut leave another one. */
  result: number;
  isRoll?: boolean;
  /** Why nothing is traded, for the trader; absent if no trade would help. */
  why?: string;
}

const { ADDITIONAL_BUY, SYNTHETIC, SPREAD, SHIFTING } = AUTO_DELTA_METHODS;

/** A delta that lies within so many points of its target counts as reached. */
export const NEAR_ENOUGH = 10;

export const targetOf = (rule: AutoDeltaRule, values: NetValues): number =>
  Number(deltaOf(values) > 0 ? rule.toDelta : rule.toDeltaPE);

const areBothSold = (positions: DeltaBook['positions']): boolean =>
  new Set(positions.filter(isShort).map(({ derivativeType }) => derivativeType)).size === 2;

/**
 * Whether the rule can balance the book. Where hedges outweigh what is sold of the calls, or of the puts, the delta has
 * the wrong sign: most methods trade nothing then, and "Synthetic" buys more and more hedges.
 */
export const canBalance = (
  { method }: AutoDeltaRule,
  { netValueCE, netValuePE, positions }: Pick<DeltaBook, keyof NetValues | 'positions'>,
): boolean =>
  netValueCE * netValuePE >= 0 ||
  ((method === ADDITIONAL_BUY || method === SHIFTING) && areBothSold(positions));

const isCallHeavy = ({ netValueCE, netValuePE }: NetValues): boolean => netValueCE > netValuePE;

/** The premiums by which the strikes are looked up; nothing where the rule names the strikes. */
export const premiumsOf = (rule: AutoDeltaRule, values: NetValues): Strikes | undefined => {
  if (rule.method === SPREAD) {
    const both = [Number(rule.premiumOne), Number(rule.premiumTwo)];
    const [low, high] = [Math.min(...both), Math.max(...both)];
    return isCallHeavy(values) ? { CE: low, PE: high } : { CE: high, PE: low };
  }
  const isByPremium =
    rule.strikeType === STRIKE_TYPES.PREMIUM && rule.method !== SYNTHETIC && rule.method !== SHIFTING;
  return isByPremium ? { CE: Number(rule.strike), PE: Number(rule.strike) } : undefined;
};

const strikesAt = (label: string, { atmStrike, underlying }: Selection): Strikes => ({
  CE: strikeFromOffsetLabel(label, atmStrike, intervalOf(underlying), 'CE'),
  PE: strikeFromOffsetLabel(label, atmStrike, intervalOf(underlying), 'PE'),
});

export const namedStrikes = (rule: AutoDeltaRule, selection: Selection): Strikes =>
  rule.strikeType === STRIKE_TYPES.STRIKE
    ? { CE: Number(rule.strike), PE: Number(rule.strike) }
    : strikesAt(rule.strike, selection);

/** The call and the put that are traded, with their legs and with their prices, less those of their hedges. */
const optionsOf = (rule: AutoDeltaRule, book: DeltaBook, strikes: Strikes, isHedged: boolean) => {
  const priceAt = (type: OptionType, strike: number) => book.priceOf(optionSymbol(book, type, strike)) ?? 0;
  const hedges = { CE: strikes.CE + book.hedgeDistance, PE: strikes.PE - book.hedgeDistance };
  const ltpOf = (type: OptionType) =>
    Math.max(priceAt(type, strikes[type]) - (isHedged ? priceAt(type, hedges[type]) : 0), 0);
  return {
    goal: { ...book, toDelta: targetOf(rule, book), ceLtp: ltpOf('CE'), peLtp: ltpOf('PE') },
    arePriced: (...types: OptionType[]) => types.every((type) => priceAt(type, strikes[type]) > 0),
    legsOf: (type: OptionType, action: OrderLeg['action'], quantity: number): OrderLeg[] => {
      if (quantity === 0) return [];
      const leg = buildOrderLeg(book, type, strikes[type], action, quantity);
      return isHedged ? [leg, buildHedgeLeg(book, type, hedges[type], quantity)] : [leg];
    },
  };
};

const nothing = (book: DeltaBook, why?: string): Adjustment => ({
  orders: [],
  logContext: {},
  result: deltaOf(book),
  why,
});
const UNPRICED = 'an option that it would trade has no price.';
const UNREACHABLE = 'the target cannot be reached with these premiums.';
const TOO_FEW = '"Max Qty" is less than a lot.';

const spreadContext = { message: 'Delta Neutral Spread Execution', action: 'deltaNeutralSpread' };

const synthetic = (rule: AutoDeltaRule, book: DeltaBook, strikes: Strikes): Adjustment => {
  const { goal, arePriced, legsOf } = optionsOf(rule, book, strikes, false);
  if (!arePriced('CE', 'PE')) return nothing(book, UNPRICED);
  if (!canBalance(rule, book)) return nothing(book);
  const { heavy, light, boughtLots, soldLots, finalDelta } = simulateSyntheticDelta(goal);
  return {
    orders: [
      ...legsOf(heavy, 'BUY', boughtLots * book.lotSize),
      ...legsOf(light, 'SELL', soldLots * book.lotSize),
    ],
    logContext: { ...spreadContext, toDelta: rule.toDelta, fromDelta: deltaOf(book) },
    result: finalDelta,
  };
};

const additional = (rule: AutoDeltaRule, book: DeltaBook, strikes: Strikes): Adjustment => {
  const action = rule.method === ADDITIONAL_BUY ? 'BUY' : 'SELL';
  const type = isCallHeavy(book) === (action === 'BUY') ? 'CE' : 'PE';
  const { goal, arePriced, legsOf } = optionsOf(rule, book, strikes, action === 'SELL' && rule.hedgeFlag);
  if (!arePriced(type)) return nothing(book, UNPRICED);
  const { count, finalDelta } = simulateAdditionalDelta(goal, action);
  return {
    orders: legsOf(type, action, count * book.lotSize),
    logContext: {
      message: 'Delta Neutral Buy/Sell Execution',
      action: 'deltaNeutralBuySell',
      toDelta: rule.toDelta,
      fromDelta: deltaOf(book),
      selectedMethod: rule.method,
    },
    result: finalDelta,
  };
};

const spread = (rule: AutoDeltaRule, book: DeltaBook, strikes: Strikes): Adjustment => {
  const { goal, arePriced, legsOf } = optionsOf(rule, book, strikes, rule.hedgeFlag);
  if (!arePriced('CE', 'PE')) return nothing(book, UNPRICED);
  const { count, finalDelta, isOutOfMoves } = simulateSpreadDelta(goal);
  const isCapped = Number(rule.maxQty) > 0;
  if (isOutOfMoves && !isCapped) return nothing(book, UNREACHABLE);
  const lots = isCapped ? Math.min(count, Math.floor(Number(rule.maxQty) / book.lotSize)) : count;
  if (count > 0 && lots === 0) return nothing(book, TOO_FEW);
  const orders = (['PE', 'CE'] as const).flatMap((type) => legsOf(type, 'SELL', lots * book.lotSize));
  return { orders, logContext: spreadContext, result: finalDelta };
};

/** The short that is shifted, and which way: 1 away from the money, -1 closer. Both calls and puts must be sold. */
const legToShift = (rule: AutoDeltaRule, book: DeltaBook) => {
  const limits = strikesAt(rule.maxShiftStrike, book);
  const beyondLimit = (row: PositionsStoryRow) =>
    (Number(row.strikePrice) - limits[row.derivativeType]) * (row.derivativeType === 'CE' ? 1 : -1);
  if (!areBothSold(book.positions)) return undefined;
  const shorts = book.positions.filter(isShort);
  const isAway =
    rule.shiftingMethod === SHIFT_MODES.RISKING_ON
      ? shorts.some((row) => beyondLimit(row) <= 0)
      : !shorts.some((row) => beyondLimit(row) >= 0);
  const way = isAway ? 1 : -1;
  // The nearest of the heavy side goes away; the farthest of the light side comes closer.
  const [row] = shorts
    .filter(({ derivativeType }) => derivativeType === (isCallHeavy(book) === isAway ? 'CE' : 'PE'))
    .sort((one, other) => (beyondLimit(one) - beyondLimit(other)) * way);
  return row && { row, way };
};

const FARTHEST_SHIFT = 4;

const shifting = (rule: AutoDeltaRule, book: DeltaBook): Adjustment | undefined => {
  const { row, way = 0 } = legToShift(rule, book) ?? {};
  if (!row) return undefined;
  const toDelta = targetOf(rule, book);
  const shiftBy = (steps: number) => {
    const strike = strikeAway(row, steps * way);
    const oldLtp = book.priceOf(row.tradingSymbol);
    const newLtp = book.priceOf(atStrike(row.tradingSymbol, strike));
    if (!oldLtp || !newLtp) return undefined;
    const leg = { derivativeType: row.derivativeType, oldLtp, newLtp, maxQty: -row.netQuantity };
    return { strike, ...simulateShiftDelta({ ...book, ...leg, toDelta }) };
  };
  const isNear = (shift: ReturnType<typeof shiftBy>) =>
    shift && Math.abs(shift.currentDelta - toDelta) <= NEAR_ENOUGH;
  const shift =
    rule.shiftingStrike === AUTO_SHIFT
      ? ([1, 2, 3].map(shiftBy).find(isNear) ?? shiftBy(FARTHEST_SHIFT))
      : shiftBy(Number(rule.shiftingStrike));
  if (!shift) return nothing(book, UNPRICED);

  const { strike, shiftedQty, currentDelta: result } = shift;
  const delta = deltaOf(book);
  const isBetter = result !== 0 && delta > 0 ? result < delta : result > delta;
  return {
    orders: isBetter && shiftedQty > 0 ? rollLegs(row, strike, shiftedQty) : [],
    logContext: { message: 'Delta Neutral shifting Execution', action: 'deltaNeutralShifting' },
    result,
    isRoll: true,
  };
};

/** What one execution trades; nothing if there is no leg to shift. An execution without orders counts, too. */
export const decideAdjustment = (
  rule: AutoDeltaRule,
  book: DeltaBook,
  strikes: Strikes,
): Adjustment | undefined => {
  if (rule.method === SHIFTING) return shifting(rule, book);
  if (rule.method === SPREAD) return spread(rule, book, strikes);
  return rule.method === SYNTHETIC ? synthetic(rule, book, strikes) : additional(rule, book, strikes);
};
