import type { QueryClient } from '@tanstack/react-query';
import { within } from '../../../model';
import { LATE_POSITIONS_MS } from '../../latePositions';
import { ordersOf, readOpenOrders, readPositionsAnew, sideOrdersOf } from '../underway/accountOrders';
import type { ExitedOption } from '../underway/exitedOption';

/** An exit waits no longer for the books. */
const READING_PATIENCE_MS = 2000;

/**
 * Whether an exit that had no answer, and seemed not to have come to its broker, stands in his books by now: they may be seconds
 * late. To be asked before another one takes its place.
 */
export const isFoundLate = async (
  cache: QueryClient,
  { accountId, tradingSymbol, side }: ExitedOption,
): Promise<boolean> => {
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  const { lostAt } = exits.day;
  if (lostAt === undefined) return false;
  const resting = exits.resting();
  const find = async () => {
    for (const order of (await readOpenOrders(cache, accountId)) ?? []) {
      const isOfSide = order.tradingSymbol === tradingSymbol && order.side === side;
      if (!isOfSide || !order.isOwn || exits.day.find(order.id)) continue;
      exits.handover.identify(order);
      exits.addResting(order);
    }
    await readPositionsAnew(cache, accountId);
  };
  await within(READING_PATIENCE_MS, find()).catch(() => {});
  if (exits.resting() > resting) return true;
  // The fill that they lack may be its own.
  const isBehind = ordersOf(cache, accountId).lacks?.(tradingSymbol) === true;
  return isBehind && performance.now() < lostAt + LATE_POSITIONS_MS.usual;
};
