import type { User } from '../../../../sandbox/services/userStore';

/** The units of each contract that a user's paper orders have left open, by symbol. */
export const paperHoldings = ({ paperOrders }: User): Record<string, number> => {
  const held: Record<string, number> = {};
  for (const { status, tradingsymbol, transaction_type, quantity } of paperOrders) {
    if (status !== 'Execute') continue;
    const units = transaction_type === 'BUY' ? Number(quantity) : -quantity;
    held[tradingsymbol] = (held[tradingsymbol] ?? 0) + units;
  }
  return Object.fromEntries(Object.entries(held).filter(([, units]) => units !== 0));
};
