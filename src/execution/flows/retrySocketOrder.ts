import type { QueryClient } from '@tanstack/react-query';
import type { LogContext } from '../../gateway';
import { type BrokerAccount, BrokersAlias, now, primaryBrokerKey } from '../../model';
import { getExchangeId } from '../../model/page';
import { announceOrders } from '../placement/countOrders';
import { createOrderPromises } from '../placement/createOrderPromises';
import type { OrderTicket, RetryOrder } from '../records';

/** An order as the broker's own order stream sends it, with the program's symbol in its symbol field. */
type BrokerOrderRow = Record<string, unknown>;

const sideOf = (isBuy: boolean): RetryOrder['orderSide'] => (isBuy ? 'BUY' : 'SELL');

type RowReader = (row: BrokerOrderRow) => Record<keyof RetryOrder, unknown>;

/** Their streams place no order again. */
const asItStands = (row: BrokerOrderRow) => row as ReturnType<RowReader>;

const readers: Record<BrokersAlias, RowReader> = {
  [BrokersAlias.UPSTOX]: asItStands,
  [BrokersAlias.ANGLEONE]: asItStands,
  [BrokersAlias.PAPERTRADE]: asItStands,
  [BrokersAlias.XTS]: (row) => ({
    instrumentID: row.ExchangeInstrumentID,
    orderQuantity: row.LeavesQuantity,
    orderSide: row.OrderSideAPI || row.OrderSide,
    TradingSymbol: row.TradingSymbol,
  }),
  [BrokersAlias.MULTITRADE]: (row) => ({
    instrumentID: row.instrument_token,
    orderQuantity: row.pending_quantity,
    orderSide: row.transaction_type,
    TradingSymbol: row.tradingsymbol,
  }),
  [BrokersAlias.Zerodha]: (row) => ({
    instrumentID: row.instrument_token,
    orderQuantity: row.quantity,
    orderSide: row.transaction_type,
    TradingSymbol: row.tradingsymbol,
  }),
  [BrokersAlias.GREEK]: (row) => ({
    instrumentID: row.exch_token,
    orderQuantity: row.pending_quantity,
    orderSide: sideOf(String(row.side) === '1'),
    TradingSymbol: row.symbol,
  }),
  [BrokersAlias.KOTAK]: (row) => ({
    instrumentID: row.tok,
    orderQuantity: row.quantity,
    orderSide: sideOf(row.trnsTp === 'B'),
    TradingSymbol: row.tradingsymbol,
  }),
  [BrokersAlias.KAMBALA]: (row) => ({
    instrumentID: row.token,
    orderQuantity: row.pending_quantity || Number(row.qty) - Number(row.fillshares) || row.qty,
    orderSide: sideOf(row.trantype === 'B' || row.trantype === 'BUY'),
    TradingSymbol: row.symbol || row.cname || row.tsym,
  }),
};

export const mapBrokerOrderForRetry = (row: BrokerOrderRow, brokerName: BrokersAlias): RetryOrder => {
  const order = readers[brokerName](row);
  const symbol = String(order.TradingSymbol ?? '');
  const orderSide = String(order.orderSide).toUpperCase();
  if (!/^\S+ \S+ (CE|PE) \d/.test(symbol)) throw new Error(`The order names no option: "${symbol}"`);
  if (orderSide !== 'BUY' && orderSide !== 'SELL') throw new Error(`The order names no side: "${orderSide}"`);
  return {
    instrumentID: Number(order.instrumentID) || String(order.instrumentID ?? ''),
    orderQuantity: Number(order.orderQuantity ?? 0),
    orderSide,
    TradingSymbol: symbol,
  };
};

const ticketOf = (
  queryClient: QueryClient,
  row: BrokerOrderRow,
  broker: BrokerAccount,
  isThirdPartyOrder: boolean,
): OrderTicket => {
  const order = mapBrokerOrderForRetry(row, broker.brokerName);
  const [instrumentName = '', , type, strikePrice = ''] = order.TradingSymbol.split(' ');
  const tag = String(row.OrderUniqueIdentifier ?? '');
  const [, strategy, targetStrike] = tag.split(' ');
  const logContext: LogContext = {
    strikePrice: typeof row.symbol === 'string' ? row.symbol.split(' ')[3] : undefined,
    message: isThirdPartyOrder
      ? 'Family Account From Third Party Broker'
      : `${tag} Retry : ${row.CancelRejectReason}`,
    ObjectData: row,
    executedAt: now(),
    ...(strategy === 'PC' && { strategy, targetStrike, qty: order.orderQuantity }),
  };
  return {
    queryClient,
    positionBroker: broker,
    instrumentID: order.instrumentID,
    instrumentBroker: broker.brokerName,
    strikePrice,
    orderQuantity: order.orderQuantity,
    type: type as 'CE' | 'PE',
    instrumentName,
    orderSide: order.orderSide,
    tradingSymbol: order.TradingSymbol,
    logContext,
    isSingleOrder: !isThirdPartyOrder,
    orderUniqueIdentifier: tag,
    isThirdPartyOrder,
  };
};

/** A stream's order that counts as on its way before it is placed. */
export interface AnnouncedOrder extends Pick<OrderTicket, 'isExit' | 'isWhole'> {
  /** Ends that count. */
  withdraw(): void;
}

/** Counts a copy or a retry from its event on: no exit may take its place while it waits for its time. */
export const announceSocketOrder = (
  queryClient: QueryClient,
  row: BrokerOrderRow,
  broker: BrokerAccount,
  { isThirdPartyOrder, ...kind }: { isThirdPartyOrder: boolean } & Pick<OrderTicket, 'isExit' | 'isWhole'>,
): AnnouncedOrder => ({
  ...kind,
  withdraw: announceOrders({ ...ticketOf(queryClient, row, broker, isThirdPartyOrder), ...kind }),
});

/**
 * Places an order of a broker's stream again: what a rejection has left of an own order on its own account, or
 * an outside order of the primary on the family accounts.
 */
export const retrySocketOrder = async (
  queryClient: QueryClient,
  row: BrokerOrderRow,
  broker: BrokerAccount,
  isThirdPartyOrder = false,
  announced?: AnnouncedOrder,
): Promise<void> => {
  const ticket = ticketOf(queryClient, row, broker, isThirdPartyOrder);
  // The id in the primary's feed is the one that has a price.
  const feedBroker = queryClient.getQueryData(primaryBrokerKey)?.brokerName;
  const feedId = feedBroker && (await getExchangeId(ticket.tradingSymbol, feedBroker));
  announced?.withdraw();
  await Promise.all(
    createOrderPromises({
      ...ticket,
      ...(feedId && { instrumentID: feedId, instrumentBroker: feedBroker }),
      isExit: announced?.isExit,
      isWhole: announced?.isWhole,
    }),
  );
};
