import type { OrderTicket } from '../records';
import { netQuantity } from './orderLimits';
import type { OrderSnapshot } from './snapshot';

/**
 * The whole lots that an exit finds to close of an account's option, once all orders on their way are done. Nothing
 * for an account without a story.
 */
export const leftToClose = (
  { orderSide }: OrderTicket,
  market: OrderSnapshot,
  accountId: number,
  tradingSymbol: string,
  lotSize: number,
): number | undefined => {
  if (!market.hasStory(accountId)) return undefined;
  const net =
    netQuantity(market, accountId, tradingSymbol) +
    market.onItsWay(accountId, tradingSymbol, 'BUY') -
    market.onItsWay(accountId, tradingSymbol, 'SELL');
  return Math.max(0, Math.floor((orderSide === 'BUY' ? -net : net) / lotSize) * lotSize);
};

/** Whether the primary holds none of the option after this exit. A copy follows what it has done already. */
export const isLastExit = (ticket: OrderTicket, market: OrderSnapshot, lotSize: number): boolean => {
  if (!ticket.isExit || ticket.isSingleOrder || !market.primary) return false;
  const left = leftToClose(ticket, market, market.primary.id, ticket.tradingSymbol, lotSize);
  return left !== undefined && left <= (ticket.isThirdPartyOrder ? 0 : ticket.orderQuantity);
};

/**
 * What the primary's cut leaves of an exit, for the accounts whose own position is unknown. A single order does not
 * concern the primary, and a copy follows what the primary has done already.
 */
export const leftOfTicket = (ticket: OrderTicket, market: OrderSnapshot, lotSize: number): number => {
  const { orderQuantity, tradingSymbol, isSingleOrder, isThirdPartyOrder } = ticket;
  if (!market.primary || isSingleOrder || isThirdPartyOrder) return orderQuantity;
  const left = leftToClose(ticket, market, market.primary.id, tradingSymbol, lotSize);
  return Math.min(orderQuantity, left ?? orderQuantity);
};
