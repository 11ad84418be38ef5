import type { QueryClient } from '@tanstack/react-query';
import type { InstrumentId } from '../model';
import { getStoredValue, removeLocalStorageData, setLocalStorageData } from '../model/page';
import { logError } from '../shell/logging/page';
import { slTargetKey } from './keys';
import type { SlTargetRecord } from './records';
import { storedSlTarget } from './storedKeys';

export type SlTargetKind = 'sl' | 'target';

/** A position without a stop loss or target, which the settings no longer fill in. */
export const blankSlTarget: SlTargetRecord = { value: null, trailing: false, isManual: true, qty: null };

/** Stop loss or target of a position. After a new start of the page it holds before any screen has shown it. */
export const readSlTarget = (
  cache: QueryClient,
  kind: SlTargetKind,
  instrumentId: InstrumentId,
): SlTargetRecord | undefined => {
  const key = slTargetKey(kind, instrumentId);
  const held = cache.getQueryData(key);
  if (held) return held.data;
  const stored = getStoredValue(storedSlTarget(kind, instrumentId));
  if (stored) cache.setQueryData(key, stored);
  return stored?.data;
};

/** It holds from now on, also where storage is full. */
export const writeSlTarget = (
  cache: QueryClient,
  kind: SlTargetKind,
  instrumentId: InstrumentId,
  record: SlTargetRecord,
): void => {
  const value = { data: record };
  cache.setQueryData(slTargetKey(kind, instrumentId), value);
  try {
    setLocalStorageData(storedSlTarget(kind, instrumentId), value);
  } catch (failure) {
    logError('A stop loss or target could not be stored', { kind, instrumentId, failure: String(failure) });
  }
};

export const removeSlTargets = (cache: QueryClient, instrumentId: InstrumentId): void => {
  for (const kind of ['sl', 'target'] as const) {
    cache.removeQueries({ queryKey: slTargetKey(kind, instrumentId), exact: true });
    removeLocalStorageData(storedSlTarget(kind, instrumentId));
  }
};
