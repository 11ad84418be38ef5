import type { BrokersAlias, MoveToStrike } from '../model/records';
import type { BrokerValue } from '../orderupdates/records';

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

/** The positions grid that had the keyboard focus last. */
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
