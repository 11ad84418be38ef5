import type { ModifyOrderRequest } from '../../gateway';
import type { InstrumentId, Side, TradingSymbol } from '../../model';
import type { BrokerRow, RowsPlace } from '../brokerRows';

/** How far an order is: 'busy' is open, but not to be changed now; 'unclear' is a word of its broker's that we lack. */
export type OrderState = 'open' | 'busy' | 'unclear' | 'filled' | 'cancelled' | 'rejected';

/** An order as its broker's stream or order book tells it. */
export interface ReportedOrder {
  /** The broker's own row. */
  row: BrokerRow;
  /** Stays with the order. */
  id: string;
  /** Names the order in a change or a cancel. */
  changeId: string;
  tag: string;
  /** The broker's own word for how far the order is. */
  status: string;
  /** Nothing where it is not told. */
  state?: OrderState;
  /** Why it was cancelled or rejected. */
  reason: string;
  /** False for a product that the stream leaves alone: the program trades only what is carried to the next day. */
  isCarried: boolean;
  /** Nothing tells whether the program has placed it, so nothing is placed for it. */
  isDoubtful?: boolean;
  /** Empty when the instrument list lacks the option. */
  tradingSymbol: TradingSymbol;
  /** What the stream's notices call the option. */
  shownSymbol: string;
  /** What the broker calls it. */
  brokerSymbol: string;
  instrumentId: InstrumentId;
  /** Nothing is placed for an order that names none. */
  side?: Side;
  quantity: number;
  /** What is left to be filled, also of an order that has ended. */
  unfilled: number;
  /** 0 for a market order. */
  limitPrice: number;
  averagePrice: number;
  /** The trigger of a stop-loss order; 0 for any other. */
  stopPrice: number;
  /** In the broker's own word, as is the time. */
  type: string;
  placedAt: string;
}

/** Whether the order may still fill: any that is not known to have ended. */
export const isOpen = ({ state }: ReportedOrder): boolean =>
  state === 'open' || state === 'busy' || state === 'unclear';

/** Whether the order has ended without being filled in full. */
export const wasTakenBack = ({ state }: ReportedOrder): boolean =>
  state === 'rejected' || state === 'cancelled';

/** One trade, whole or in part what an order asked for. */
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
  /** For a product that is not added to the cached positions: whether they are read again all the same. */
  unpatched?: 'read' | 'unread';
  /** Where the primary's fills are copied, not its orders. */
  copy?: FillCopy;
}

export interface FillCopy {
  orderId: string;
  /** What the whole order asked for. */
  orderQuantity: number;
  quantity: number;
  /** For the quote cache, should it have none. */
  price: number;
  /** False while the fill is to wait for a later one of its order. */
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
  /** Of a trade message or a row of the trade book; absent where fills have no id of their own. */
  read?(row: BrokerRow): Fill;
  /** Of the same; empty when the row has none. */
  idOf?(row: BrokerRow): string;
  /** Where the trade book lists filled orders, not their trades: the `orderId` of such a row; else empty. */
  wholeOrderOf?(row: BrokerRow): string;
  /** Whether the row of an order that is not filled in full counts the fill among its parts. */
  holdsPart?(row: BrokerRow, fill: Fill): boolean;
  /** The fill that an order message stands for. */
  within?(order: ReportedOrder, known: KnownOfOrder): Fill | undefined;
  positions: RowsPlace;
  isPositionOf(position: BrokerRow, fill: Fill): boolean;
  /** The row of the positions after the fill; without one before it the option was not held. */
  positionAfter(fill: Fill, position: BrokerRow | undefined): BrokerRow;
  /** The rows of the trade book after the fill; the same list when it stays as it is. */
  withTrade?(trades: BrokerRow[], fill: Fill, isCopied: boolean): BrokerRow[];
}

/** Whether notices that follow one another closely are left out. */
export type Telling = 'throttled' | 'unthrottled';

/** What a broker's stream does besides keeping the books. What is absent it does not do. */
export interface StreamDuties {
  /** What of the primary's trading outside the program goes to the family accounts. */
  copies?: 'orders' | 'fills';
  /** It also copies stop-loss orders, and waits the user's copy delay. */
  copiesStopOrders?: boolean;
  /** Any tag that begins like the program's marks an own order. */
  ownsByPrefix?: boolean;
  /** Which rejected orders are placed again. */
  retries?: 'all' | 'tagged';
  /** A cancelled order is placed again when its reason, in lower case, holds one of these. */
  selfTradeWords?: string[];
  /** Without it the user hears only of a rejection after which the order is not placed again. */
  tellsEveryRejection?: Telling;
  /** Of those that come with a reason. */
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
  /** Heads the line of an order's latency. */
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
  /** A change of the order that changes nothing yet. */
  changeOf(order: ReportedOrder): ModifyOrderRequest;

  orderBook: RowsPlace;
  tradeBook: RowsPlace;
  /** Where the trade book lists trades: the field that names their order, as an order's own row does, and their units. */
  tradeFields?: { orderId: string; quantity: string };
  /** The rows of the order book after the message; absent where the book is only read again. */
  withOrder?(orders: BrokerRow[], order: ReportedOrder): BrokerRow[];
  fills?: FillFormat;
  /** Where a message about a position holds the position itself; elsewhere it only has them read again. */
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
  /** The books that each event has read again. */
  refetchesAfter: { order: Book[] } & Partial<Record<'copy' | 'fill' | 'position', Book[]>>;
}
