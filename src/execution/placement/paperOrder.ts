import type { QueryClient } from '@tanstack/react-query';
import type { OrderRequest } from '../../gateway';
import { now, PAPER_ACCOUNT_ID } from '../../model';
import { orderBookKey } from '../keys';
import type { PaperOrderRow } from '../records';

const rowOf = (order: OrderRequest): PaperOrderRow => ({
  tradingsymbol: order.tradingSymbol,
  instrument_token: String(order.exchangeInstrumentID ?? ''),
  exchange: order.exchangeSegment,
  transaction_type: order.orderSide,
  quantity: String(order.orderQuantity),
  validity: 'DAY',
  order_type: order.orderType === 'LIMIT' ? 'LIMIT' : 'MARKET',
  price: String(order.limitPrice),
  average_price: String(order.limitPrice),
  pending_quantity: 0,
  order_timestamp: new Date(now()).toISOString(),
  product: order.productType,
  tag: order.orderUniqueIdentifier,
  status: order.orderType === 'LIMIT' ? 'New' : 'Execute',
  ...(order.order_id && { order_id: order.order_id }),
});

/** Shows a paper order in the order book before the account service has answered. */
export const appendPaperOrderToBook = (order: OrderRequest, cache: QueryClient): void => {
  cache.setQueryData(orderBookKey(PAPER_ACCOUNT_ID), (entry) => {
    const book = (entry?.data ?? {}) as { data?: unknown };
    const rows = Array.isArray(book.data) ? book.data : [];
    return { ...entry, data: { ...book, data: [...rows, rowOf(order)] } };
  });
};
