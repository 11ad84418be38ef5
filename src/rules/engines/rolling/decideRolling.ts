import type { OrderLeg } from '../../../execution';
import type { PositionsStoryRow } from '../../../model';
import { inPaise } from '../../../model';
import type { Direction } from '../../../orderupdates';
import { ROLLING_OPTIONS, type RollingRule } from '../../records';
import { intervalOf, rollLegs } from '../heldPositions';
import { brokenBound } from './bandRules';

/** The open positions that a rule rolls, of every expiry. */
export const positionsToRoll = (rule: RollingRule, rows: readonly PositionsStoryRow[]) =>
  rows.filter(({ instrument, derivativeType, netQuantity }) => {
    const isOfSide = rule.transType === 'All' || netQuantity > 0 === (rule.transType === 'Buy');
    const isOfType = [derivativeType, 'All'].includes(rule.derivativeType ?? 'All');
    return instrument === rule.instrumentName && netQuantity !== 0 && isOfSide && isOfType;
  });

/** The rule with its band round the broken bound. That of "S 1/2" reaches half as far back as ahead. */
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

/** What is closed and opened in one option comes to one order; to two where that would be more than an exit. */
const netted = (exit: OrderLeg | undefined, entry: OrderLeg | undefined): OrderLeg[] => {
  if (!exit || !entry || exit.action === entry.action) return [exit ?? [], entry ?? []].flat();
  const net = signed(exit) + signed(entry);
  const larger = exit.netQuantity > entry.netQuantity ? exit : entry;
  return net === 0 ? [] : [{ ...larger, netQuantity: Math.abs(net) }];
};

export const rollingOrders = (
  rule: RollingRule,
  direction: Direction,
  positions: readonly PositionsStoryRow[],
): OrderLeg[] => {
  const shift = (rule.shiftingPoints || intervalOf(rule.instrumentName)) * (direction === 'UP' ? 1 : -1);
  const legs = positions.flatMap((row) => rollLegs(row, Number(row.strikePrice) + shift));
  return [...new Set(legs.map(({ tradingSymbol }) => tradingSymbol))].flatMap((symbol) => {
    const ofOption = legs.filter(({ tradingSymbol }) => tradingSymbol === symbol);
    return netted(
      ofOption.find(({ isExit }) => isExit),
      ofOption.find(({ isExit }) => !isExit),
    );
  });
};
