import type { InstrumentId } from '../marketdata/records';
import type { PositionsStoryRow, Side, TradingSymbol } from '../model';

export type SlTargetKind = 'sl' | 'target';

/** An account's positions as its broker answered them; only the broker's own code reads the body. */
export interface CachedPositions {
  data: unknown;
  /** The last answer lacked trades that the page had heard of. */
  isBehind?: boolean;
  /** Account, client and position filter of the list. Only one of whole contracts shows what was closed days ago. */
  list?: string;
  /** By `utcDay`: when the broker last answered in an open market. Before that he may list yesterday's positions. */
  tradingDay?: string;
}

/** The positions that were closed on a day and that the broker no longer lists. */
export interface ClosedPositions {
  day: string;
  /** In the broker's own words, as in his answer. */
  positions: unknown;
  /** The account held nothing else. */
  isAll: boolean;
}

/** The most that the positions have shown of an option's trades today. */
export type TradedToday = Pick<PositionsStoryRow, 'closedBuyQuantity' | 'closedSellQuantity'>;

/** An XTS order or trade event on its way through the interactive port. */
export interface InteractivePortMessage {
  type: 'ORDER' | 'TRADE';
  brokerId: number;
  /** As the socket delivered it: JSON text or an object. */
  payload: unknown;
}

/** What the main process needs to open an XTS order socket; crosses the channel as JSON text. */
export interface XtsInteractiveSocketRequest {
  interactiveUrl: string;
  socketPath: string;
  /** The query of the handshake. */
  data: {
    token: string;
    userID: string;
    publishFormat: 'JSON';
    broadcastMode: 'Full';
    apiType: 'INTERACTIVE';
  };
  brokerId: number;
}

/** Which way a straddle or strangle rolls. */
export const Direction = { UP: 'UP', DOWN: 'DOWN' } as const;
export type Direction = keyof typeof Direction;

/**
 * What a hit stop-loss or target does: a fraction ("1", "9/10", "3/4", "1/2", "1/4", "M" for the default
 * order quantity, or a number of units), a blank and an action ("E" exit, "A" add, "Away1" to "Away3" and
 * "Close1" to "Close3" exit and re-enter that many strikes farther or nearer). "1 E" when absent.
 */
export type SlTargetQtyCode = string;

/** Stop-loss or target of one position, a price of the option itself. */
export interface SlTargetRecord {
  /** Missing, null, empty or 0: not set. */
  value?: string | number | null;
  /** Stop-loss only. */
  trailing?: boolean | null;
  /** Set by the user or an engine: the cells no longer fill it from the settings. */
  isManual?: boolean;
  qty?: SlTargetQtyCode | null;
  /** When the level before this one was hit, in milliseconds since 1970. Its exit may still be owed. */
  armedAfter?: number;
  /** Units that the earlier level's exit leaves. If the family trades alone, the primary's position does not tell. */
  leaves?: number;
  /** Price from which the next trailing step is measured. */
  slAnchorPrice?: number;
  /** Only for bought positions. */
  highestPriceSeen?: number;
  /** Only for sold positions. */
  lowestPriceSeen?: number;
}

/**
 * "1", "9/10", "3/4", "1/2", "1/4", "M", "away_1", "away_2", "close_1", "close_2" or a number of units,
 * and " A" after it to add in place of exiting.
 */
type SpotWiseQtyCode = string;

/** Stop-loss or target of one position, a level of its underlying's synthetic futures price. */
export interface SpotWiseSlTargetEntry {
  value: string;
  qty: SpotWiseQtyCode;
  instrumentId: InstrumentId;
  /** "SL" fires when the price rises above the level, "TARGET" when it falls below. */
  type: 'SL' | 'TARGET';
  /** The underlying. */
  instrument: string;
}

/** The open strike to which a position was moved. */
export interface MovedStrike {
  instId: string | number;
  strike: string | number;
}

/** A broker's own value, handed on unchanged: some send numbers as text. */
export type BrokerValue = string | number;

/** What a reading says of one option, open or closed. */
export type Holding = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** What is left of one of the program's own orders. Side and option are absent where they cannot be read. */
export interface OwnPendingOrder {
  side?: Side;
  tradingSymbol?: TradingSymbol;
  quantity: number;
}
