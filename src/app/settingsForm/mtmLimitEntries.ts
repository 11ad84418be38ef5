import type { QueryClient } from '@tanstack/react-query';
import type { UserSettings } from '../../model/user/records';
import { mtmSlTargetKey } from '../../rules';
import { changeMtmRecord, clearMtmLimit, MTM_LIMITS, mtmLevelOf, mtmSettingOf } from '../../rules/page';

/**
 * The settings as the form shows them. The service's 0 may be a level or stand for none, and only the limit in force
 * tells which. A level of 0 becomes a text, because the form takes the number 0 for none.
 */
export const withShownLimits = (cache: QueryClient, settings: UserSettings): UserSettings => {
  const shown = { ...settings };
  for (const kind of MTM_LIMITS) {
    const inForce = cache.getQueryData(mtmSlTargetKey(kind))?.value;
    if (mtmLevelOf(shown[mtmSettingOf[kind]]) === 0)
      shown[mtmSettingOf[kind]] = mtmLevelOf(inForce) === 0 ? '0' : null;
  }
  return shown;
};

/**
 * Puts the MTM limits of the edited form into force. A limit that is still as it was loaded is left alone: it may have
 * been trailed since then.
 */
export const applyMtmLimits = (cache: QueryClient, loaded: UserSettings, edited: UserSettings): void => {
  for (const kind of MTM_LIMITS) {
    const level = mtmLevelOf(edited[mtmSettingOf[kind]]);
    if (level === mtmLevelOf(loaded[mtmSettingOf[kind]])) continue;
    if (level === null) clearMtmLimit(cache, kind);
    else
      changeMtmRecord(cache, kind, {
        value: String(level),
        ...(kind === 'SL' && { slAnchorMtm: null, highestMtmSeen: null }),
      });
  }
};
