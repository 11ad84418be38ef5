import type { QueryClient } from '@tanstack/react-query';
import type { LogContext } from '../../gateway';
import { type BrokerAccount, now, primaryBrokerKey, readSymbol } from '../../model';
import { getExchangeId } from '../../model/page';
import { createOrderPromises } from '../placement/createOrderPromises';
import { announceOrders } from '../placement/send/countOrders';
import type { OrderTicket, StreamedOrder } from '../records';

const ticketOf = (
  queryClient: QueryClient,
  { tradingSymbol, instrumentId, side, quantity, averagePrice, tag, reason, row, ownPrice }: StreamedOrder,
  broker: BrokerAccount,
  isThirdPartyOrder: boolean,
): OrderTicket => {
  const { type, strike } = readSymbol(tradingSymbol);
  if (!type || !strike) throw new Error(`The order names no option: "${tradingSymbol}"`);
  const [, strategy, targetStrike] = tag.split(' ');
  const logContext: LogContext = {
    strikePrice: String(strike),
    message: isThirdPartyOrder ? 'Family Account From Third Party Broker' : `${tag} Retry : ${reason}`,
    ObjectData: row,
    executedAt: now(),
    ...(strategy === 'PC' && { strategy, targetStrike, qty: quantity }),
  };
  return {
    queryClient,
    positionBroker: broker,
    instrumentID: instrumentId,
    instrumentBroker: broker.brokerName,
    orderQuantity: quantity,
    orderSide: side,
    tradingSymbol,
    logContext,
    isSingleOrder: !isThirdPartyOrder,
    orderUniqueIdentifier: tag,
    isThirdPartyOrder,
    ...(isThirdPartyOrder && { tradedAt: averagePrice }),
    ...(ownPrice && { orderType: 'Limit', limitPrice: ownPrice }),
  };
};

type Kind = Pick<OrderTicket, 'isExit' | 'isWhole' | 'isOutside' | 'isLate' | 'owedSince' | 'dueAt'>;

/** A stream's order that counts as on its way before it is placed. */
export interface AnnouncedOrder extends Kind {
  /** Ends the count. Answers whether anything of the order is left to place. */
  withdraw(): boolean;
}

/** Counts a copy or a retry as on its way from its event on, so that no exit takes its place before it is placed. */
export const announceSocketOrder = (
  queryClient: QueryClient,
  order: StreamedOrder,
  broker: BrokerAccount,
  { isThirdPartyOrder, ...kind }: { isThirdPartyOrder: boolean } & Kind,
): AnnouncedOrder => ({
  ...kind,
  withdraw: announceOrders({ ...ticketOf(queryClient, order, broker, isThirdPartyOrder), ...kind }),
});

/**
 * Places an order of a broker's stream again: what a rejection has left of an own order on its own account, or
 * an outside order of the primary on the family accounts. Answers whether any account has taken it.
 */
export const retrySocketOrder = async (
  queryClient: QueryClient,
  order: StreamedOrder,
  broker: BrokerAccount,
  isThirdPartyOrder = false,
  announced?: AnnouncedOrder,
): Promise<boolean> => {
  const ticket = ticketOf(queryClient, order, broker, isThirdPartyOrder);
  // The id in the primary's feed is the one that has a price.
  const feedBroker = queryClient.getQueryData(primaryBrokerKey)?.brokerName;
  const feedId = feedBroker && (await getExchangeId(ticket.tradingSymbol, feedBroker));
  const { withdraw, ...kind } = announced ?? {};
  if (withdraw?.() === false) return false;
  const answers = await Promise.all(
    createOrderPromises({
      ...ticket,
      ...(feedId && { instrumentID: feedId, instrumentBroker: feedBroker }),
      ...kind,
    }),
  );
  return answers.some(Boolean);
};
