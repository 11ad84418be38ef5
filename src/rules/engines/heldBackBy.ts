import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../execution';
import { hedgesInTheWay, namesOf, strikeLimitRefusal } from '../../execution/page';
import { sideOrdersOf } from '../../execution/underway';
import { debounce } from '../../marketdata';
import { createStandingNotice } from '../../marketdata/page';
import { accountLabel, type PositionsStoryRow, pause, perPage } from '../../model';
import type { TickPage } from '../ticks/tickPage';
import { storyOf } from './heldPositions';
import { opposite } from './orderLegs';

type RulePage = Pick<TickPage, 'cache' | 'primary'>;
type Obstacle = 'a hedge' | 'the strike limit';

/** A rule that is due asks with each price. Once it asks no more, the price has turned or the rule has gone. */
const ASKED_WITHIN_MS = 10_000;
/** Nobody needs to hear of less: another rule moves the hedge, and the ATM strike, by which the strike limit goes, follows the price. */
const UNTOLD_MS = 3000;

interface Line extends Pick<ReturnType<typeof createStandingNotice>, 'show'> {
  end(): void;
  endSoon(): void;
}

/** What waits, and for what, by the name that a rule gives itself. */
const linesOn = perPage(() => new Map<string, Line>());
const keyOf = (rule: string, obstacle: Obstacle): string => `${rule}: ${obstacle}`;

const beginLine = (lines: Map<string, Line>, key: string): Line => {
  const { show, takeDown } = createStandingNotice();
  const end = () => {
    unasked.cancel();
    lines.delete(key);
    takeDown();
  };
  const unasked = debounce(end, ASKED_WITHIN_MS);
  const patience = pause(UNTOLD_MS);
  const line: Line = {
    show: (why, account) => void patience.then(() => lines.get(key) === line && show(why, account)),
    end,
    endSoon: unasked.ask,
  };
  lines.set(key, line);
  return line;
};

/** Says why a rule waits, for as long as it does. To be called whenever it is due, also with nothing in its way. */
const nameObstacle = ({ cache, primary }: RulePage, rule: string, obstacle: Obstacle, why?: string): void => {
  const lines = linesOn(cache);
  const key = keyOf(rule, obstacle);
  if (!why) {
    lines.get(key)?.end();
    return;
  }
  const line = lines.get(key) ?? beginLine(lines, key);
  line.show(why, accountLabel(primary));
  line.endSoon();
};

/** The rules have ended, and none waits any more. */
export const endWaiting = (cache: QueryClient): void => {
  for (const line of [...linesOn(cache).values()]) line.end();
};

export const waitsFor = (cache: QueryClient, rule: string, obstacle: Obstacle): boolean =>
  linesOn(cache).has(keyOf(rule, obstacle));

export const nameHedges = (page: RulePage, rule: string, hedges: readonly PositionsStoryRow[]): void => {
  const why = `${rule} does not roll onto your ${namesOf(hedges)}: it would close what you hold there.`;
  const text = hedges.length > 0 ? `${why} Move that, and the rule goes on.` : undefined;
  nameObstacle(page, rule, 'a hedge', text);
};

/** Whether one has just been ordered where a roll opens a position. In a moment the positions show it. */
export const isHedgeComing = ({ cache, primary }: RulePage, orders: readonly OrderLeg[]): boolean =>
  orders.some(
    ({ isExit, tradingSymbol, action }) =>
      !isExit && sideOrdersOf(cache, primary.id, tradingSymbol, opposite(action)).entriesInFlight > 0,
  );

/** Whether the trader's own strike limit refuses one of a rule's legs: the others alone would be another trade. */
export const isOverStrikeLimit = (page: RulePage, rule: string, orders: readonly OrderLeg[]): boolean => {
  const refusal = strikeLimitRefusal(page.cache, orders);
  const why =
    refusal && `${rule} is not carried out: ${refusal}. Once that strike is allowed, the rule goes on.`;
  nameObstacle(page, rule, 'the strike limit', why);
  return refusal !== undefined;
};

/**
 * Asked before a rule acts, with all its orders: none is sent while a hedge is in the way of its roll, or where the strike
 * limit refuses one of them. The rule stays armed, and a notice says why.
 */
export const heldBackBy = (
  page: RulePage,
  rule: string,
  orders: readonly OrderLeg[],
): Obstacle | undefined => {
  const { cache, primary } = page;
  // What closes nothing adds to the position, also where it is netted with a hedge.
  const isRoll = orders.some(({ isExit }) => isExit);
  const rows = (isRoll && storyOf(cache, primary.id)) || [];
  const hedges = hedgesInTheWay(orders, rows, waitsFor(cache, rule, 'a hedge'));
  nameHedges(page, rule, hedges);
  if (hedges.length > 0 || (isRoll && isHedgeComing(page, orders))) return 'a hedge';
  return isOverStrikeLimit(page, rule, orders) ? 'the strike limit' : undefined;
};
