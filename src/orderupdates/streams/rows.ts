import type { ModifyOrderRequest } from '../../gateway';
import type { BrokersAlias, InstrumentId, TradingSymbol } from '../../model';
import { instrumentsOf, loadedInstruments } from '../../model/page';
import { type BrokerRow, numberIn, type RowsPlace, textIn } from '../brokerRows';
import type { Fill, KnownOfOrder, ReportedOrder } from '../duties/format';

const OPEN_STATUSES = ['pendingnew', 'new', 'replaced', 'pending', 'open'];

/** Reads a broker's status, in any letter case: its words for an end, and for an open order beyond the common ones. */
export const stateReader = (endings: Record<string, ReportedOrder['state']>, ...open: string[]) => {
  const states = new Map<string, ReportedOrder['state']>([
    ...[...OPEN_STATUSES, ...open].map((status) => [status, 'open'] as const),
    ...Object.entries(endings),
  ]);
  return (status: unknown): ReportedOrder['state'] => states.get(textIn(status).toLowerCase());
};

/** As Zerodha, Upstox, Kotak and AngelOne say it. */
export const plainEndings = { complete: 'filled', cancelled: 'cancelled', rejected: 'rejected' } as const;

export const sideIn = (word: unknown): ReportedOrder['side'] =>
  /^B(UY)?$/i.test(textIn(word)) ? 'BUY' : 'SELL';

/** The program's symbol and the broker's id of an option, found by id or else by the broker's symbol. */
export const listedOption = (
  broker: BrokersAlias,
  { id, symbol }: { id?: unknown; symbol?: unknown },
): { tradingSymbol: TradingSymbol; instrumentId: InstrumentId } => {
  const instruments = loadedInstruments();
  const list = instruments && instrumentsOf(instruments, broker);
  const row = id ? list?.byId(textIn(id)) : list?.byBrokerSymbol(textIn(symbol));
  return list && row
    ? { tradingSymbol: list.symbolOf(row), instrumentId: list.idOf(row) }
    : { tradingSymbol: '', instrumentId: Number(id) || textIn(id) };
};

/** The same place, where an answer without a list means that there are no rows. */
export const orNone = (place: RowsPlace): RowsPlace => ({
  ...place,
  rowsOf: (body) => place.rowsOf(body) ?? [],
});

/** The row in the place of the first with the same value in that field, else at the end. */
export const replacing = (rows: BrokerRow[], field: string, row: BrokerRow): BrokerRow[] => {
  const value = textIn(row[field]);
  const place = rows.findIndex((each) => textIn(each[field]) === value);
  return place < 0 ? [...rows, row] : rows.with(place, row);
};

/** The row at the end, unless one with the same value in that field is there. */
export const adding = (rows: BrokerRow[], field: string, row: BrokerRow): BrokerRow[] =>
  rows.some((each) => each[field] === row[field]) ? rows : [...rows, row];

/** The fill of a completed order, where none of its trades is told of. */
export const completionOf = (order: ReportedOrder, { isNews, unheard }: KnownOfOrder): Fill | undefined => {
  const quantity = isNews && order.state === 'filled' ? unheard() : 0;
  return quantity > 0 ? { ...order, quantity, price: order.averagePrice } : undefined;
};

/** What a fill adds to each side of a position. */
export const sidesOf = ({ side, quantity, price }: Fill) => {
  const [bought, sold] = side === 'BUY' ? [quantity, 0] : [0, quantity];
  return { bought, sold, buyAmount: bought * price, sellAmount: sold * price };
};

export const averageOf = (amount: number, quantity: number): number => quantity && amount / quantity;

/** Zerodha, Upstox and MultiTrade name the fields of an order alike. */
export const plainOrder = (broker: BrokersAlias, row: BrokerRow): Omit<ReportedOrder, 'isCarried'> => ({
  row,
  id: textIn(row.order_id),
  tag: textIn(row.tag),
  status: textIn(row.status),
  reason: textIn(row.status_message),
  ...listedOption(broker, { id: row.instrument_token }),
  shownSymbol: textIn(row.tradingsymbol),
  side: sideIn(row.transaction_type),
  quantity: numberIn(row.quantity),
  unfilled: numberIn(row.quantity) - numberIn(row.filled_quantity),
  limitPrice: numberIn(row.price),
  averagePrice: numberIn(row.average_price),
  stopPrice: numberIn(row.trigger_price),
});

export const plainChange = ({ row, tag, limitPrice, stopPrice }: ReportedOrder): ModifyOrderRequest => ({
  appOrderID: textIn(row.order_id),
  instrument_token: row.instrument_token as InstrumentId,
  exchangeSegment: textIn(row.exchange),
  tradingSymbol: textIn(row.tradingsymbol),
  transactionType: textIn(row.transaction_type),
  modifiedProductType: textIn(row.product),
  modifiedOrderType: textIn(row.order_type),
  modifiedOrderQuantity: numberIn(row.pending_quantity),
  modifiedLimitPrice: limitPrice,
  modifiedTimeInForce: textIn(row.validity),
  orderUniqueIdentifier: tag,
  modifiedStopPrice: stopPrice,
  modifiedDisclosedQuantity: 0,
});
