import type { BrokersAlias } from '../model/records';
import type { MoveToStrike } from '../orderupdates/records';

/** A broker's own value, handed on unchanged: some send numbers as text. */
export type BrokerValue = string | number;

/** One order-book row of any broker kind. A field that the broker does not send is absent. */
export interface NormalizedOrder {
  /** Broker kind of the account whose book this is. */
  Broker: BrokersAlias;
  symbol?: BrokerValue;
  ExchangeTransactTime?: BrokerValue;
  /** "LIMIT", "MARKET", "SL", "SLM" or the broker's own code. */
  OrderType?: BrokerValue;
  OrderQuantity?: BrokerValue;
  /** Quantity still open. */
  LeavesQuantity?: BrokerValue;
  /** Traded quantity; Greek and the paper account do not tell it. */
  FilledQuantity?: BrokerValue;
  /** "BUY", "SELL" or the broker's own code. */
  OrderSide?: BrokerValue;
  OrderAverageTradedPrice?: BrokerValue;
  OrderStatus?: BrokerValue;
  /** Greek: epoch seconds; paper account: a date-time text. */
  OrderGeneratedDateTime?: BrokerValue;
  AppOrderID?: BrokerValue;
  CancelRejectReason?: BrokerValue;
  ProductType?: BrokerValue;
  OrderDisclosedQuantity?: BrokerValue;
  TimeInForce?: BrokerValue;
  /** The order's tag. */
  orderUniqueIdentifier?: BrokerValue;
  ClientID?: BrokerValue;
  /** The order's limit price. */
  OrderPrice?: BrokerValue;
  instrument_token?: BrokerValue;
  /** Instrument id of a paper order. */
  instrumentId?: BrokerValue;
  TradingSymbol?: BrokerValue;
  exchangeSegment?: BrokerValue;
  /** The same code as `exchangeSegment`, from Kambala only. */
  ExchangeSegment?: BrokerValue;
}

/** One trade-book row of any broker kind. */
export interface NormalizedTrade {
  Broker: BrokersAlias;
  id?: BrokerValue;
  symbol?: BrokerValue;
  quantity?: BrokerValue;
  price?: BrokerValue;
  ProductType?: BrokerValue;
  OrderSide?: BrokerValue;
  OrderAverageTradedPrice?: BrokerValue;
  OrderQuantity?: BrokerValue;
  LastExecutionTransactTime?: BrokerValue;
  AppOrderID?: BrokerValue;
  tradedQty?: BrokerValue;
  orderStatus?: BrokerValue;
}

export type TableType = 'Sold' | 'Bought';

/** Grid that takes the keyboard. */
export type ActiveTable = 'sold' | 'bought' | 'closed' | null;

/** One row of the sold or the bought positions grid. */
export interface PositionGridRow {
  instrument: string;
  /** As shown: "28 Aug". */
  expiry: string;
  /** As stored: "28AUG2025". */
  originalExpiry: string;
  instrumentId: string | number;
  tableType: TableType;
  strikePrice: number;
  derivativeType: 'CE' | 'PE';
  /** Signed: negative in the sold grid. */
  netQuantity: number;
  closedQty: number;
  tradingSymbol: string;
  avgPrice: number;
  ltp: PositionLtpValue;
  posValue: PositionLtpValue & { netQuantity: number };
  actions: PositionActions;
}

export interface PositionLtpValue {
  tradingSymbol: string;
  instrumentId: string | number;
  marketFeedId?: string | number;
}

/** What the exit, add and strike-shift cells of a position work on. */
export interface PositionActions {
  strikePrice: string;
  derivativeType: 'CE' | 'PE';
  netQuantity: number;
  instrumentId: string | number;
  instrument: string;
  tradingSymbol: string;
  moveAwayInstrumentId?: string | number;
  moveAwayTradingSymbol?: string;
  closeAwayInstrumentId?: string | number;
  closeAwayTradingSymbol?: string;
  moveToStrikes: MoveToStrike[];
  tableType: TableType;
}

/** One column of the positions grids as the user's settings keep it. */
export interface SavedColumnEntry {
  field: string;
  headerName: string;
  minWidth: number;
  hide: boolean;
  /** 1 or -1: which option type comes first. */
  sort?: number | string | null;
  sortIndex?: number | null;
  pinned?: 'left' | 'right' | boolean | null;
}

/** Sums over a positions story, in rupees. */
export interface PositionValueSummary {
  netValue: number;
  netValueCE: number;
  netValuePE: number;
  turnOverValueSell: number;
  turnOverValueBuy: number;
  turnOverValue: number;
  /** Booked value. */
  avgPosValue: number;
  avgPosValueCE: number;
  avgPosValuePE: number;
}

/** The sums over chosen instruments carry no booked value. */
export type InstrumentsValueSummary = Omit<
  PositionValueSummary,
  'avgPosValue' | 'avgPosValueCE' | 'avgPosValuePE'
>;

/** XTS keeps the broker's limit record itself, every other kind its reply under `data`. */
export type AccountFunds = Record<string, unknown>;

/** The open strike to which a position was moved. */
export interface MovedStrike {
  instId: string | number;
  strike: string | number;
}
