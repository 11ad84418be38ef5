import { BrokersAlias, ORDER_TAG } from '../../model';
import { getInstrumentData } from '../../model/page';
import { type BrokerRow, numberIn, textIn } from '../brokerRows';
import { isOpen, type ReportedOrder, type StreamFormat } from '../duties/format';
import type { OwnPendingOrder } from '../records';
import { streamFormats } from '../streams/formats';
import { plainChange, plainOrder } from '../streams/rows';

/** The paper account has no stream, but an order book. */
const paperFormat: Pick<StreamFormat, 'readOrder' | 'changeOf'> = {
  readOrder: (row) => ({
    ...plainOrder(BrokersAlias.PAPERTRADE, row),
    isCarried: true,
    tradingSymbol: textIn(row.tradingsymbol),
    instrumentId: textIn(row.instrument_token),
    unfilled: numberIn(row.quantity),
    placedAt: Date.parse(textIn(row.order_timestamp)) || '',
  }),
  changeOf: plainChange,
};

export const orderFormatOf = (broker: BrokersAlias) => streamFormats[broker] ?? paperFormat;

/** The orders of a book; their options are known only once the instrument lists are there. */
export const ordersIn = (rows: readonly BrokerRow[], broker: BrokersAlias): ReportedOrder[] =>
  rows.map(orderFormatOf(broker).readOrder);

/** The orders of a book that may still fill. */
export const pendingOrders = (rows: readonly BrokerRow[], broker: BrokersAlias): ReportedOrder[] =>
  ordersIn(rows, broker).filter(isOpen);

/** The program's orders that may still fill. In doubt an order counts as one: an exit beside it would sell twice. */
export const ownPendingOrders = async (
  rows: readonly BrokerRow[],
  broker: BrokersAlias,
): Promise<OwnPendingOrder[]> => {
  await getInstrumentData();
  return pendingOrders(rows, broker)
    .filter(({ tag, isDoubtful }) => tag.startsWith(ORDER_TAG) || (isDoubtful && !tag))
    .map(({ side, tradingSymbol, unfilled }) => ({
      side: tradingSymbol ? side : undefined,
      tradingSymbol: tradingSymbol || undefined,
      quantity: unfilled,
    }));
};

/** The ids of the orders that can be cancelled, whoever has placed them. */
export const cancellableIds = (rows: readonly BrokerRow[], broker: BrokersAlias): string[] =>
  pendingOrders(rows, broker).map((order) => textIn(orderFormatOf(broker).changeOf(order).appOrderID));
