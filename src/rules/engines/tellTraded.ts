import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';

/** Says in green what a rule has done, unless nobody has taken its orders: refused orders have notices of their own. */
export const tellIfTaken = async (notice: string, answer: unknown): Promise<void> => {
  if ((await answer) !== 'refused') enqueueSnackbar(notice, { variant: 'success' });
};

const textOf = ({ action, netQuantity, tradingSymbol }: OrderLeg): string =>
  `${action} ${Math.abs(netQuantity)} ${tradingSymbol}`;

/** Says the same, and names the orders. */
export const tellTraded = async (
  rule: string,
  orders: readonly OrderLeg[],
  answer: unknown,
): Promise<void> => {
  if (orders.length > 0) await tellIfTaken(`${rule} triggered: ${orders.map(textOf).join(', ')}`, answer);
};
