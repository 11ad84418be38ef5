import type { QueryClient } from '@tanstack/react-query';
import {
  type InstrumentId,
  isValidValue,
  positionsStoryKey,
  primaryBrokerKey,
  type StoredKey,
} from '../model';
import { removeLocalStorageData, removeLocalStorageKeysContaining, setLocalStorageData } from '../model/page';
import { userSettingsKey } from '../model/user/keys';
import type { UserSettings } from '../model/user/records';
import { spotWiseSlTargetKey, storedSlTarget, storedSpotWiseSlTarget } from '../orderupdates';
import { clearedSlTarget } from '../orderupdates/page';
import { removeAtmLevels } from './engines/atmLimits/atmLevels';
import { writeAutoDeltaRule } from './engines/autoDelta/deltaRule';
import {
  isResetRulesKey,
  mtmMultiplierRulesKey,
  mtmSlTargetKey,
  ruleDescriptionsKey,
  ruleFamilies,
  slTargetFamilies,
} from './keys';
import { ENDED_MTM_LIMIT, type RuleKind } from './records';
import { cancelStopOrdersOf } from './stopOrders/openStopOrders';
import {
  storedAtmEntryRules,
  storedCalendarRules,
  storedChurningRules,
  storedMtmMultiplierRules,
  storedMtmSlTarget,
  storedMultilegRules,
  storedPairRules,
  storedRatioRules,
  storedRollingRules,
  storedRuleDescriptions,
  storedStraddleRules,
  storedStrangleRules,
  storedTimeBasedEntryRules,
} from './storedKeys';

type Deletion = () => void;

const deleting =
  (entry: StoredKey<unknown>): Deletion =>
  () =>
    removeLocalStorageData(entry);

/** These have one entry per instrument; their names all begin alike. */
const deletingAll = (entryOf: (id: string) => StoredKey<unknown>): Deletion => {
  const beginning = entryOf('').name;
  return () => removeLocalStorageKeysContaining(beginning);
};

/** Price rules live as long as the page. */
const isNotStored: Deletion = () => {};

/** How the stored rules of each kind are deleted. */
const deletions: Record<RuleKind, Deletion> = {
  ATM: deleting(storedAtmEntryRules),
  Multileg: deleting(storedMultilegRules),
  TimeBasedEntry: deleting(storedTimeBasedEntryRules),
  Pair: deleting(storedPairRules),
  Churning: deleting(storedChurningRules),
  Calendar: deleting(storedCalendarRules),
  Ratio: deleting(storedRatioRules),
  MtmMultiplier: deleting(storedMtmMultiplierRules),
  Rolling: deletingAll(storedRollingRules),
  Straddle: deletingAll(storedStraddleRules),
  Strangle: deletingAll(storedStrangleRules),
  // It outlives a change of the primary account. Who ends it does so by `writeAutoDeltaRule`.
  AutoDelta: () => {},
  PriceCheck: isNotStored,
  PriceAction: isNotStored,
  PriceDiff: isNotStored,
  RangeCheck: isNotStored,
};

const positionDeletions = (['target', 'sl'] as const).map((kind) =>
  deletingAll((id) => storedSlTarget(kind, id)),
);

/** Deletes the stored rules, and the stop losses and targets of the positions where asked to. */
const removeQueryData = (withSlTarget: boolean): void => {
  if (withSlTarget) for (const deleteAll of positionDeletions) deleteAll();
  for (const deleteRules of Object.values(deletions)) deleteRules();
  removeLocalStorageData(storedRuleDescriptions);
};

/** For a page that starts anew after this, on another account with other positions and instrument ids. */
export const clearPrimaryAccountRules = (cache: QueryClient): void => {
  cache.setQueryData(mtmMultiplierRulesKey, []);
  // The trader has been told: the next page names none of them again.
  cache.setQueryData(ruleDescriptionsKey, []);
  removeQueryData(true);
  // The rules run until the next page has come, and one that acts meanwhile stores itself again.
  addEventListener('pagehide', () => removeQueryData(true), { once: true });
};

/** Between paper and live trading: what was tried on paper must not close or enlarge the live positions. */
export const clearRulesOfTradingMode = (cache: QueryClient): void => {
  clearPrimaryAccountRules(cache);
  removeAtmLevels(cache);
  writeAutoDeltaRule(cache, null);
  cache.setQueryData(spotWiseSlTargetKey, { data: [] });
  removeLocalStorageData(storedSpotWiseSlTarget);
};

/**
 * Removes all entries that begin so. Whoever shows one is told first: a reader that is on the screen would go on
 * showing what it read last.
 */
const removeFamily = (cache: QueryClient, queryKey: readonly [string]): void => {
  const queries = cache.getQueryCache();
  for (const query of queries.findAll({ queryKey })) {
    query.setState({ data: undefined, status: 'pending' });
    queries.remove(query);
  }
};

const primaryInstruments = (cache: QueryClient): InstrumentId[] => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const story = primary && cache.getQueryData(positionsStoryKey(primary.id));
  return story?.data.map(({ instrumentId }) => instrumentId) ?? [];
};

/** Rule forms and engines drop their own state while the flag is up. */
const RESET_FLAG_MS = 100;

/**
 * Ends every active rule. `skipServer` is true while the caller's own change of the settings is under way:
 * then the limits that the account service keeps stay as they are.
 */
export const handleResetActiveRules = async (
  cache: QueryClient,
  skipServer: boolean,
  updateSettings: (changes: UserSettings) => Promise<UserSettings>,
  withSlTarget: boolean,
): Promise<void> => {
  try {
    removeQueryData(withSlTarget);
    removeAtmLevels(cache);

    cache.setQueryData(isResetRulesKey, true);
    setTimeout(() => cache.setQueryData(isResetRulesKey, false), RESET_FLAG_MS);

    for (const family of ruleFamilies) removeFamily(cache, family);
    if (withSlTarget) {
      for (const queryKey of slTargetFamilies) cache.setQueriesData({ queryKey }, { data: clearedSlTarget });
      cancelStopOrdersOf(cache, primaryInstruments(cache));
    }

    writeAutoDeltaRule(cache, null);

    for (const kind of ['SL', 'Target'] as const) {
      const key = mtmSlTargetKey(kind);
      const record = { ...cache.getQueryData(key), ...ENDED_MTM_LIMIT };
      cache.setQueryData(key, record);
      setLocalStorageData(storedMtmSlTarget(kind), JSON.stringify(record));
    }

    const settings = cache.getQueryData(userSettingsKey);
    const hasLimits =
      isValidValue(settings?.predefined_mtm_sl) || isValidValue(settings?.predefined_mtm_target);
    if (skipServer || !hasLimits) return;
    const saved = await updateSettings({ predefined_mtm_sl: null, predefined_mtm_target: null });
    cache.setQueryData(userSettingsKey, saved);
  } catch (error) {
    console.error('Error resetting active rules:', error);
  }
};

/** What `useUpsertSettings` gives its caller. */
interface SettingsSaving {
  mutateAsync: (changes: UserSettings) => Promise<UserSettings>;
  isPending: boolean;
}

/** Once everything is closed no rule has anything left to watch, nor have the stop losses of the positions. */
export const endRulesOfClosedBook = (cache: QueryClient, { isPending, mutateAsync }: SettingsSaving) =>
  handleResetActiveRules(cache, isPending, mutateAsync, true);

/** The positions stay, and so do their stop losses and targets. */
export const deleteAllRules = (cache: QueryClient, { isPending, mutateAsync }: SettingsSaving) =>
  handleResetActiveRules(cache, isPending, mutateAsync, false);
