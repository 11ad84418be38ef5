import type { ModifyOrderRequest } from '../../gateway';
import type { InstrumentId, Side, TradingSymbol } from '../../model';
import type { BrokerRow, RowsPlace } from '../brokerRows';

/** How far an order is: 'busy' is open, but cannot be changed now; 'unclear' is a broker's word unknown to us. */
export type OrderState = 'open' | 'busy' | 'unclear' | 'filled' | 'cancelled' | 'rejected';

/** An order as its broker's stream or order book tells it. */
export interface ReportedOrder {
  /** The broker's own row. */
  row: BrokerRow;
  /** Stays the same as long as the order exists. */
  id: string;
  /** Names the order in a change or a cancel. */
  changeId: string;
  tag: string;
  /** The broker's own word for how far the order is. */
  status: string;
  /** Undefined where the broker does not tell it. */
  state?: OrderState;
  /** Why it was cancelled or rejected. */
  reason: string;
  /** False for a product that the stream leaves alone: the program trades only what is carried to the next day. */
  isCarried: boolean;
  /** Nobody can tell whether the program has placed the order, so no order is placed in answer to it. */
  isDoubtful?: boolean;
  /** Empty when the instrument list lacks the option. */
  tradingSymbol: TradingSymbol;
  /** What the stream's notices call the option. */
  shownSymbol: string;
  /** What the broker calls the option. */
  brokerSymbol: string;
  instrumentId: InstrumentId;
  /** No order is placed in answer to one that names no side. */
  side?: Side;
  quantity: number;
  /** What is left to be filled, also of an order that has ended. */
  unfilled: number;
  /** 0 for a market order. */
  limitPrice: number;
  averagePrice: number;
  /** The trigger of a stop-loss order; 0 for any other. */
  stopPrice: number;
  /** In the broker's own word, as is `placedAt`. */
  type: string;
  placedAt: string;
}

/** Whether the order may still fill. An order in an unclear state may. */
export const isOpen = ({ state }: ReportedOrder): boolean =>
  state === 'open' || state === 'busy' || state === 'unclear';

/** Whether the order has ended without being filled in full. */
export const wasTakenBack = ({ state }: ReportedOrder): boolean =>
  state === 'rejected' || state === 'cancelled';

/** One trade, which fills an order in full or in part. */
export interface Fill
  extends Pick<
    ReportedOrder,
    | 'row'
    | 'id'
    | 'tag'
    | 'isCarried'
    | 'tradingSymbol'
    | 'shownSymbol'
    | 'instrumentId'
    | 'side'
    | 'quantity'
  > {
  price: number;
  /** Set for a product that is not added to the cached positions: whether they are read again all the same. */
  unpatched?: 'read' | 'unread';
  /** Only where the primary's fills are copied, and not its orders. */
  copy?: FillCopy;
}

export interface FillCopy {
  orderId: string;
  /** What the whole order asked for. */
  orderQuantity: number;
  quantity: number;
  /** For the quote cache, if it has no price yet. */
  price: number;
  /** False if the copy has to wait for a later fill of the order. */
  isDue: boolean;
}

export interface KnownOfOrder {
  /** The message is the first to tell of the order's end. */
  isNews: boolean;
  /** What the order has filled beyond the fills that the positions hold. */
  unheard(): number;
}

/** How a broker tells of fills, and what they do to its positions and its trade book. */
interface FillFormat {
  /** Reads a trade message or a row of the trade book. Absent where fills have no id of their own. */
  read?(row: BrokerRow): Fill;
  /** The id of the fill in such a message or row; empty when the row has none. */
  idOf?(row: BrokerRow): string;
  /** Where the trade book lists filled orders, not their trades: the `orderId` of such a row; else empty. */
  wholeOrderOf?(row: BrokerRow): string;
  /** Whether the row of a partly filled order already includes the fill. */
  holdsPart?(row: BrokerRow, fill: Fill): boolean;
  /** The fill that an order message stands for. */
  within?(order: ReportedOrder, known: KnownOfOrder): Fill | undefined;
  positions: RowsPlace;
  isPositionOf(position: BrokerRow, fill: Fill): boolean;
  /** The position's row after the fill. Without a `position`, the option was not held before. */
  positionAfter(fill: Fill, position: BrokerRow | undefined): BrokerRow;
  /** The rows of the trade book after the fill; the same list when it stays as it is. */
  withTrade?(trades: BrokerRow[], fill: Fill, isCopied: boolean): BrokerRow[];
}

/** Whether notices that follow one another closely are left out. */
export type Telling = 'throttled' | 'unthrottled';

/** What a broker's stream does besides keeping the books. Where an entry is absent, the stream does not do it. */
export interface StreamDuties {
  /** What of the primary's trading outside the program goes to the family accounts. */
  copies?: 'orders' | 'fills';
  /** The stream also copies stop-loss orders, and waits the user's copy delay. */
  copiesStopOrders?: boolean;
  /** Every tag that begins like the program's marks an order of the program. */
  ownsByPrefix?: boolean;
  /** Which rejected orders are placed again. */
  retries?: 'all' | 'tagged';
  /** A cancelled order is placed again when its reason, in lower case, holds one of these. */
  selfTradeWords?: string[];
  /** Absent where the user hears only of a rejection after which the order is not placed again. */
  tellsEveryRejection?: Telling;
  /** How the user hears of cancellations that come with a reason. */
  tellsCancellations?: Telling;
  /** Further messages of a rejected or cancelled order change and refetch nothing. */
  ignoresEndedOrders?: boolean;
  /** Which tags of a fill ask for a further order. */
  followsUp?: 'all' | 'priceRules';
  /** A price rule whose exit has failed may fire again. */
  rearmsPriceRules?: boolean;
  /** Stop-loss orders stand at this broker, and follow the positions. */
  keepsStopOrders?: boolean;
  /** A change names the order's whole quantity, so that a partly filled one can be chased. */
  chasesPartFills?: boolean;
}

/** What a stream writes to the logs. */
export interface StreamLogging {
  /** The first words of the log line about an order's latency. */
  name: string;
  brokerType: string;
  /** An order that was placed elsewhere is timed from its first message. */
  timesOutsideOrders?: boolean;
  /** Where messages go to the socket log: name and content of the line about a fill's position. */
  positionLine?(fill: Fill, position: BrokerRow | undefined): [name: string, content: unknown];
}

export type Book = 'orderBook' | 'tradeBook' | 'positions' | 'balance';

/** How one broker's order stream writes, and what it does. Every stream fills this record. */
export interface StreamFormat {
  readOrder(row: BrokerRow): ReportedOrder;
  /** The request that changes the order, still with its present values. */
  changeOf(order: ReportedOrder): ModifyOrderRequest;

  orderBook: RowsPlace;
  tradeBook: RowsPlace;
  /** Where the trade book lists trades: the fields for a trade's order, as in the order's own row, and its units. */
  tradeFields?: { orderId: string; quantity: string };
  /** The rows of the order book after the message; absent where the book is only read again. */
  withOrder?(orders: BrokerRow[], order: ReportedOrder): BrokerRow[];
  fills?: FillFormat;
  /** Where a message about a position holds the position itself. Elsewhere it only has the positions read again. */
  positionMessages?: {
    positions: RowsPlace;
    isCarried(row: BrokerRow): boolean;
    /** The rows of the positions after the message; the same list when it cannot be placed. */
    withPosition(positions: BrokerRow[], row: BrokerRow): BrokerRow[];
  };

  duties: StreamDuties;
  logging: StreamLogging;
  /** Milliseconds without a further request after which a book is read again. */
  refetchDelays: Partial<Record<Book, number>>;
  /** The books that are read again after each event. */
  refetchesAfter: { order: Book[] } & Partial<Record<'copy' | 'fill' | 'position', Book[]>>;
}
