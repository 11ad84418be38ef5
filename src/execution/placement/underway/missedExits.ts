import type { QueryClient } from '@tanstack/react-query';
import type { Side } from '../../../model';
import { stories } from '../../accounts/stories';
import { type AccountOrders, type MissedExit, ordersOf, sideOrdersOf, tradedOn } from './accountOrders';

/** What exits have missed, by the positions that last settled the orders: newer ones may be those of another day. */
export const missedExits = ({ sides, settledBy = [], missed }: AccountOrders): MissedExit[] => [
  ...missed,
  ...Object.entries(sides).flatMap(([name, options]) =>
    [...options].flatMap(([tradingSymbol, { goal }]): MissedExit[] => {
      const { shownAtGoal } = goal;
      const side = name as Side;
      const units = shownAtGoal - tradedOn(settledBy, tradingSymbol, side);
      const row = settledBy.find((position) => position.tradingSymbol === tradingSymbol);
      return units > 0
        ? [{ side, tradingSymbol, units, netQuantity: row?.netQuantity ?? 0, shownAtGoal }]
        : [];
    }),
  ),
];

/** An exit stays missed on another day if its position still stands as it did. Before nine a broker may list none. */
export const goOnMissing = (cache: QueryClient, accountId: number): void => {
  const orders = ordersOf(cache, accountId);
  const held = stories.read(cache, accountId)?.data ?? [];
  if (held.length === 0) return;
  for (const { side, tradingSymbol, units, netQuantity } of orders.missed.splice(0)) {
    const row = held.find((position) => position.tradingSymbol === tradingSymbol);
    if (!row?.netQuantity || row.netQuantity !== netQuantity) continue;
    sideOrdersOf(cache, accountId, tradingSymbol, side).goal.takeUp(
      tradedOn(held, tradingSymbol, side) + units,
    );
  }
};
