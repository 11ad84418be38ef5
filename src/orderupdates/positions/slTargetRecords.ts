import type { QueryClient } from '@tanstack/react-query';
import { type InstrumentId, perPage } from '../../model';
import { cacheFamily, getStoredValue, removeLocalStorageData } from '../../model/page';
import { keepStored } from '../keepStored';
import { slTargetKey } from '../keys';
import type { SlTargetKind, SlTargetRecord } from '../records';
import { storedSlTarget } from '../storedKeys';

const records = {
  sl: cacheFamily((instrumentId: InstrumentId) => slTargetKey('sl', instrumentId)),
  target: cacheFamily((instrumentId: InstrumentId) => slTargetKey('target', instrumentId)),
};

/** A position without a stop loss or target, which the settings no longer fill in. */
export const blankSlTarget: SlTargetRecord = { value: null, trailing: false, isManual: true, qty: null };

/** A position whose stop loss or target the user or a reset has cleared. */
export const clearedSlTarget: SlTargetRecord = { ...blankSlTarget, trailing: null };

/** Stop loss or target of a position. After a new start of the page it holds before any screen has shown it. */
export const readSlTarget = (
  cache: QueryClient,
  kind: SlTargetKind,
  instrumentId: InstrumentId,
): SlTargetRecord | undefined => {
  const held = records[kind].read(cache, instrumentId);
  if (held) return held.data;
  const stored = getStoredValue(storedSlTarget(kind, instrumentId));
  if (stored) records[kind].write(cache, instrumentId, stored);
  return stored?.data;
};

export const writeSlTarget = (
  cache: QueryClient,
  kind: SlTargetKind,
  instrumentId: InstrumentId,
  record: SlTargetRecord,
): void => {
  const value = { data: record };
  records[kind].write(cache, instrumentId, value);
  keepStored(storedSlTarget(kind, instrumentId), value);
};

const STORING_PAUSE = 5000;

/** Trailing stop losses that storage has not got yet. */
const unstoredOn = perPage(() => new Set<InstrumentId>());

/**
 * Moves a trailing stop loss. That may happen with every price of every position, and storage is slow: it gets the
 * records every few seconds, and when the page goes.
 */
export const moveStopLoss = (
  cache: QueryClient,
  instrumentId: InstrumentId,
  record: SlTargetRecord,
): void => {
  records.sl.write(cache, instrumentId, { data: record });
  const unstored = unstoredOn(cache);
  const isPlanned = unstored.size > 0;
  unstored.add(instrumentId);
  if (isPlanned) return;
  const storeAll = () => {
    clearTimeout(timer);
    removeEventListener('pagehide', storeAll);
    const moved = [...unstored];
    unstored.clear();
    for (const id of moved) {
      const value = records.sl.read(cache, id);
      const entry = storedSlTarget('sl', id);
      // What has been removed from storage meanwhile must not come back with the next page.
      if (value && getStoredValue(entry)) keepStored(entry, value);
    }
  };
  const timer = setTimeout(storeAll, STORING_PAUSE);
  addEventListener('pagehide', storeAll);
};

export const removeSlTargets = (cache: QueryClient, instrumentId: InstrumentId): void => {
  for (const kind of ['sl', 'target'] as const) {
    cache.removeQueries({ queryKey: slTargetKey(kind, instrumentId), exact: true });
    removeLocalStorageData(storedSlTarget(kind, instrumentId));
  }
};
