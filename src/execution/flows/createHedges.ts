import { createOrderPromises } from '../placement/createOrderPromises';
import type { OrderExecutor, OrderTicket } from '../records';
import { unitsByAccount } from './runExecutors';

/**
 * The hedge of a sale, at the accounts that make it, and at least a lot of it at each: where the sale is refused, the hedge
 * alone would be another trade.
 */
export const createHedges = (
  hedge: OrderTicket & { returnExecutors: true },
  sale: readonly OrderExecutor[],
): OrderExecutor[] => {
  // On paper an order is on its way as soon as it is made.
  if (sale.length === 0) return [];
  const hedges = createOrderPromises({ ...hedge, matchedOn: unitsByAccount(sale) });
  const covering = hedges.filter(({ brokerId }) => sale.some((order) => order.brokerId === brokerId));
  // Where the primary's fills are copied, one of the two may stand at the primary alone, for the whole family.
  if (covering.length === 0) return hedges;
  for (const order of hedges) if (!covering.includes(order)) order.drop();
  return covering;
};
