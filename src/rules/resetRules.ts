import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  isValidValue,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  type StoredKey,
  setting,
} from '../model';
import { removeLocalStorageData, removeLocalStorageKeysContaining } from '../model/page';
import { userSettingsKey } from '../model/user/keys';
import type { UserSettings } from '../model/user/records';
import { spotWiseSlTargetKey, storedSlTarget, storedSpotWiseSlTarget } from '../orderupdates';
import { clearedSlTarget, readSlTarget, writeSlTarget } from '../orderupdates/page';
import { clearAtmLevel, readAtmLevel, removeAtmLevels } from './engines/atmLimits/atmLevels';
import { writeAutoDeltaRule } from './engines/autoDelta/deltaRule';
import { endWaiting } from './engines/heldBackBy';
import { letSpotLevelsOnlyClose } from './engines/spotWise';
import {
  isResetRulesKey,
  mtmMultiplierRulesKey,
  mtmSlTargetKey,
  ruleDescriptionsKey,
  slTargetFamilies,
} from './keys';
import { clearMtmLimit } from './mtm/mtmRecords';
import { MTM_LIMITS, NO_MTM_LIMITS, saveLimits } from './mtm/saveMtmLimits';
import { readQtyCode } from './quantityCode';
import type { RuleKind } from './records';
import { cancelStopOrdersOf } from './stopOrders/openStopOrders';
import {
  storedAtmEntryRules,
  storedAtmSlTarget,
  storedAutoDeltaRule,
  storedCalendarRules,
  storedChurningRules,
  storedMtmMultiplierRules,
  storedMtmSlTarget,
  storedMultilegRules,
  storedPairRules,
  storedRatioRules,
  storedRollingRules,
  storedRuleDescriptions,
  storedRulesMode,
  storedStraddleRules,
  storedStrangleRules,
  storedTimeBasedEntryRules,
} from './storedKeys';

type Deletion = () => void;

const deleting =
  (entry: StoredKey<unknown>): Deletion =>
  () =>
    removeLocalStorageData(entry);

/** Deletes rules that have one stored entry per instrument. The names of these entries all begin alike. */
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
  AutoDelta: deleting(storedAutoDeltaRule),
  PriceCheck: isNotStored,
  PriceAction: isNotStored,
  PriceDiff: isNotStored,
  RangeCheck: isNotStored,
};

const positionDeletions = (['target', 'sl'] as const).map((kind) =>
  deletingAll((id) => storedSlTarget(kind, id)),
);

/** Deletes the stored rules and, where asked to, all stop losses and targets of the positions. */
const removeQueryData = (withSlTarget: boolean): void => {
  if (withSlTarget) {
    for (const deleteAll of positionDeletions) deleteAll();
    removeLocalStorageData(storedSpotWiseSlTarget);
  }
  for (const deleteRules of Object.values(deletions)) deleteRules();
  removeLocalStorageData(storedRuleDescriptions);
};

/** Clears the rules before the page starts anew on another account, with other positions and instrument ids. */
export const clearPrimaryAccountRules = (cache: QueryClient): void => {
  cache.setQueryData(mtmMultiplierRulesKey, []);
  // The trader has been told what ends, so the next page must not name these rules again.
  cache.setQueryData(ruleDescriptionsKey, []);
  removeQueryData(true);
  // The rules run until the next page has come, and one that acts meanwhile stores itself again.
  addEventListener('pagehide', () => removeQueryData(true), { once: true });
};

/** Ends the rules with their trading mode: what was tried on paper must not close or enlarge the live positions. */
export const clearRulesOfTradingMode = (cache: QueryClient): void => {
  clearPrimaryAccountRules(cache);
  removeAtmLevels(cache);
  writeAutoDeltaRule(cache, null);
  cache.setQueryData(spotWiseSlTargetKey, { data: [] });
  // The next page begins in the mode that the trader has chosen here.
  removeLocalStorageData(storedRulesMode);
};

/** Removes all levels and rules from storage. */
export const removeStoredRules = (): void => {
  removeQueryData(true);
  for (const kind of MTM_LIMITS) {
    removeLocalStorageData(storedMtmSlTarget(kind));
    removeLocalStorageData(storedAtmSlTarget(kind));
  }
};

/**
 * Removes all entries whose keys begin so. Their readers are told first: a component on the screen would go on showing
 * what it has read last.
 */
const removeFamily = (cache: QueryClient, queryKey: readonly [string]): void => {
  const queries = cache.getQueryCache();
  for (const query of queries.findAll({ queryKey })) {
    query.setState({ data: undefined, status: 'pending' });
    queries.remove(query);
  }
};

const primaryStory = (cache: QueryClient): readonly PositionsStoryRow[] => {
  const primary = cache.getQueryData(primaryBrokerKey);
  return (primary && cache.getQueryData(positionsStoryKey(primary.id))?.data) ?? [];
};

const LEVEL_KINDS = ['sl', 'target'] as const;

/** Rule forms and engines drop their own state while the flag is up. */
const RESET_FLAG_MS = 100;

/** Ends what opens positions or moves them to other strikes. */
const endActingRules = (cache: QueryClient): void => {
  removeQueryData(false);
  cache.setQueryData(isResetRulesKey, true);
  setTimeout(() => cache.setQueryData(isResetRulesKey, false), RESET_FLAG_MS);
  removeFamily(cache, ['Rules']);
  writeAutoDeltaRule(cache, null);
  endWaiting(cache);
};

const endPositionLevels = (cache: QueryClient): void => {
  for (const deleteAll of positionDeletions) deleteAll();
  for (const queryKey of slTargetFamilies) cache.setQueriesData({ queryKey }, { data: clearedSlTarget });
  cancelStopOrdersOf(
    cache,
    primaryStory(cache).map(({ instrumentId }) => instrumentId),
  );
};

const endBookLevels = (cache: QueryClient): void => {
  removeAtmLevels(cache);
  removeFamily(cache, ['ATM']);
  clearMtmLimit(cache, 'SL');
  clearMtmLimit(cache, 'Target');
};

type UpdateSettings = (changes: UserSettings) => Promise<UserSettings>;

/** Clears the MTM limits in the settings as well: the next start of the program would bring them back. */
const clearSavedMtmLimits = async (cache: QueryClient, updateSettings: UpdateSettings): Promise<void> => {
  const settings = cache.getQueryData(userSettingsKey);
  const stopLoss = setting(settings, 'predefined_mtm_sl');
  const target = setting(settings, 'predefined_mtm_target');
  const kept = [stopLoss ? `SL ${stopLoss}` : [], target ? `Target ${target}` : []].flat();
  if (kept.length === 0) return;
  const saving = saveLimits(cache, NO_MTM_LIMITS, updateSettings);
  saving.catch(() =>
    enqueueSnackbar(`The MTM limits of your settings could not be cleared: ${kept.join(', ')}`, {
      variant: 'error',
    }),
  );
  await saving;
  enqueueSnackbar(`Your MTM limits are cleared, too: ${kept.join(', ')}`, {
    variant: 'info',
  });
};

/** Lets the levels close what an exit of everything leaves, but open nothing beside it. */
const letLevelsOnlyClose = (cache: QueryClient): void => {
  for (const { instrumentId: id } of primaryStory(cache))
    for (const kind of LEVEL_KINDS) {
      const record = readSlTarget(cache, kind, id);
      const { fraction, action } = readQtyCode(record?.qty);
      if (!isValidValue(record?.value) || action === 'E') continue;
      writeSlTarget(cache, kind, id, action === 'A' ? clearedSlTarget : { ...record, qty: `${fraction} E` });
    }
  for (const kind of ['SL', 'Target'] as const) {
    if (cache.getQueryData(mtmSlTargetKey(kind))?.qty?.endsWith('A')) clearMtmLimit(cache, kind);
    if (readAtmLevel(cache, kind)?.qty?.startsWith('A')) clearAtmLevel(cache, kind);
  }
  letSpotLevelsOnlyClose(cache);
};

const sayFailure = (error: unknown): void => console.error('Error resetting active rules:', error);

/**
 * Ends every active rule. `skipServer` is true while the caller's own change of the settings is under way:
 * then the limits that the account service keeps stay as they are.
 */
export const handleResetActiveRules = async (
  cache: QueryClient,
  skipServer: boolean,
  updateSettings: UpdateSettings,
  withSlTarget: boolean,
): Promise<void> => {
  try {
    endActingRules(cache);
    if (withSlTarget) endPositionLevels(cache);
    endBookLevels(cache);
    if (!skipServer) await clearSavedMtmLimits(cache, updateSettings);
  } catch (error) {
    sayFailure(error);
  }
};

/** What `useUpsertSettings` gives its caller. */
interface SettingsSaving {
  mutateAsync: UpdateSettings;
  isPending: boolean;
}

/** Ends all rules and the limits on the whole book. The positions stay, and so do their stop losses and targets. */
export const deleteAllRules = (cache: QueryClient, { isPending, mutateAsync }: SettingsSaving) =>
  handleResetActiveRules(cache, isPending, mutateAsync, false);

/** Ends the rules at once, whatever becomes of the exit of everything: a pair rule would open positions anew. */
export const endRulesBesideExit = (cache: QueryClient): void => {
  endActingRules(cache);
  letLevelsOnlyClose(cache);
};

/** Whether the primary holds positions anew. Where it takes no orders, its positions have stayed and do not count. */
export const hasOpenedAnew = (cache: QueryClient): boolean =>
  !setting(cache.getQueryData(userSettingsKey), 'disable_primary') &&
  primaryStory(cache).some(({ netQuantity }) => netQuantity !== 0);

/** Ends the stop losses and the limits once everything is closed, since nothing is left for them to watch. */
export const endLevelsOfClosedBook = async (
  cache: QueryClient,
  { isPending, mutateAsync }: SettingsSaving,
): Promise<void> => {
  // The trader may have opened a position since, with levels of its own.
  const opened = primaryStory(cache).filter(({ netQuantity }) => netQuantity !== 0);
  const kept = opened.flatMap(({ instrumentId: id }) =>
    LEVEL_KINDS.map((kind) => ({ id, kind, record: readSlTarget(cache, kind, id) })),
  );
  endPositionLevels(cache);
  for (const { id, kind, record } of kept) if (record) writeSlTarget(cache, kind, id, record);
  if (hasOpenedAnew(cache)) return;
  endBookLevels(cache);
  if (!isPending) await clearSavedMtmLimits(cache, mutateAsync).catch(sayFailure);
};
