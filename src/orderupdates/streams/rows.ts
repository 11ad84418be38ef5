import type { ModifyOrderRequest } from '../../gateway';
import type { BrokersAlias, InstrumentId, TradingSymbol } from '../../model';
import { instrumentsOf, loadedInstruments } from '../../model/page';
import { logWarn } from '../../shell/logging/page';
import { type BrokerRow, numberIn, type RowsPlace, textIn } from '../brokerRows';
import type { Fill, KnownOfOrder, OrderState, ReportedOrder } from '../duties/format';

/** All brokers' words for how far an order is. */
const words: Record<Exclude<OrderState, 'unclear'>, string[]> = {
  open: [
    ...['new', 'pendingnew', 'open', 'open pending', 'pending', 'replaced', 'modified'],
    ...['trigger pending', 'trigger_pending', 'unknown'],
  ],
  busy: [
    ...['partiallyfilled', 'pendingreplace', 'pendingcancel', 'put order req received'],
    ...['validation pending', 'modify validation pending', 'modify pending', 'cancel pending'],
  ],
  filled: ['filled', 'complete', 'execute', 'executed', 'traded'],
  cancelled: ['cancelled', 'canceled', 'cancel', 'cancelled amo', 'cancelled after market order'],
  rejected: ['rejected', 'reject', 'rms rejected'],
};

const states = new Map(
  Object.entries(words).flatMap(([state, all]) => all.map((word) => [word, state as OrderState])),
);

const stateOf = (word: string): OrderState => {
  const known = states.get(word) ?? (word.includes('reject') ? 'rejected' : undefined);
  if (known) return known;
  logWarn('An order has an unknown status', { status: word });
  // The log names an unknown status only once.
  states.set(word, 'unclear');
  return 'unclear';
};

/** How far an order is. Of several words for that, one that tells of an end counts, or else the first. */
export const stateIn = (...statuses: unknown[]): OrderState | undefined => {
  let first: OrderState | undefined;
  for (const status of statuses) {
    const word = textIn(status).trim().toLowerCase();
    if (word === '') continue;
    const state = stateOf(word);
    if (state === 'filled' || isTakenBack(state)) return state;
    first ??= state;
  }
  return first;
};

const isTakenBack = (state?: OrderState): boolean => state === 'cancelled' || state === 'rejected';

export const sideIn = (word: unknown): ReportedOrder['side'] => {
  if (/^(b(uy)?|1)$/i.test(textIn(word))) return 'BUY';
  return /^(s(ell)?|2)$/i.test(textIn(word)) ? 'SELL' : undefined;
};

const isTold = (value: unknown): boolean => textIn(value) !== '';

/**
 * The units that an order has left to fill. Not every row tells them. Some rows say of a cancelled or rejected order
 * that nothing is left, though it was not filled.
 */
export const restOf = (
  state: OrderState | undefined,
  { quantity, filled, rest }: { quantity: unknown; filled?: unknown; rest?: unknown },
): number => {
  if (isTold(filled)) return numberIn(quantity) - numberIn(filled);
  if (numberIn(rest) > 0 || (isTold(rest) && !isTakenBack(state))) return numberIn(rest);
  return state === 'filled' ? 0 : numberIn(quantity);
};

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

/** Reads rows from the same place, but takes an answer without a list for one without rows. */
export const orNone = (place: RowsPlace): RowsPlace => ({
  ...place,
  rowsOf: (body) => place.rowsOf(body) ?? [],
});

/** Puts a row in the place of the first one with the same value in `field`, or at the end if there is none. */
export const replacing = (rows: BrokerRow[], field: string, row: BrokerRow): BrokerRow[] => {
  const value = textIn(row[field]);
  const place = rows.findIndex((each) => textIn(each[field]) === value);
  return place < 0 ? [...rows, row] : rows.with(place, row);
};

/** Adds a row at the end, unless there is one with the same value in `field`. */
export const adding = (rows: BrokerRow[], field: string, row: BrokerRow): BrokerRow[] =>
  rows.some((each) => each[field] === row[field]) ? rows : [...rows, row];

/** The fill that a completed order stands for, at brokers whose streams do not tell of trades. */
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
export const plainOrder = (broker: BrokersAlias, row: BrokerRow): Omit<ReportedOrder, 'isCarried'> => {
  const state = stateIn(row.status);
  return {
    row,
    id: textIn(row.order_id),
    changeId: textIn(row.order_id),
    tag: textIn(row.tag),
    status: textIn(row.status),
    state,
    reason: textIn(row.status_message),
    ...listedOption(broker, { id: row.instrument_token }),
    shownSymbol: textIn(row.tradingsymbol),
    brokerSymbol: textIn(row.tradingsymbol),
    side: sideIn(row.transaction_type),
    quantity: numberIn(row.quantity),
    unfilled: restOf(state, {
      quantity: row.quantity,
      filled: row.filled_quantity,
      rest: row.pending_quantity,
    }),
    limitPrice: numberIn(row.price),
    averagePrice: numberIn(row.average_price),
    stopPrice: numberIn(row.trigger_price),
    type: textIn(row.order_type),
    placedAt: textIn(row.order_timestamp),
  };
};

export const plainChange = ({
  row,
  changeId,
  tag,
  unfilled,
  limitPrice,
  stopPrice,
}: ReportedOrder): ModifyOrderRequest => ({
  appOrderID: changeId,
  instrument_token: row.instrument_token as InstrumentId,
  exchangeSegment: textIn(row.exchange),
  tradingSymbol: textIn(row.tradingsymbol),
  transactionType: textIn(row.transaction_type),
  modifiedProductType: textIn(row.product),
  modifiedOrderType: textIn(row.order_type),
  modifiedOrderQuantity: unfilled,
  modifiedLimitPrice: limitPrice,
  modifiedTimeInForce: textIn(row.validity),
  orderUniqueIdentifier: tag,
  modifiedStopPrice: stopPrice,
  modifiedDisclosedQuantity: 0,
});
