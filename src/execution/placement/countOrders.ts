import { pause, readOrderTag } from '../../model';
import { shiftedSymbol } from '../accounts/copyTerms';
import type { OrderTicket } from '../records';
import { decideOrders, type OrderSlice } from './decideOrders';
import { tellOfExit } from './exitNews';
import type { CountedOrder } from './orderSum';
import { sumOf } from './ordersOnTheirWay';
import { takeSnapshot } from './snapshot';
import { isSwitchedOff, nameSwitchedOff } from './switchedOff';
import { isPricedByTrader, isStopLoss, tagOf } from './ticket';

/** A price rule's sale comes with the event of the fill, on paper with the next prices. */
const SALE_PATIENCE_MS = 3000;

/** The option that a price rule sells when its exit has filled. The tag names the primary's strike. */
const foreseeSale = async (ticket: OrderTicket, { account, tradingSymbol, quantity }: OrderSlice) => {
  const { priceRule } = readOrderTag(tagOf(ticket));
  if (!priceRule) return;
  const [underlying, expiry, type] = tradingSymbol.split(' ');
  const { queryClient: cache, orderSide } = ticket;
  const ofPrimary = `${underlying} ${expiry} ${type} ${priceRule.strike}`;
  const sold = account.role === 'primary' ? ofPrimary : shiftedSymbol(account, ofPrimary);
  const callOff = sumOf(cache, account.id, sold, 'SELL').foresee(quantity);
  await sumOf(cache, account.id, tradingSymbol, orderSide).ended();
  await pause(SALE_PATIENCE_MS);
  callOff();
};

/** Counts an order as on its way. A stop order is not: it may wait all day. */
export const countOrder = (ticket: OrderTicket, slice: OrderSlice): CountedOrder | undefined => {
  if (isStopLoss(ticket)) return undefined;
  const isResting = isPricedByTrader(ticket);
  const { account, tradingSymbol, quantity } = slice;
  const sum = sumOf(ticket.queryClient, account.id, tradingSymbol, ticket.orderSide);
  const { isExit, orderUniqueIdentifier: tag } = ticket;
  const isRetry = tag !== undefined && readOrderTag(tag).retries > 0;
  const isWaiting = slice.after !== undefined;
  const counted = sum.add({ quantity, isExit, isRetry, isWaiting, isResting });
  if (ticket.isExit && !isResting) tellOfExit(ticket.queryClient, account.id, tradingSymbol);
  if (ticket.isExit) void foreseeSale(ticket, slice);
  return counted;
};

/** Counts the orders of a ticket that is placed a moment later. Answers what ends that when its time has come. */
export const announceOrders = (ticket: OrderTicket): (() => void) => {
  const { slices } = decideOrders(ticket, takeSnapshot(ticket.queryClient));
  const orders = slices.map((slice) => ({ slice, counted: countOrder(ticket, slice) }));
  return () => {
    for (const { slice, counted } of orders.splice(0)) {
      counted?.takeBack();
      if (isSwitchedOff(ticket.queryClient, slice.account)) nameSwitchedOff(slice);
    }
  };
};
