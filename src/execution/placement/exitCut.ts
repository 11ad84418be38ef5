import type { OrderTicket } from '../records';
import type { OrderSnapshot } from './snapshot';

/**
 * The whole lots that an exit finds to close of an account's option, once all orders on their way are done. Nothing
 * where the story has no row of it.
 */
export const leftToClose = (
  { orderSide }: OrderTicket,
  market: OrderSnapshot,
  accountId: number,
  tradingSymbol: string,
  lotSize: number,
): number | undefined => {
  const row = market.positions(accountId).find((position) => position.tradingSymbol === tradingSymbol);
  if (!row) return undefined;
  const net =
    row.netQuantity +
    market.onItsWay(accountId, tradingSymbol, 'BUY') -
    market.onItsWay(accountId, tradingSymbol, 'SELL');
  return Math.max(0, Math.floor((orderSide === 'BUY' ? -net : net) / lotSize) * lotSize);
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
