import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';

const textOf = ({ action, netQuantity, tradingSymbol }: OrderLeg): string =>
  `${action} ${Math.abs(netQuantity)} ${tradingSymbol}`;

/** Tells the trader what a rule of his has ordered, unless nobody has taken it: of that the orders tell themselves. */
export const tellTraded = async (
  rule: string,
  orders: readonly OrderLeg[],
  answer: unknown,
): Promise<void> => {
  if (orders.length === 0 || (await answer) === 'refused') return;
  enqueueSnackbar(`${rule} triggered: ${orders.map(textOf).join(', ')}`, { variant: 'success' });
};
