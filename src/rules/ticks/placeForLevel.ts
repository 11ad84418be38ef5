import type { OrderLeg } from '../../execution';
import type { LogContext } from '../../gateway';
import type { PositionsStoryRow } from '../../model';
import { isShort } from '../engines/heldPositions';
import { placeForRule } from '../engines/ruleOrders';
import { placeAlone } from './placeAlone';
import type { TickPage } from './tickPage';

/** What a stop loss or target does with its position. Settles with its exit. */
export const placeForLevel = (
  page: TickPage,
  level: string,
  row: PositionsStoryRow,
  orders: OrderLeg[],
  terms: { exitId: string | undefined; logContext: LogContext },
): Promise<unknown> => {
  // The move of a bought position is no roll: its sell is the exit, which waits for nothing.
  if (orders.length > 1 && isShort(row))
    return placeForRule(page, level, { orders, ...terms, isRoll: true, isLevel: true });
  return Promise.all(orders.map((leg) => placeAlone(page, leg, terms))).then(([exit]) => exit);
};
