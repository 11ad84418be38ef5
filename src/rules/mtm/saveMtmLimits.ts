import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { catchErrors } from '../../gateway';
import { type UserSettings, userSettingsKey } from '../../model';
import { useUpsertSettings } from '../../shell/account/page';
import { clearMtmLimit } from './mtmRecords';

/** What those who set the MTM limits of a page share with the engine that watches them. */
interface LimitState {
  lastSave: Promise<unknown>;
  /** How often both limits have been ended, by being reached or with paper trading. */
  endings: number;
}

const states = new WeakMap<QueryClient, LimitState>();

export const mtmLimitState = (cache: QueryClient): LimitState => {
  const state = states.get(cache) ?? { lastSave: Promise.resolve(), endings: 0 };
  states.set(cache, state);
  return state;
};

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
    mtmLimitState(cache).endings += 1;
    clearMtmLimit(cache, 'SL');
    clearMtmLimit(cache, 'Target');
  });

/** Saves MTM levels at the account service, and answers whether it has taken them. `what` names them in a failure. */
export const useSaveMtmLimits = () => {
  const cache = useQueryClient();
  const { mutateAsync: upsert } = useUpsertSettings();
  return (changes: UserSettings, what?: string): Promise<boolean> => {
    const { endings } = mtmLimitState(cache);
    return saveInTurn(cache, async () => {
      // Once the limits have ended, a level that was set before would have the positions closed a second time.
      const isLevel = Object.values(changes).some((level) => level !== null);
      const isOutdated = () => isLevel && mtmLimitState(cache).endings !== endings;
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
