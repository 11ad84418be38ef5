import type { InstrumentId } from '../marketdata/records';

/** A strike to which a position may be moved. */
export interface MoveToStrike {
  tradingSymbol: string;
  instrumentId: InstrumentId;
}

/** One option position of one account, in the same words for every broker. */
export interface PositionsStoryRow {
  /** The underlying. */
  instrument: string;
  /** DDMONYYYY. */
  expiry: string;
  derivativeType: 'CE' | 'PE';
  /** A whole number as text, and compared as text. */
  strikePrice: string;
  tradingSymbol: string;
  /** At the account's own broker. */
  instrumentId: InstrumentId;
  /** At the primary account's broker, whose prices value the row; 0 or absent when that broker lacks it. */
  marketFeedId?: InstrumentId;
  /** Above 0 long, below 0 short, 0 flat. */
  netQuantity: number;
  /** All that was bought, carried in and today, whether closed again or not. */
  closedBuyQuantity: number;
  /** All that was sold, likewise. */
  closedSellQuantity: number;
  avgBuyPrice: number;
  avgSellPrice: number;
  /** The average price of the open side; 0 when flat. */
  openTradePrice: number;
  /** 0 while the position is open. */
  realizedMtm: number;
  /** The broker's own word for the exchange segment. */
  exchangeSegment: string;
  /** One strike further out of the money; empty when flat, as are the next fields. */
  moveAwayTradingSymbol: string;
  moveAwayInstrumentId: InstrumentId;
  /** One strike nearer the money. */
  closeAwayTradingSymbol: string;
  closeAwayInstrumentId: InstrumentId;
  moveToStrikes: MoveToStrike[];
}

/** An account's positions as its broker answered them; only the broker's own code reads the body. */
export interface CachedPositions {
  data: unknown;
}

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
