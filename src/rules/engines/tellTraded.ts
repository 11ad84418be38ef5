import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';
import { pause } from '../../model';

const textOf = ({ action, netQuantity, tradingSymbol }: OrderLeg): string =>
  `${action} ${Math.abs(netQuantity)} ${tradingSymbol}`;

/** The broker of one account may be silent for long. A refusal comes sooner. */
const PATIENCE_MS = 4000;

/** Tells the trader what a rule of his has ordered, unless nobody has taken it: of that the orders tell themselves. */
export const tellTraded = async (
  rule: string,
  orders: readonly OrderLeg[],
  answer: unknown,
): Promise<void> => {
  if (orders.length === 0 || (await Promise.race([answer, pause(PATIENCE_MS)])) === 'refused') return;
  enqueueSnackbar(`${rule} triggered: ${orders.map(textOf).join(', ')}`, { variant: 'success' });
};
