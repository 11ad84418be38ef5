import type { LogContext, OrderRequest } from '../../../gateway';
import { BrokersAlias, type InstrumentId, type InstrumentList, isOn } from '../../../model';
import type { OrderTicket } from '../../records';
import { isStopLoss } from '../../ticket';
import type { OrderDecision, OrderSlice } from '../decide/decideOrders';
import { computeOrderPrice } from '../decide/prices';
import { type OrderSnapshot, shareIds } from '../decide/snapshot';

/** The instruments that a broker lists. */
export type ListOf = (
  brokerName: BrokersAlias,
) => Pick<InstrumentList<unknown>, 'bySymbol' | 'byId' | 'idOf' | 'brokerSymbolOf'>;

/** Whether a broker's orders name the option in the broker's own words. */
const usesOwnSymbols: Record<BrokersAlias, boolean> = {
  [BrokersAlias.XTS]: false,
  [BrokersAlias.MULTITRADE]: false,
  [BrokersAlias.UPSTOX]: false,
  [BrokersAlias.PAPERTRADE]: false,
  [BrokersAlias.KOTAK]: true,
  [BrokersAlias.Zerodha]: true,
  [BrokersAlias.ANGLEONE]: true,
  [BrokersAlias.GREEK]: false,
  [BrokersAlias.KAMBALA]: true,
};

/**
 * The option as a broker lists it. The ticket's own id stands in only where it means the same option there.
 */
export const listedOption = (
  ticket: OrderTicket,
  tradingSymbol: string,
  brokerName: BrokersAlias,
  feedBroker: BrokersAlias | undefined,
  listOf: ListOf,
): { id: InstrumentId; brokerSymbol?: string } => {
  const list = listOf(brokerName);
  const isTicketId =
    tradingSymbol === ticket.tradingSymbol && shareIds(brokerName, ticket.instrumentBroker ?? feedBroker);
  const row = list.bySymbol(tradingSymbol) ?? (isTicketId && list.byId(ticket.instrumentID));
  if (row) return { id: list.idOf(row), brokerSymbol: list.brokerSymbolOf(row) };
  if (isTicketId && ticket.instrumentID) return { id: ticket.instrumentID };
  throw new Error(`${tradingSymbol} is not in the instrument list of ${brokerName}.`);
};

/** XTS dealers and MultiTrade name the client in the order; elsewhere the session says who it is. */
const clientOf = ({ account }: OrderSlice, brokerName: BrokersAlias): string | undefined => {
  if (brokerName === BrokersAlias.XTS && isOn(account.isClient)) return account.client_code;
  return brokerName === BrokersAlias.MULTITRADE ? account.interactiveUserId : undefined;
};

/**
 * Type and price of the order at this moment. They stand as the ticket was priced, except where the account
 * trades another strike, and under a Zerodha primary. The price comes from the primary's feed.
 */
const presentPrice = (
  ticket: OrderTicket,
  { request, contractQuote }: Pick<OrderDecision, 'request' | 'contractQuote'>,
  tradingSymbol: string,
  { feedBroker, quote, settings }: Pick<OrderSnapshot, 'feedBroker' | 'settings' | 'quote'>,
  listOf: ListOf,
): Pick<OrderRequest, 'orderType' | 'limitPrice'> & { contractQuote: unknown } => {
  const isCurrent = tradingSymbol === ticket.tradingSymbol && feedBroker !== BrokersAlias.Zerodha;
  if (isStopLoss(ticket) || isCurrent) {
    const { orderType, limitPrice } = request;
    return { orderType, limitPrice, contractQuote: ticket.logContext?.contractQuote ?? contractQuote };
  }
  const feedList = listOf(feedBroker ?? BrokersAlias.XTS);
  const row = feedList.bySymbol(tradingSymbol);
  const price = row ? quote(feedList.idOf(row)) : 0;
  return { ...computeOrderPrice(price, ticket, settings), contractQuote: price || contractQuote };
};

/** What the log writes of the action behind an order. */
export const loggedAction = ({ logContext, exitId, isRepeat }: OrderTicket): LogContext => ({
  ...logContext,
  exitId,
  isRepeat,
});

/**
 * The exact order of one account, from the quotes and instrument lists of this moment. Throws when the account
 * cannot place it.
 */
export const buildRequest = (
  ticket: OrderTicket,
  decision: Pick<OrderDecision, 'request' | 'contractQuote'>,
  slice: OrderSlice,
  brokerName: BrokersAlias,
  market: Pick<OrderSnapshot, 'feedBroker' | 'settings' | 'quote'>,
  listOf: ListOf,
): { request: OrderRequest; logContext: LogContext } => {
  const { tradingSymbol } = slice;
  const { id, brokerSymbol } = listedOption(ticket, tradingSymbol, brokerName, market.feedBroker, listOf);
  const { contractQuote, ...price } = presentPrice(ticket, decision, tradingSymbol, market, listOf);
  return {
    request: {
      ...decision.request,
      ...price,
      exchangeInstrumentID: id,
      tradingSymbol: (usesOwnSymbols[brokerName] && brokerSymbol) || tradingSymbol,
      clientID: clientOf(slice, brokerName) || decision.request.clientID,
      orderQuantity: slice.quantity,
    },
    // A second spread of the context would take longer than all the rest.
    logContext: Object.assign(loggedAction(ticket), {
      qtyToOrder: slice.quantity,
      orderQuantity: ticket.orderQuantity,
      tradingSymbol: ticket.tradingSymbol,
      contractQuote,
    }),
  };
};
