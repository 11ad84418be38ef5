import type { QueryClient } from '@tanstack/react-query';
import { getStoredValue, removeLocalStorageData } from '../../../model/page';
import { keepStored } from '../../../orderupdates/page';
import { atmSlTargetKey } from '../../keys';
import type { AtmQtyCode, AtmSlTargetRecord, LimitKind } from '../../records';
import { storedAtmSlTarget } from '../../storedKeys';
import { wholeSteps } from '../../trailingSteps';

export const readAtmLevel = (cache: QueryClient, kind: LimitKind): AtmSlTargetRecord | null => {
  const held = cache.getQueryData(atmSlTargetKey(kind));
  return held === undefined ? getStoredValue(storedAtmSlTarget(kind)) : held;
};

export const changeAtmLevel = (cache: QueryClient, kind: LimitKind, changes: AtmSlTargetRecord): void => {
  const record = { ...readAtmLevel(cache, kind), ...changes };
  cache.setQueryData(atmSlTargetKey(kind), record);
  keepStored(storedAtmSlTarget(kind), record);
};

export const removeAtmLevels = (cache: QueryClient): void => {
  for (const kind of ['SL', 'Target'] as const) {
    cache.setQueryData(atmSlTargetKey(kind), null);
    removeLocalStorageData(storedAtmSlTarget(kind));
  }
};

export interface ReachedAtmLevel {
  kind: LimitKind;
  code: AtmQtyCode;
  action: string;
  fraction: number;
}

/** The stop loss lies above the premium and is tested first; the target lies below. A premium of 0 is unknown. */
export const reachedAtmLevel = (
  premium: number,
  sl: AtmSlTargetRecord | null,
  target: AtmSlTargetRecord | null,
): ReachedAtmLevel | undefined => {
  if (!premium) return undefined;
  const isStopped = sl?.value && premium >= Number(sl.value);
  const kind = isStopped ? 'SL' : target?.value && premium <= Number(target.value) ? 'Target' : undefined;
  if (!kind) return undefined;
  const code = (kind === 'SL' ? sl : target)?.qty || 'E 1';
  const [action, fraction] = code.split(' ');
  return { kind, code, action: action || 'E', fraction: Number(fraction || 1) };
};

/** What a premium changes of a trailing stop loss, which follows new lows in whole points; nothing for no change. */
export const trailAtmSl = (sl: AtmSlTargetRecord | null, premium: number): AtmSlTargetRecord | undefined => {
  if (!premium || !sl?.trailing || !sl.value || premium >= Number(sl.value)) return undefined;
  if (!sl.lowestAtmSeen && !sl.slAnchorAtm) return { lowestAtmSeen: premium, slAnchorAtm: premium };
  const lowest = sl.lowestAtmSeen || premium;
  if (premium >= lowest) return undefined;
  const anchor = sl.slAnchorAtm || lowest;
  const steps = wholeSteps(anchor - premium, 1);
  return {
    value: (Number(sl.value) - steps).toFixed(2),
    lowestAtmSeen: premium,
    slAnchorAtm: anchor - steps,
  };
};
