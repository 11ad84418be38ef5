import { createOrderPromises } from '../placement/createOrderPromises';
import type { OrderExecutor, OrderTicket } from '../records';

/** The hedge of a sale, at the accounts that make it: where the sale is refused, the hedge alone would be another trade. */
export const createHedges = (
  hedge: OrderTicket & { returnExecutors: true },
  sale: readonly OrderExecutor[],
): OrderExecutor[] => {
  // On paper an order is on its way as soon as it is made.
  if (sale.length === 0) return [];
  return createOrderPromises(hedge).filter((order) => {
    const isCovering = sale.some(({ brokerId }) => brokerId === order.brokerId);
    if (!isCovering) order.drop();
    return isCovering;
  });
};
