import type { OrderLeg } from '../../execution';
import type { LogContext } from '../../gateway';
import type { PositionsStoryRow } from '../../model';
import { isShort } from '../engines/heldPositions';
import { type LoneOrders, placeAlone } from './placeAlone';

interface LevelTerms {
  exitId: string | undefined;
  logContext: LogContext;
}

interface LevelPage extends LoneOrders {
  placeLegs: (roll: LevelTerms & { orders: OrderLeg[]; isRoll: true; isLevel: true }) => Promise<unknown>;
}

/** What a stop loss or target does with its position. Settles with its exit. */
export const placeForLevel = (
  page: LevelPage,
  row: PositionsStoryRow,
  orders: OrderLeg[],
  terms: LevelTerms,
): Promise<unknown> => {
  // The move of a bought position is no roll: its sell is the exit, which waits for nothing.
  if (orders.length > 1 && isShort(row))
    return page.placeLegs({ orders, ...terms, isRoll: true, isLevel: true });
  return Promise.all(orders.map((leg) => placeAlone(page, leg, terms))).then(([exit]) => exit);
};
