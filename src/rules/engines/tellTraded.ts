import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../execution';

const textOf = ({ action, netQuantity, tradingSymbol }: OrderLeg): string =>
  `${action} ${Math.abs(netQuantity)} ${tradingSymbol}`;

/** Tells the trader what a rule of his has just ordered. */
export const tellTraded = (rule: string, orders: readonly OrderLeg[]): void => {
  if (orders.length === 0) return;
  enqueueSnackbar(`${rule} triggered: ${orders.map(textOf).join(', ')}`, { variant: 'success' });
};
