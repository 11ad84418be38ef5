import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../../execution';
import { debounce } from '../../../marketdata';
import { createStandingNotice } from '../../../marketdata/page';
import { accountLabel, type PositionsStoryRow, perPage } from '../../../model';
import type { TickPage } from '../../ticks/followPositions';
import { closingLeg } from '../heldPositions';

/**
 * What is held on the other side where a roll opens a position, as a hedge perhaps, if it is as large: the order would only
 * close it, and both would be gone. Then the roll waits, until nothing is left there: he may sell the hedge in parts.
 */
export const hedgesInTheWay = (
  orders: readonly OrderLeg[],
  rows: readonly PositionsStoryRow[],
  isWaiting: boolean,
): PositionsStoryRow[] =>
  rows.filter((row) => {
    const { tradingSymbol, action, netQuantity } = closingLeg(row);
    const isMet = (leg: OrderLeg) => leg.tradingSymbol === tradingSymbol && leg.action === action;
    const least = (leg: OrderLeg) => (isWaiting ? 1 : Math.abs(leg.netQuantity));
    return orders.some((leg) => !leg.isExit && isMet(leg) && netQuantity >= least(leg));
  });

/** A rule that is due asks with each price. Once it asks no more, the price has turned or the rule has gone. */
const ASKED_WITHIN_MS = 5000;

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
  { cache, primary }: Pick<TickPage, 'cache' | 'primary'>,
  rule: string,
  hedges: readonly PositionsStoryRow[],
): void => {
  const lines = linesOn(cache);
  if (hedges.length === 0) {
    lines.get(rule)?.end();
    return;
  }
  const line = lines.get(rule) ?? beginLine(lines, rule);
  const options = [...new Set(hedges.map(({ tradingSymbol }) => tradingSymbol))].join(', ');
  const why = `${rule} does not roll onto your ${options}: it would close what you hold there.`;
  line.show(`${why} Move that, and the rule goes on.`, accountLabel(primary));
  line.endSoon();
};
