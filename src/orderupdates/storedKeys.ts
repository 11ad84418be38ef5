import type { InstrumentId, TradingSymbol } from '../model';
import { encipheredEntry, ledgerPart } from '../model/storage/storedKey';
import type {
  ClosedPositions,
  MovedStrike,
  SlTargetKind,
  SlTargetRecord,
  SpotWiseSlTargetEntry,
  TradedToday,
} from './records';

export const storedSlTarget = (kind: SlTargetKind, instrumentId: InstrumentId) =>
  encipheredEntry<{ data: SlTargetRecord }>(`${kind}_${instrumentId}`);

export const storedSpotWiseSlTarget = encipheredEntry<{ data: SpotWiseSlTargetEntry[] }>('spotWiseSlTarget');

export const storedMovedStrike = (tradingSymbol: string) =>
  encipheredEntry<MovedStrike>(`moveTo_${tradingSymbol}`);

/** The ids of the stop losses that stand at the primary's broker. */
export const keptStops = ledgerPart<string[]>('stops');

/** What has been closed today, by the `list` of `CachedPositions`. */
export const keptClosed = ledgerPart<[list: string, ClosedPositions][]>('closed');

/** What the primary's positions have shown as traded today. */
export const keptTraded = ledgerPart<{ list: string; options: [TradingSymbol, TradedToday][] }>('traded');
