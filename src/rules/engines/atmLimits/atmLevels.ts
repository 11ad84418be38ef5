import type { QueryClient } from '@tanstack/react-query';
import { hasExpired } from '../../../model';
import { getStoredValue, removeLocalStorageData } from '../../../model/page';
import { keepStored } from '../../../orderupdates/page';
import { atmSlTargetKey } from '../../keys';
import type { AtmQtyCode, AtmSlTargetRecord, LimitKind } from '../../records';
import { storedAtmSlTarget } from '../../storedKeys';
import { wholeSteps } from '../../trailingSteps';
import { isOfSelected, selectedContractName, tellExpired } from '../contractOfRule';

export const readAtmLevel = (cache: QueryClient, kind: LimitKind): AtmSlTargetRecord | null => {
  const held = cache.getQueryData(atmSlTargetKey(kind));
  return held === undefined ? getStoredValue(storedAtmSlTarget(kind)) : held;
};

export const changeAtmLevel = (cache: QueryClient, kind: LimitKind, changes: AtmSlTargetRecord): void => {
  const contract = changes.value ? { contract: selectedContractName(cache) } : {};
  const record = { ...readAtmLevel(cache, kind), ...changes, ...contract };
  cache.setQueryData(atmSlTargetKey(kind), record);
  keepStored(storedAtmSlTarget(kind), record);
};

const NO_LEVEL = { value: null, slAnchorAtm: null, lowestAtmSeen: null, trailing: false };

/** Ends a level. Its quantity code stays for the next one. */
export const clearAtmLevel = (cache: QueryClient, kind: LimitKind): void =>
  changeAtmLevel(cache, kind, NO_LEVEL);

/** Removes a level together with its quantity code, as after it has acted. */
export const removeAtmLevel = (cache: QueryClient, kind: LimitKind): void => {
  cache.setQueryData(atmSlTargetKey(kind), null);
  removeLocalStorageData(storedAtmSlTarget(kind));
};

/** The level that applies to the premium of the selected contract. A level whose contract has expired is removed. */
export const atmLevelInForce = (cache: QueryClient, kind: LimitKind): AtmSlTargetRecord | null => {
  const record = readAtmLevel(cache, kind);
  if (!record?.value) return null;
  if (record.contract && hasExpired(record.contract)) {
    tellExpired(`The ATM ${kind} of ${record.value}`, record.contract);
    removeAtmLevel(cache, kind);
    return null;
  }
  return isOfSelected(cache, record) ? record : null;
};

export const removeAtmLevels = (cache: QueryClient): void => {
  for (const kind of ['SL', 'Target'] as const) removeAtmLevel(cache, kind);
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
