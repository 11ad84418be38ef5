import { type BrokerAccount, InstrumentIntervals } from '../../model';
import type { OrderTicket } from '../records';

/** The option that an account trades for a copied order: as many strikes further out as it is set to. */
export const copiedSymbol = (ticket: OrderTicket, account: BrokerAccount): string => {
  const shift = ticket.isSingleOrder ? 0 : Number(account.copy_to) || 0;
  const [underlying = '', expiry, type, strike] = ticket.tradingSymbol.split(' ');
  const points = shift * (InstrumentIntervals[underlying] ?? 0);
  if (!points) return ticket.tradingSymbol;
  return `${underlying} ${expiry} ${type} ${Number(strike) + (type === 'CE' ? points : -points)}`;
};

/** What the user reads when an order is not placed. */
export const failureText = (
  { orderSide, tradingSymbol }: Pick<OrderTicket, 'orderSide' | 'tradingSymbol'>,
  reason: string,
): string => `${orderSide} Order Failed for ${tradingSymbol}, message : ${reason}`;

/** The order type in lower case; empty when the settings decide. */
export const wishedType = (ticket: OrderTicket): string => ticket.orderType?.toLowerCase() ?? '';

/** Stop-loss orders wait at the primary account's broker alone. */
export const isStopLoss = (ticket: OrderTicket): boolean => wishedType(ticket) === 'sl';
