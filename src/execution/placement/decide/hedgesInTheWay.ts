import type { PositionsStoryRow } from '../../../model';
import type { OrderLeg } from '../../records';
import { closingSide } from '../underway/accountOrders';

/**
 * What is held on the other side where a roll opens a position, as a hedge perhaps, if it is as large: the order would only
 * close it, and both would be gone. Once a roll waits for that, it does so until nothing is left there: he may sell the hedge
 * in parts. What the roll takes along is not in its way.
 */
export const hedgesInTheWay = (
  legs: readonly OrderLeg[],
  rows: readonly PositionsStoryRow[],
  isWaiting = false,
): PositionsStoryRow[] =>
  rows.filter((row) => {
    const { tradingSymbol, netQuantity } = row;
    const side = closingSide(row);
    const closing = legs.filter((leg) => leg.tradingSymbol === tradingSymbol && leg.action === side);
    const taken = closing.reduce((sum, leg) => sum + (leg.isExit ? leg.netQuantity : 0), 0);
    const left = Math.abs(netQuantity) - taken;
    return closing.some((leg) => !leg.isExit && left >= (isWaiting ? 1 : Math.abs(leg.netQuantity)));
  });

export const namesOf = (rows: readonly PositionsStoryRow[]): string =>
  [...new Set(rows.map(({ tradingSymbol }) => tradingSymbol))].join(', ');
