import { createOrderPromises } from '../placement/createOrderPromises';
import type { OrderExecutor, OrderTicket } from '../records';
import { unitsByAccount } from './runExecutors';

/**
 * The orders that hedge a sale of so many units: at the accounts that sell, and at least a lot at each. Where the sale
 * is refused, the hedge alone would be another trade.
 */
export const createHedges = (
  hedge: OrderTicket & { returnExecutors: true },
  sale: readonly OrderExecutor[],
  asked: number,
): OrderExecutor[] => {
  // On paper an order is on its way as soon as it is made.
  if (sale.length === 0) return [];
  const soldBy = unitsByAccount(sale);
  const matchedOn = (accountId: number) => (soldBy(accountId) * hedge.orderQuantity) / asked;
  const hedges = createOrderPromises({ ...hedge, isHedge: true, matchedOn });
  const covering = hedges.filter(({ brokerId }) => sale.some((order) => order.brokerId === brokerId));
  // Where the primary's fills are copied, one of the two may stand at the primary alone, for the whole family.
  if (covering.length === 0) return hedges;
  for (const order of hedges) if (!covering.includes(order)) order.drop();
  return covering;
};
