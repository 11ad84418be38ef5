import { type BrokerAccount, isOn, ORDER_TAG, priceRuleTag, type Side } from '../model';
import { shiftedSymbol } from './accounts/copyTerms';
import type { OrderTicket } from './records';

/** The option that an account trades for a ticket: a copy is shifted, an order of its own is not. */
export const copiedSymbol = (
  ticket: Pick<OrderTicket, 'tradingSymbol' | 'isSingleOrder'>,
  account: BrokerAccount,
  { primary }: { primary?: BrokerAccount },
): string =>
  // The primary may still carry the shift of its time as a family account.
  ticket.isSingleOrder || account.id === primary?.id
    ? ticket.tradingSymbol
    : shiftedSymbol(account, ticket.tradingSymbol);

/** Whether a copy is too small: less than a lot becomes one lot only where the account wants that. */
export const isBelowMinimum = (
  ticket: OrderTicket,
  account: BrokerAccount,
  quantity: number,
  lotSize: number,
): boolean => {
  const isCopy = ticket.isThirdPartyOrder || (!ticket.isSingleOrder && !ticket.isExitSecondary);
  return quantity < lotSize && isCopy && !isOn(account.thirdPartyLowerCopy);
};

/** Rounds up to whole lots, leaving out the last digits: 650 times 1.1 comes out as a little more than eleven lots. */
export const upToLots = (units: number, lotSize: number): number =>
  Math.ceil(Number((units / lotSize).toFixed(6))) * lotSize;

/** The side that opens what an exit closes. */
export const openingSide = ({ orderSide }: Pick<OrderTicket, 'orderSide'>) =>
  orderSide === 'BUY' ? 'SELL' : 'BUY';

/** `price` is the last price, or 0 when there is none. */
export const isStopPassed = (
  { side, stopPrice }: { side: Side; stopPrice: number },
  price: number,
): boolean => price > 0 && (side === 'BUY' ? price >= stopPrice : price <= stopPrice);

/** What the user reads when an order is not placed. */
export const failureText = (
  { orderSide, tradingSymbol }: Pick<OrderTicket, 'orderSide' | 'tradingSymbol'>,
  reason: string,
): string => `${orderSide} Order Failed for ${tradingSymbol}, message : ${reason}`;

export const beingClosedText = (tradingSymbol: string): string =>
  `${tradingSymbol} is closed, or is being closed already`;

/** An order at the trader's own price may wait all day, and is meant to. */
export const isPricedByTrader = (ticket: OrderTicket): boolean => ticket.orderType === 'Limit';

/** Stop-loss orders wait at the primary account's broker alone. */
export const isStopLoss = (ticket: OrderTicket): boolean => ticket.orderType === 'SL';

/** Tells the broker, and whoever reads its books, what the order is for. */
export const tagOf = ({ orderUniqueIdentifier, priceRule }: OrderTicket): string => {
  if (orderUniqueIdentifier) return orderUniqueIdentifier;
  return priceRule ? priceRuleTag(priceRule.code, priceRule.strike) : ORDER_TAG;
};

/** Neither a roll's exit, which belongs to what the roll opens, nor an order whose tag says that it follows another. */
export const isByHand = (ticket: OrderTicket): boolean =>
  !ticket.isPartOfRoll &&
  !ticket.isExitSecondary &&
  tagOf(ticket) === ORDER_TAG &&
  !isPricedByTrader(ticket) &&
  !isStopLoss(ticket);

/** Whether each account owes its share of the exit. A single order with an `exitId` pays such a share. */
export const isOwed = (ticket: OrderTicket): boolean =>
  ticket.isExit === true && (ticket.exitId !== undefined || (!ticket.isSingleOrder && isByHand(ticket)));

/** Whether the trader closes something himself by this order, and neither a level nor a copy does. */
export const isExitByHand = (ticket: OrderTicket): boolean =>
  ticket.isExit === true && !ticket.isThirdPartyOrder && !ticket.exitId && isByHand(ticket);
