import type { OrderLeg } from '../../../execution';
import { hedgesInTheWay } from '../../../execution/page';
import type { PositionsStoryRow } from '../../../model';
import { hasExpired, inPaise } from '../../../model';
import type { Direction } from '../../../orderupdates';
import { ROLLING_OPTIONS, type RollingRule } from '../../records';
import { intervalOf, rollLegs } from '../heldPositions';
import { brokenBound } from './bandRules';

/** The open positions that a rule rolls, of every expiry. On paper an option stays open once it has expired. */
export const positionsToRoll = (rule: RollingRule, rows: readonly PositionsStoryRow[]) =>
  rows.filter(({ instrument, derivativeType, netQuantity, tradingSymbol }) => {
    const isOfSide = rule.transType === 'All' || netQuantity > 0 === (rule.transType === 'Buy');
    const isOfType = [derivativeType, 'All'].includes(rule.derivativeType ?? 'All');
    const isOpen = netQuantity !== 0 && !hasExpired(tradingSymbol);
    return instrument === rule.instrumentName && isOpen && isOfSide && isOfType;
  });

/** The rule with its band round the broken bound. The band of an "S 1/2" rule reaches half as far back as ahead. */
export const movedRule = (rule: RollingRule, direction: Direction): RollingRule => {
  const centre = brokenBound(rule, direction);
  const ahead = rule.nextInterval || intervalOf(rule.instrumentName);
  const isHalf = rule.selectedRollingOption === ROLLING_OPTIONS.HALF_INTERVAL;
  const back = isHalf ? ahead / 2 : ahead;
  const [above, below] = direction === 'UP' ? [ahead, back] : [back, ahead];
  const count = isHalf && { triggerCount: (rule.triggerCount ?? 0) + 1 };
  return { ...rule, ...count, upperBound: inPaise(centre + above), lowerBound: inPaise(centre - below) };
};

const signed = ({ action, netQuantity }: OrderLeg): number =>
  action === 'SELL' ? netQuantity : -netQuantity;

/** Nets the exit and the entry in one option. On the same side they stay two: an exit must not exceed its position. */
const netted = (exit: OrderLeg | undefined, entry: OrderLeg | undefined): OrderLeg[] => {
  if (!exit || !entry || exit.action === entry.action) return [exit ?? [], entry ?? []].flat();
  const net = signed(exit) + signed(entry);
  const larger = exit.netQuantity > entry.netQuantity ? exit : entry;
  return net === 0 ? [] : [{ ...larger, netQuantity: Math.abs(net) }];
};

const summed = (legs: readonly OrderLeg[]): OrderLeg | undefined =>
  legs[0] && { ...legs[0], netQuantity: legs.reduce((sum, leg) => sum + leg.netQuantity, 0) };

const ordersOf = (legs: readonly OrderLeg[]): OrderLeg[] =>
  [...new Set(legs.map(({ tradingSymbol }) => tradingSymbol))].flatMap((symbol) => {
    const ofOption = legs.filter(({ tradingSymbol }) => tradingSymbol === symbol);
    return netted(
      summed(ofOption.filter(({ isExit }) => isExit)),
      summed(ofOption.filter(({ isExit }) => !isExit)),
    );
  });

/** A position's parts, by how many rolls they lag behind the rule. Another may have been rolled onto one that waits. */
const partsOf = (row: PositionsStoryRow, { waiting = [] }: RollingRule) => {
  let rest = Math.abs(row.netQuantity);
  const behind = waiting
    .filter(({ tradingSymbol }) => tradingSymbol === row.tradingSymbol)
    .map((part) => {
      const quantity = Math.min(part.quantity, rest);
      rest -= quantity;
      return { row, quantity, rolls: part.rolls };
    });
  return [...behind, { row, quantity: rest, rolls: 0 }];
};

/**
 * What a rule orders, and the rule as it is afterwards. Orders are due when the price has left the band, or when no
 * hedge is in the way of a waiting position any more. A position that waits catches up with the others, also where they
 * have been rolled on or back meanwhile.
 */
export const decideRolling = (
  rule: RollingRule,
  direction: Direction | undefined,
  rows: readonly PositionsStoryRow[],
) => {
  const positions = positionsToRoll(rule, rows);
  // Only a hedge that stays can be in the way. A rule for both sides rolls the hedges as well.
  const staying = rows.filter((row) => !positions.includes(row));
  const shift = rule.shiftingPoints || intervalOf(rule.instrumentName);
  const due = direction ? (direction === 'UP' ? 1 : -1) : 0;
  const moves = positions
    .flatMap((row) => partsOf(row, rule))
    .map((part) => ({ ...part, isWaiting: part.rolls !== 0, rolls: part.rolls + due }))
    .filter(({ quantity, rolls }) => quantity > 0 && rolls !== 0)
    .map((part) => {
      const legs = rollLegs(part.row, Number(part.row.strikePrice) + part.rolls * shift, part.quantity);
      return { ...part, legs, hedges: hedgesInTheWay(legs, staying, part.isWaiting) };
    });
  const waiting = moves
    .filter(({ hedges }) => hedges.length > 0)
    .map(({ row: { tradingSymbol }, quantity, rolls }) => ({ tradingSymbol, quantity, rolls }));
  return {
    orders: ordersOf(moves.flatMap(({ hedges, legs }) => (hedges.length > 0 ? [] : legs))),
    hedges: moves.flatMap(({ hedges }) => hedges),
    next: {
      ...(direction ? movedRule(rule, direction) : rule),
      waiting: waiting.length > 0 ? waiting : undefined,
    },
  };
};
