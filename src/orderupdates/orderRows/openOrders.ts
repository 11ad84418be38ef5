import type { QueryClient } from '@tanstack/react-query';
import { BrokersAlias, ORDER_TAG } from '../../model';
import { getInstrumentData } from '../../model/page';
import { type BrokerRow, textIn } from '../brokerRows';
import { isOpen, type ReportedOrder, type StreamFormat } from '../duties/format';
import { awaitsTrigger } from '../duties/lentOrders';
import type { OwnPendingOrder } from '../records';
import { streamFormats } from '../streams/formats';
import { plainChange, plainOrder } from '../streams/rows';

/** The paper account has no stream, but an order book. */
const paperFormat: Pick<StreamFormat, 'readOrder' | 'changeOf'> = {
  readOrder: (row) => {
    // The account service does not tell how much of an order is left.
    const order = plainOrder(BrokersAlias.PAPERTRADE, { ...row, pending_quantity: undefined });
    const [tradingSymbol, instrumentId] = [textIn(row.tradingsymbol), textIn(row.instrument_token)];
    return { ...order, row, isCarried: true, tradingSymbol, instrumentId };
  },
  changeOf: plainChange,
};

export const orderFormatOf = (broker: BrokersAlias) => streamFormats[broker] ?? paperFormat;

/** The orders of a book; their options are known only once the instrument lists are there. */
export const ordersIn = (rows: readonly BrokerRow[], broker: BrokersAlias): ReportedOrder[] =>
  rows.map(orderFormatOf(broker).readOrder);

/** Whether an automatic reconcile has to wait for one of the orders. */
export const hasPendingOrders = (
  cache: QueryClient,
  rows: readonly BrokerRow[],
  broker: BrokersAlias,
): boolean =>
  ordersIn(rows, broker).some((order) => {
    const status = order.status.trim().toLowerCase();
    // A stop order that its broker calls "open" has passed its trigger. At XTS it is "new" before and after.
    return isOpen(order) && (status === 'open' || !awaitsTrigger(cache, order));
  });

/**
 * The program's orders that may still fill. In doubt an order counts, because an exit beside it would sell twice. An
 * order in an unclear state counts until the broker has answered its cancellation.
 */
export const ownPendingOrders = async (
  rows: readonly BrokerRow[],
  broker: BrokersAlias,
  cancelledIds: ReadonlySet<string>,
): Promise<OwnPendingOrder[]> => {
  await getInstrumentData();
  return ordersIn(rows, broker)
    .filter((order) => isOpen(order) && !(order.state === 'unclear' && cancelledIds.has(order.changeId)))
    .filter(({ tag, isDoubtful }) => tag.startsWith(ORDER_TAG) || (isDoubtful && !tag))
    .map(({ side, tradingSymbol, unfilled }) => ({
      side,
      tradingSymbol: tradingSymbol || undefined,
      quantity: unfilled,
    }));
};

/** The ids of the orders that can be cancelled, whoever has placed them. */
export const cancellableIds = (rows: readonly BrokerRow[], broker: BrokersAlias): string[] =>
  ordersIn(rows, broker)
    .filter(isOpen)
    .map(({ changeId }) => changeId);
