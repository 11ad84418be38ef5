import type { ModifyOrderRequest } from '../../gateway';
import type { BrokersAlias, InstrumentId, TradingSymbol } from '../../model';
import { instrumentsOf, loadedInstruments } from '../../model/page';
import { type BrokerRow, numberIn, type RowsPlace, textIn } from '../brokerRows';
import type { Fill, KnownOfOrder, ReportedOrder } from '../duties/format';

const among = (...words: string[]) => new Set(words);

/** All brokers' words for how far an order is. */
const states = {
  filled: among('filled', 'complete', 'execute', 'executed', 'traded'),
  cancelled: among('cancelled', 'canceled', 'cancel'),
  open: among(
    ...['pendingnew', 'new', 'replaced', 'modified', 'pending', 'open', 'open pending'],
    ...['trigger pending', 'trigger_pending', 'unknown'],
  ),
};

const stateOf = (word: string): ReportedOrder['state'] => {
  if (states.open.has(word)) return 'open';
  if (states.filled.has(word)) return 'filled';
  if (states.cancelled.has(word)) return 'cancelled';
  return word.includes('reject') ? 'rejected' : 'busy';
};

/** Where a broker has several words for it, an end that one of them tells counts, else the first. */
export const stateIn = (...statuses: unknown[]): ReportedOrder['state'] => {
  const told = statuses.flatMap((status) => textIn(status).trim().toLowerCase() || []).map(stateOf);
  return told.find((state) => state !== 'open' && state !== 'busy') ?? told[0];
};

export const sideIn = (word: unknown): ReportedOrder['side'] =>
  /^(B(UY)?|1)$/i.test(textIn(word)) ? 'BUY' : 'SELL';

/** Some brokers tell of an order that was taken back that nothing is left, though it was not filled. */
export const restOf = (state: ReportedOrder['state'], quantity: unknown, rest: unknown): number =>
  numberIn(rest) || (state === 'cancelled' || state === 'rejected' ? numberIn(quantity) : 0);

/** Without a side an order names no option either: nothing is placed for it. */
export const namesSide = (word: unknown): boolean => /^(B(UY)?|S(ELL)?|1|2)$/i.test(textIn(word));

const types: Partial<Record<string, string>> = {
  ...{ l: 'LIMIT', lmt: 'LIMIT', limit: 'LIMIT', mkt: 'MARKET', market: 'MARKET' },
  ...{ 1: 'LIMIT', 2: 'MARKET', 3: 'SL', 4: 'SLM' },
};

export const typeIn = (word: unknown): string => types[textIn(word).toLowerCase()] ?? textIn(word);

/** The program's symbol and the broker's id of an option, found by id or else by the broker's symbol. */
export const listedOption = (
  broker: BrokersAlias,
  { id, symbol, side = 'BUY' }: { id?: unknown; symbol?: unknown; side?: unknown },
): { tradingSymbol: TradingSymbol; instrumentId: InstrumentId } => {
  const instruments = loadedInstruments();
  const list = instruments && instrumentsOf(instruments, broker);
  const row = id ? list?.byId(textIn(id)) : list?.byBrokerSymbol(textIn(symbol));
  return list && row && namesSide(side)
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
  state: stateIn(row.status),
  reason: textIn(row.status_message),
  ...listedOption(broker, { id: row.instrument_token, side: row.transaction_type ?? '' }),
  shownSymbol: textIn(row.tradingsymbol),
  brokerSymbol: textIn(row.tradingsymbol),
  side: sideIn(row.transaction_type),
  quantity: numberIn(row.quantity),
  unfilled: numberIn(row.quantity) - numberIn(row.filled_quantity),
  limitPrice: numberIn(row.price),
  averagePrice: numberIn(row.average_price),
  stopPrice: numberIn(row.trigger_price),
  type: typeIn(row.order_type),
  placedAt: textIn(row.order_timestamp),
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
