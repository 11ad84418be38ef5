import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../execution';
import { hedgesInTheWay, namesOf, sideOrdersOf } from '../../execution/page';
import { debounce } from '../../marketdata';
import { createStandingNotice } from '../../marketdata/page';
import { accountLabel, type PositionsStoryRow, perPage } from '../../model';
import type { TickPage } from '../ticks/followPositions';
import { storyOf } from './heldPositions';
import { opposite } from './orderLegs';
import { isOverStrikeLimit } from './strikeLimit';

type RulePage = Pick<TickPage, 'cache' | 'primary'>;

/** A rule that is due asks with each price. Once it asks no more, the price has turned or the rule has gone. */
const ASKED_WITHIN_MS = 10_000;

interface Line extends Pick<ReturnType<typeof createStandingNotice>, 'show'> {
  end(): void;
  endSoon(): void;
}

/** What waits, by the name that a rule gives itself. */
const linesOn = perPage(() => new Map<string, Line>());

const beginLine = (lines: Map<string, Line>, rule: string): Line => {
  const { show, takeDown } = createStandingNotice();
  const end = () => {
    unasked.cancel();
    lines.delete(rule);
    takeDown();
  };
  const unasked = debounce(end, ASKED_WITHIN_MS);
  const line = { show, end, endSoon: unasked.ask };
  lines.set(rule, line);
  return line;
};

export const waitsForHedge = (cache: QueryClient, rule: string): boolean => linesOn(cache).has(rule);

/** Says why a rule waits, for as long as it does. To be called whenever it is due, also with nothing in its way. */
export const nameHedges = (
  { cache, primary }: RulePage,
  rule: string,
  hedges: readonly PositionsStoryRow[],
): void => {
  const lines = linesOn(cache);
  if (hedges.length === 0) {
    lines.get(rule)?.end();
    return;
  }
  const line = lines.get(rule) ?? beginLine(lines, rule);
  const why = `${rule} does not roll onto your ${namesOf(hedges)}: it would close what you hold there.`;
  line.show(`${why} Move that, and the rule goes on.`, accountLabel(primary));
  line.endSoon();
};

/** Whether one has just been ordered where a roll opens a position. In a moment the positions show it. */
export const isHedgeComing = ({ cache, primary }: RulePage, orders: readonly OrderLeg[]): boolean =>
  orders.some(
    ({ isExit, tradingSymbol, action }) =>
      !isExit && sideOrdersOf(cache, primary.id, tradingSymbol, opposite(action)).entriesInFlight > 0,
  );

/**
 * Asked before a rule acts, with all its orders: none is sent while a hedge is in the way of its roll, or where the strike
 * limit refuses one of them. The rule stays armed, and a notice says why.
 */
export const heldBackBy = (
  page: RulePage,
  rule: string,
  level: string,
  orders: readonly OrderLeg[],
): 'a hedge' | 'the strike limit' | undefined => {
  const { cache, primary } = page;
  // What closes nothing adds to the position, also where it is netted with a hedge.
  const isRoll = orders.some(({ isExit }) => isExit);
  const rows = (isRoll && storyOf(cache, primary.id)) || [];
  const hedges = hedgesInTheWay(orders, rows, waitsForHedge(cache, rule));
  nameHedges(page, rule, hedges);
  if (hedges.length > 0 || (isRoll && isHedgeComing(page, orders))) return 'a hedge';
  return isOverStrikeLimit(cache, rule, level, orders) ? 'the strike limit' : undefined;
};
