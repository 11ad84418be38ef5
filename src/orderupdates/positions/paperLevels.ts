import type { QueryClient } from '@tanstack/react-query';
import type { PositionsStoryRow } from '../../model';
import { changeListEntry, getStoredValue } from '../../model/page';
import { type BrokerRow, textIn } from '../brokerRows';
import { spotWiseSlTargetKey } from '../keys';
import { storedSlTarget, storedSpotWiseSlTarget } from '../storedKeys';
import { removeSlTargets, writeSlTarget } from './slTargetRecords';

/**
 * Keeps the levels of paper positions in force when a trader adds his first account: with its broker's prices, options
 * get other ids than their orders have.
 */
export const carryPaperLevels = (
  cache: QueryClient,
  orders: readonly BrokerRow[],
  rows: readonly PositionsStoryRow[],
): void => {
  const presentIds = new Map(rows.map((row) => [row.tradingSymbol, row.instrumentId]));
  const symbols = new Map(
    orders.map((order) => [textIn(order.instrument_token), textIn(order.tradingsymbol)]),
  );
  for (const [formerId, symbol] of symbols) {
    const instrumentId = presentIds.get(symbol);
    if (!instrumentId || textIn(instrumentId) === formerId) continue;
    for (const kind of ['sl', 'target'] as const) {
      const level = getStoredValue(storedSlTarget(kind, formerId));
      if (level) writeSlTarget(cache, kind, instrumentId, level.data);
    }
    removeSlTargets(cache, formerId);
    changeListEntry(
      cache,
      spotWiseSlTargetKey,
      storedSpotWiseSlTarget,
      (entry) => textIn(entry.instrumentId) === formerId,
      (entry) => ({ ...entry, instrumentId }),
    );
  }
};
