import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../execution';
import { hedgesInTheWay, namesOf, strikeLimitRefusal } from '../../execution/page';
import { sideOrdersOf } from '../../execution/underway';
import { debounce } from '../../marketdata';
import { createStandingNotice } from '../../marketdata/page';
import { accountLabel, type PositionsStoryRow, pause, perPage } from '../../model';
import type { ReportedOrder } from '../../orderupdates/page';
import type { TickPage } from '../ticks/tickPage';
import { storyOf } from './heldPositions';
import { opposite } from './orderLegs';

type RulePage = Pick<TickPage, 'cache' | 'primary'>;
type Obstacle = 'a hedge' | 'the strike limit' | 'an order';

/** A rule that is due asks with each price. If it has not for so long, the price has turned or the rule has gone. */
const ASKED_WITHIN_MS = 10_000;
/** A shorter wait needs no notice: another rule may move the hedge, and the strike limit moves with the ATM strike. */
const UNTOLD_MS = 3000;

interface Line extends Pick<ReturnType<typeof createStandingNotice>, 'show'> {
  end(): void;
  endSoon(): void;
}

/** The notice of each rule that waits, by the name of the rule and by what it waits for. */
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

/** Says why a rule waits, while it does. Has to be called whenever the rule is due, also with nothing in its way. */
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

/** Takes down all these notices, once the rules have ended. */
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

/** Says for which order of the primary a rule waits, if there is one. */
export const nameOpenOrder = (page: RulePage, rule: string, order?: ReportedOrder): void => {
  const text = order && `${order.side} ${order.unfilled} ${order.tradingSymbol}`;
  nameObstacle(page, rule, 'an order', text && `${rule} waits until ${text} has filled or is cancelled.`);
};

/** Whether a hedge has just been ordered where a roll opens a position. The positions show it a moment later. */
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
 * Says what keeps a rule from acting, if anything does. A rule asks before it acts, with all its orders: it sends none
 * while a hedge is in the way of its roll, or where the strike limit refuses one of them. The rule stays armed, and a
 * notice says why.
 */
export const heldBackBy = (
  page: RulePage,
  rule: string,
  orders: readonly OrderLeg[],
): Obstacle | undefined => {
  const { cache, primary } = page;
  // Orders that close nothing add to the position. They go out even where a hedge is netted with them.
  const isRoll = orders.some(({ isExit }) => isExit);
  const rows = (isRoll && storyOf(cache, primary.id)) || [];
  const hedges = hedgesInTheWay(orders, rows, waitsFor(cache, rule, 'a hedge'));
  nameHedges(page, rule, hedges);
  if (hedges.length > 0 || (isRoll && isHedgeComing(page, orders))) return 'a hedge';
  return isOverStrikeLimit(page, rule, orders) ? 'the strike limit' : undefined;
};
