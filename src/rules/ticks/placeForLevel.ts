import type { OrderLeg } from '../../execution';
import type { LogContext } from '../../gateway';
import type { PositionsStoryRow } from '../../model';
import { isShort } from '../engines/heldPositions';
import { placeForRule } from '../engines/ruleOrders';
import { placeAlone } from './placeAlone';
import type { TickPage } from './tickPage';

/** Places the orders of a stop loss or target that has been reached. Settles with the answer to the exit. */
export const placeForLevel = (
  page: TickPage,
  level: string,
  row: PositionsStoryRow,
  orders: OrderLeg[],
  terms: { exitId: string | undefined; logContext: LogContext },
): Promise<unknown> => {
  // Moving a bought position is no roll: its sell order is the exit, which waits for no other order.
  if (orders.length > 1 && isShort(row))
    return placeForRule(page, level, { orders, ...terms, isRoll: true, isLevel: true });
  return Promise.all(orders.map((leg) => placeAlone(page, leg, terms))).then(([exit]) => exit);
};
