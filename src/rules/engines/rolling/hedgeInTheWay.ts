import type { OrderLeg } from '../../../execution';
import { debounce } from '../../../marketdata';
import { createStandingNotice } from '../../../marketdata/page';
import { accountLabel, type PositionsStoryRow, perPage } from '../../../model';
import type { TickPage } from '../../ticks/followPositions';
import { closingLeg } from '../heldPositions';

/**
 * What is held on the other side where a roll opens a position, as a hedge perhaps, if it is as large: the order would only
 * close it, and both would be gone. Then the roll waits.
 */
export const hedgesInTheWay = (
  orders: readonly OrderLeg[],
  rows: readonly PositionsStoryRow[],
): PositionsStoryRow[] =>
  rows.filter((row) => {
    const { tradingSymbol, action, netQuantity } = closingLeg(row);
    const isMet = (leg: OrderLeg) => leg.tradingSymbol === tradingSymbol && leg.action === action;
    return orders.some((leg) => !leg.isExit && isMet(leg) && Math.abs(leg.netQuantity) <= netQuantity);
  });

/** A rule that is due asks with each price. Once it asks no more, the price has turned or the rule has gone. */
const ASKED_WITHIN_MS = 5000;

const createLine = () => {
  const notice = createStandingNotice();
  return { ...notice, endSoon: debounce(notice.takeDown, ASKED_WITHIN_MS) };
};

/** By the name that a rule gives itself. */
const linesOn = perPage(() => new Map<string, ReturnType<typeof createLine>>());

/** Says why a rule waits, for as long as it does. To be called whenever it is due, also with nothing in its way. */
export const nameHedges = (
  { cache, primary }: Pick<TickPage, 'cache' | 'primary'>,
  rule: string,
  hedges: readonly PositionsStoryRow[],
): void => {
  const lines = linesOn(cache);
  if (hedges.length === 0) {
    lines.get(rule)?.takeDown();
    return;
  }
  const line = lines.get(rule) ?? createLine();
  lines.set(rule, line);
  const options = [...new Set(hedges.map(({ tradingSymbol }) => tradingSymbol))].join(', ');
  const why = `${rule} does not roll onto your ${options}: it would close what you hold there.`;
  line.show(`${why} Move that, and the rule goes on.`, accountLabel(primary));
  line.endSoon.ask();
};
