import type { PositionsStoryRow } from '../../../model';
import type { OrderLeg } from '../../records';
import { closingSide } from '../underway/accountOrders';

/**
 * Positions that the new order of a roll would only close, such as a hedge at the new strike that is as large: both
 * would be gone. Once a roll waits for a hedge, it waits until nothing of that is left, as the trader may sell it in
 * parts. What the roll itself closes there is not in its way.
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
