import {
  type BrokersAlias,
  ExpiringInstrumentOptions,
  type InstrumentData,
  type PositionsStoryRow,
} from '../../model';
import type { BrokerRow, RowsPlace } from '../brokerRows';

/** One option that an account holds or has held today, as its broker tells it. */
export interface HeldOption
  extends Pick<
    PositionsStoryRow,
    | 'tradingSymbol'
    | 'instrumentId'
    | 'exchangeSegment'
    | 'netQuantity'
    | 'closedBuyQuantity'
    | 'closedSellQuantity'
    | 'avgBuyPrice'
    | 'avgSellPrice'
  > {
  /** Used where the broker leaves out the average price of the open side. */
  netPrice?: number;
  /** The part of the net quantity that was held overnight. Not every list tells it. */
  carriedQuantity?: number;
}

/** How one broker answers with an account's positions. Every broker's file fills this record. */
export interface PositionsFormat extends RowsPlace {
  /** Whether the row is a carried option on what the program trades; rows of any other kind are left out. */
  isTraded?(row: BrokerRow): boolean;
  /** Undoes a habit of the broker in one row. */
  tidy?(row: BrokerRow): BrokerRow;
  /** Puts together the rows that are one position. `market` tells the ids that the page's prices have. */
  merge?(rows: BrokerRow[], market?: { instruments: InstrumentData; feedBroker: BrokersAlias }): BrokerRow[];
  /** Undefined if the row turns out to be no option of the program; throws if it cannot be read. */
  read(row: BrokerRow, instruments: InstrumentData): HeldOption | undefined;
  /** A row that reads as `held`. For a broker that lists no closed positions, if the event of the last fill is lost. */
  write?(held: HeldOption): BrokerRow;
}

/** Whether the program trades options on the underlying. */
export const isListed = (underlying: unknown): boolean =>
  ExpiringInstrumentOptions.includes(String(underlying));
