import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { catchErrors } from '../../gateway';
import { isValidValue, perPage, type UserSettings, userSettingsKey } from '../../model';
import { useUpsertSettings } from '../../shell/account/page';
import { mtmSlTargetKey } from '../keys';
import type { LimitKind } from '../records';
import { clearMtmLimit } from './mtmRecords';

/** The setting that keeps each limit. */
export const mtmSettingOf = { SL: 'predefined_mtm_sl', Target: 'predefined_mtm_target' } as const;

/** What the engine that watches the MTM limits of a page shares with everything that sets them. */
interface LimitState {
  lastSave: Promise<unknown>;
  /** How often each limit has been ended, by being reached or with paper trading. */
  endings: Record<LimitKind, number>;
  /** When a step of the trailing stop loss was last saved, on the page's clock, and what saves the next one. */
  stepSavedAt: number;
  saveStep?: () => Promise<unknown>;
}

const mtmLimitState = perPage(
  (): LimitState => ({
    lastSave: Promise.resolve(),
    endings: { SL: 0, Target: 0 },
    stepSavedAt: Number.NEGATIVE_INFINITY,
  }),
);

/** Notes that limits have ended, so that no save of a level that was begun before brings one back. */
export const noteEnding = (cache: QueryClient, kinds: readonly LimitKind[]): void => {
  for (const kind of kinds) mtmLimitState(cache).endings[kind] += 1;
};

export const MTM_LIMITS = ['SL', 'Target'] as const;

export const NO_MTM_LIMITS = { predefined_mtm_sl: null, predefined_mtm_target: null };

/** The account service gets one change after the other: a late one must not bring back a level that has gone since. */
const saveInTurn = <Result>(cache: QueryClient, save: () => Promise<Result>): Promise<Result> => {
  const state = mtmLimitState(cache);
  const result = state.lastSave.then(save);
  // The caller hears of a failure; the next in turn does not.
  state.lastSave = result.catch(() => {});
  return result;
};

/**
 * Saves changed MTM limits. The page's settings have them at once, unless the service refuses them: the settings form
 * saves all settings, perhaps before the answer has come, and would bring the former limits back.
 */
export const saveLimits = async (
  cache: QueryClient,
  limits: UserSettings,
  upsert: (changes: UserSettings) => Promise<UserSettings>,
): Promise<void> => {
  const former: UserSettings = cache.getQueryData(userSettingsKey) ?? {};
  const change = (changes: UserSettings) =>
    cache.setQueryData(userSettingsKey, (present) => present && { ...present, ...changes });
  change(limits);
  try {
    cache.setQueryData(userSettingsKey, await upsert(limits));
  } catch (failure) {
    change({
      predefined_mtm_sl: former.predefined_mtm_sl,
      predefined_mtm_target: former.predefined_mtm_target,
    });
    throw failure;
  }
};

/** Saves settings without the MTM limits, and then ends those in the page. Fails as `upsert` does. */
export const saveWithoutMtmLimits = (
  cache: QueryClient,
  settings: UserSettings,
  upsert: (changes: UserSettings) => Promise<unknown>,
): Promise<void> =>
  saveInTurn(cache, async () => {
    await upsert({ ...settings, ...NO_MTM_LIMITS });
    noteEnding(cache, MTM_LIMITS);
    for (const kind of MTM_LIMITS) clearMtmLimit(cache, kind);
  });

/**
 * Saves MTM levels at the account service, and answers whether it has taken them. `what` names the levels in the notice
 * of a failure. If `limits` is a function, it is called when the turn of this save has come.
 */
export const useSaveMtmLimits = () => {
  const cache = useQueryClient();
  const { mutateAsync: upsert } = useUpsertSettings();
  return (limits: UserSettings | (() => UserSettings | undefined), what?: string): Promise<boolean> => {
    const endings = { ...mtmLimitState(cache).endings };
    return saveInTurn(cache, async () => {
      const changes = typeof limits === 'function' ? limits() : limits;
      if (!changes) return false;
      // Once a limit has ended, a level that was set before would have the positions closed a second time.
      const levels = MTM_LIMITS.filter((kind) => (changes[mtmSettingOf[kind]] ?? null) !== null);
      const isOutdated = () => levels.some((kind) => mtmLimitState(cache).endings[kind] !== endings[kind]);
      if (isOutdated()) return false;
      try {
        await saveLimits(cache, changes, upsert);
        return !isOutdated();
      } catch (failure) {
        const { message = '' } = catchErrors(failure);
        enqueueSnackbar(`Save Settings failed. ${message}`, { variant: 'error' });
        const complaint = `Failed to load settings. Please check ${what} values of your positions and MTM.`;
        if (what) enqueueSnackbar(complaint, { variant: 'error' });
        return false;
      }
    });
  };
};

/** The account service hears of a trailing stop loss no more often than this. */
const STEP_INTERVAL_MS = 30_000;

/** Saves the last step of the trailing stop loss for the next sign-in, however long the MTM stands still after it. */
export const saveStepLater = (cache: QueryClient, save: ReturnType<typeof useSaveMtmLimits>): void => {
  const state = mtmLimitState(cache);
  if (state.saveStep) return;
  const saveStep = () => {
    clearTimeout(timer);
    removeEventListener('pagehide', saveStep);
    Object.assign(state, { saveStep: undefined, stepSavedAt: performance.now() });
    // The level is read when the turn of this save has come: the trader may be saving one of his own at this moment.
    return save(() => {
      const value = cache.getQueryData(mtmSlTargetKey('SL'))?.value;
      return isValidValue(value) ? { predefined_mtm_sl: Number(value) } : undefined;
    });
  };
  const timer = setTimeout(saveStep, Math.max(0, state.stepSavedAt + STEP_INTERVAL_MS - performance.now()));
  addEventListener('pagehide', saveStep);
  state.saveStep = saveStep;
};

/** Saves the last step now. Has to be awaited before the user signs out: nobody can save it for him afterwards. */
export const saveLastStep = async (cache: QueryClient): Promise<void> => {
  await mtmLimitState(cache).saveStep?.();
};
