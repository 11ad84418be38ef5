import { enqueueSnackbar } from 'notistack';
import type { BrokerAccount } from '../../model';
import type { OrderTicket } from '../records';
import { decideOrders, type OrderSlice, orderLabel } from './decideOrders';
import type { CountedOrder } from './orderSum';
import { sumOf } from './ordersOnTheirWay';
import { takeSnapshot } from './snapshot';
import { copiedSymbol, isStopLoss, wishedType } from './ticket';

const sumFor = (ticket: OrderTicket, account: BrokerAccount) =>
  sumOf(ticket.queryClient, account.id, copiedSymbol(ticket, account), ticket.orderSide);

/** Counts an order as on its way. A stop order is not: it may wait all day. */
export const countOrder = (
  ticket: OrderTicket,
  { account, quantity }: OrderSlice,
): CountedOrder | undefined => {
  if (isStopLoss(ticket)) return undefined;
  const isResting = wishedType(ticket) === 'limit';
  return sumFor(ticket, account).add({ quantity, isExit: ticket.isExit, isResting });
};

/** Counts the orders of a ticket that is placed a moment later. Answers what ends that when its time has come. */
export const announceOrders = (ticket: OrderTicket): (() => void) => {
  const { slices } = decideOrders(ticket, takeSnapshot(ticket.queryClient));
  const orders = slices.map((slice) => countOrder(ticket, slice));
  return () => {
    for (const order of orders.splice(0)) order?.drop();
  };
};

let warnings = 0;

/**
 * An exit was cut in favour of an order that may fail or rest, or by a story that may be stale. Or it went to an
 * account without a story, and may open a position there.
 */
export const checkClosed = (ticket: OrderTicket, account: BrokerAccount): void => {
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : ${copiedSymbol(ticket, account)} may still be open. Please check the order book.`;
  sumFor(ticket, account).expectClosed(() =>
    enqueueSnackbar(notice, { variant: 'error', brokerId, key: `still-open-${++warnings}` }),
  );
};
