import { type DataTag, useQueries } from '@tanstack/react-query';
import { InstrumentIDs, type InstrumentId, mtmHistoryKey, noop, type StoredKey } from '../model';
import { getStoredValue, useCacheEntry } from '../model/page';
import { slTargetKey, spotWiseSlTargetKey, storedSlTarget, storedSpotWiseSlTarget } from '../orderupdates';
import type { SlTargetKind } from '../orderupdates/page';
import { storedDescriptions } from './descriptions';
import {
  atmEntryRulesKey,
  atmSlTargetKey,
  autoDeltaRuleKey,
  calendarRulesKey,
  churningRulesKey,
  isResetRulesKey,
  isUpdatedRollingKey,
  mtmMultiplierRulesKey,
  mtmSlTargetKey,
  multilegRulesKey,
  pairRulesKey,
  ratioRulesKey,
  rollingRulesKey,
  ruleDescriptionsKey,
  straddleRulesKey,
  strangleRulesKey,
  timeBasedEntryRulesKey,
} from './keys';
import { storedMtmRecord } from './mtm/mtmRecords';
import type { LimitKind } from './records';
import { marked } from './ruleMark';
import {
  storedAtmEntryRules,
  storedAtmSlTarget,
  storedAutoDeltaRule,
  storedCalendarRules,
  storedChurningRules,
  storedMtmMultiplierRules,
  storedMultilegRules,
  storedPairRules,
  storedRatioRules,
  storedRollingRules,
  storedStraddleRules,
  storedStrangleRules,
  storedTimeBasedEntryRules,
} from './storedKeys';

/** Each hook follows the records of one kind of rule; the first to ask puts what storage holds into the cache. */

export const useAtmRules = () =>
  useCacheEntry(atmEntryRulesKey, () => getStoredValue(storedAtmEntryRules) ?? []);

export const useMultilegRules = () =>
  useCacheEntry(multilegRulesKey, () => getStoredValue(storedMultilegRules) ?? []);

export const usePairRules = () =>
  useCacheEntry(pairRulesKey, () => {
    const rules = getStoredValue(storedPairRules)?.data;
    return rules ? { data: rules.map(marked) } : {};
  });

export const useChurning = () =>
  useCacheEntry(churningRulesKey, () => getStoredValue(storedChurningRules)?.map(marked) ?? []);

export const useCalendar = () =>
  useCacheEntry(calendarRulesKey, () => getStoredValue(storedCalendarRules)?.map(marked) ?? []);

export const useRatio = () =>
  useCacheEntry(ratioRulesKey, () => getStoredValue(storedRatioRules)?.map(marked) ?? []);

export const useAutoDelta = () => useCacheEntry(autoDeltaRuleKey, () => getStoredValue(storedAutoDeltaRule));

export const useMtmMultiplierRule = () =>
  useCacheEntry(mtmMultiplierRulesKey, () => getStoredValue(storedMtmMultiplierRules) ?? []);

/** Stop loss or target of one position. */
export const useSLTargetPositionData = (kind: SlTargetKind, instrumentId: InstrumentId) =>
  useCacheEntry(
    slTargetKey(kind, instrumentId),
    () => getStoredValue(storedSlTarget(kind, instrumentId)) ?? undefined,
  );

/** Stop losses and targets on the level of the underlying, of all positions. */
export const useSpotSlTarget = () =>
  useCacheEntry(spotWiseSlTargetKey, () => getStoredValue(storedSpotWiseSlTarget) ?? undefined);

/** Stop loss or target on the MTM of the whole primary account. */
export const useSLTargetMTMData = (kind: LimitKind) =>
  useCacheEntry(mtmSlTargetKey(kind), () => storedMtmRecord(kind));

/** Stop loss or target on the ATM straddle premium. */
export const useSLTargetAtmData = (kind: LimitKind) =>
  useCacheEntry(atmSlTargetKey(kind), () => getStoredValue(storedAtmSlTarget(kind)));

/** True while all rules are reset. */
export const useIsResetRules = () => useCacheEntry(isResetRulesKey);

/** The MTM points of an account's day that are not in the history database yet. */
export const useMtmHistory = (day: string, accountId: number) => useCacheEntry(mtmHistoryKey(day, accountId));

/** The rules of several underlyings, each list kept under the id of its index. */
const useRulesOfIndices = <Rule, Missing>(
  indexIds: readonly InstrumentId[],
  keyOf: (indexId: InstrumentId) => DataTag<readonly unknown[], Rule[] | Missing>,
  storedAs: (indexId: InstrumentId) => StoredKey<Rule[]>,
  missing: Missing,
) => {
  const queries = useQueries({
    queries: indexIds.filter(Boolean).map((indexId) => ({
      queryKey: keyOf(indexId),
      queryFn: noop,
      initialData: () => storedListOr(storedAs(indexId), missing),
    })),
  });
  return { data: queries.flatMap(({ data }) => (data ?? []) as Rule[]), queries };
};

const storedListOr = <Rule, Missing>(entry: StoredKey<Rule[]>, missing: Missing): Rule[] | Missing => {
  const stored = getStoredValue(entry);
  return Array.isArray(stored) && stored.length > 0 ? stored : missing;
};

export const useAllStraddleRules = (indexIds: readonly InstrumentId[] = Object.values(InstrumentIDs)) =>
  useRulesOfIndices(indexIds, straddleRulesKey, storedStraddleRules, []);

export const useAllStrangleRules = (indexIds: readonly InstrumentId[] = Object.values(InstrumentIDs)) =>
  useRulesOfIndices(indexIds, strangleRulesKey, storedStrangleRules, []);

export const useAllRollingRules = (indexIds: readonly InstrumentId[] = Object.values(InstrumentIDs)) =>
  useRulesOfIndices(indexIds, rollingRulesKey, storedRollingRules, null);

export const useRollingRule = (indexId: InstrumentId) =>
  useCacheEntry(rollingRulesKey(indexId), () => storedListOr(storedRollingRules(indexId), null));

export const useIsUpdateRolling = () => useCacheEntry(isUpdatedRollingKey);

export const useRulesDesc = () => useCacheEntry(ruleDescriptionsKey, storedDescriptions);

export const useTimeRule = () =>
  useCacheEntry(timeBasedEntryRulesKey, () => getStoredValue(storedTimeBasedEntryRules) ?? []);
