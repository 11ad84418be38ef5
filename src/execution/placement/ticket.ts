import type { BrokerAccount } from '../../model';
import { shiftedSymbol } from '../accounts/copyTerms';
import type { OrderTicket } from '../records';

/** The option that an account trades for a ticket: a copy is shifted, an order of its own is not. */
export const copiedSymbol = (ticket: OrderTicket, account: BrokerAccount): string =>
  // The primary may still carry the shift of its time as a family account.
  ticket.isSingleOrder || account.role === 'primary'
    ? ticket.tradingSymbol
    : shiftedSymbol(account, ticket.tradingSymbol);

/** The side that opens what an exit closes. */
export const openingSide = ({ orderSide }: OrderTicket) => (orderSide === 'BUY' ? 'SELL' : 'BUY');

/** What the user reads when an order is not placed. */
export const failureText = (
  { orderSide, tradingSymbol }: Pick<OrderTicket, 'orderSide' | 'tradingSymbol'>,
  reason: string,
): string => `${orderSide} Order Failed for ${tradingSymbol}, message : ${reason}`;

export const beingClosedText = (tradingSymbol: string): string => `${tradingSymbol} is being closed already`;

/** The order type in lower case; empty when the settings decide. */
export const wishedType = (ticket: OrderTicket): string => ticket.orderType?.toLowerCase() ?? '';

/** Stop-loss orders wait at the primary account's broker alone. */
export const isStopLoss = (ticket: OrderTicket): boolean => wishedType(ticket) === 'sl';
