import type { ModifyOrderRequest } from '../../gateway';
import type { InstrumentId, TradingSymbol } from '../../model';
import type { BrokerRow, RowsPlace } from '../brokerRows';

/** An order as its broker's stream or order book tells it, in the words of the duties. */
export interface ReportedOrder {
  /** The broker's own row. */
  row: BrokerRow;
  id: string;
  tag: string;
  /** The broker's own word for how far the order is. */
  status: string;
  /** The same in one of our words; nothing for what no duty asks about. */
  state?: 'open' | 'partlyFilled' | 'filled' | 'cancelled' | 'rejected';
  /** Why it was cancelled or rejected. */
  reason: string;
  /** Its position is carried over to the next day; the program trades in no other way. */
  isCarried: boolean;
  tradingSymbol: TradingSymbol;
  instrumentId: InstrumentId;
  side: 'BUY' | 'SELL';
  quantity: number;
  /** What is left to be filled, also of an order that has ended. */
  unfilled: number;
  /** 0 for a market order. */
  limitPrice: number;
  averagePrice: number;
  /** The trigger of a stop-loss order; 0 for any other. */
  stopPrice: number;
}

/** One trade, whole or in part what an order asked for. */
export interface Fill {
  row: BrokerRow;
  id: string;
  tag: string;
  isCarried: boolean;
  tradingSymbol: TradingSymbol;
  side: 'BUY' | 'SELL';
  quantity: number;
  price: number;
}

/** How one broker's order stream writes, and the books that it keeps up to date. Every stream fills this record. */
export interface StreamFormat {
  readOrder(row: BrokerRow): ReportedOrder;
  readFill(row: BrokerRow): Fill;
  /** Of a trade event or a row of the trade book. */
  fillId(row: BrokerRow): string;
  /** The row in the form in which `retrySocketOrder` places it, under that tag and for that quantity. */
  rowToPlace(order: ReportedOrder, tag: string, quantity: number): BrokerRow;
  /** A change of the order that changes nothing yet. */
  changeOf(order: ReportedOrder): ModifyOrderRequest;

  orderBook: RowsPlace;
  tradeBook: RowsPlace;
  /** Whether a row of the trade book gives way to the fill. */
  isReplacedBy(trade: BrokerRow, fill: Fill): boolean;
  isPositionOf(position: BrokerRow, fill: Fill): boolean;
  /** The row of the positions after the fill; without one before it the option was not held. */
  positionAfter(fill: Fill, position: BrokerRow | undefined): BrokerRow;

  /** Milliseconds without a further event after which each book is read again. */
  refetchDelays: Record<'orderBook' | 'tradeBook' | 'positions' | 'balance', number>;
}

const openStatuses = ['pendingnew', 'new', 'replaced', 'pending', 'open'];

/** Whether an order waits at the exchange, by the words that most brokers share. */
export const isOpenStatus = (status: string): boolean => openStatuses.includes(status.toLowerCase());
