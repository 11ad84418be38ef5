import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { catchErrors } from '../../gateway';
import { perPage, type UserSettings, userSettingsKey } from '../../model';
import { useUpsertSettings } from '../../shell/account/page';
import type { LimitKind } from '../records';
import { clearMtmLimit } from './mtmRecords';

/** The setting that keeps each limit. */
export const mtmSettingOf = { SL: 'predefined_mtm_sl', Target: 'predefined_mtm_target' } as const;

/** What those who set the MTM limits of a page share with the engine that watches them. */
interface LimitState {
  lastSave: Promise<unknown>;
  /** How often each limit has been ended, by being reached or with paper trading. */
  endings: Record<LimitKind, number>;
}

const mtmLimitState = perPage(
  (): LimitState => ({ lastSave: Promise.resolve(), endings: { SL: 0, Target: 0 } }),
);

/** From now on no save of a level that was begun before brings one back. */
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

/** Saves MTM levels at the account service, and answers whether it has taken them. `what` names them in a failure. */
export const useSaveMtmLimits = () => {
  const cache = useQueryClient();
  const { mutateAsync: upsert } = useUpsertSettings();
  return (changes: UserSettings, what?: string): Promise<boolean> => {
    const endings = { ...mtmLimitState(cache).endings };
    // Once a limit has ended, a level that was set before would have the positions closed a second time.
    const levels = MTM_LIMITS.filter((kind) => (changes[mtmSettingOf[kind]] ?? null) !== null);
    const isOutdated = () => levels.some((kind) => mtmLimitState(cache).endings[kind] !== endings[kind]);
    return saveInTurn(cache, async () => {
      if (isOutdated()) return false;
      try {
        cache.setQueryData(userSettingsKey, await upsert(changes));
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
