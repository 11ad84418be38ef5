import type { QueryClient } from '@tanstack/react-query';
import { getStoredValue } from '../../model/page';
import { keepStored } from '../../orderupdates/page';
import { mtmSlTargetKey } from '../keys';
import { ENDED_MTM_LIMIT, type LimitKind, type MtmSlTargetRecord } from '../records';
import { storedMtmSlTarget } from '../storedKeys';

/** The level in rupees; null where there is none. 0 is a level, too: it acts before a profit has turned into a loss. */
export const mtmLevelOf = (value: MtmSlTargetRecord['value']): number | null => {
  const level = Number.parseFloat(String(value));
  return Number.isNaN(level) ? null : level;
};

/** What storage holds of the MTM stop loss or target; nothing when it cannot be read. */
export const storedMtmRecord = (kind: LimitKind): MtmSlTargetRecord | undefined => {
  const text = getStoredValue(storedMtmSlTarget(kind));
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
};

/** Changes some fields of the MTM stop loss or target, and keeps it for the next start of the page. */
export const changeMtmRecord = (cache: QueryClient, kind: LimitKind, changes: MtmSlTargetRecord): void => {
  const key = mtmSlTargetKey(kind);
  const record = { ...cache.getQueryData(key), ...changes };
  cache.setQueryData(key, record);
  keepStored(storedMtmSlTarget(kind), JSON.stringify(record));
};

export const clearMtmLimit = (cache: QueryClient, kind: LimitKind): void =>
  changeMtmRecord(cache, kind, ENDED_MTM_LIMIT);
