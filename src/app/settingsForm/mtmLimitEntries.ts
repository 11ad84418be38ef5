import type { QueryClient } from '@tanstack/react-query';
import { setting } from '../../model';
import type { UserSettings } from '../../model/user/records';
import { type LimitKind, type MtmSlTargetRecord, mtmSlTargetKey } from '../../rules';
import { changeMtmRecord, clearMtmLimit, MTM_LIMITS, mtmSettingOf, storedMtmRecord } from '../../rules/page';

/** In rupees; null where there is none. 0 is a level: it ends the day before the profit has turned into a loss. */
const levelOf = (value: MtmSlTargetRecord['value']): number | null => {
  const level = Number.parseFloat(String(value));
  return Number.isNaN(level) ? null : level;
};

/** Puts the MTM limit that is stored into force, else the level that the settings give. */
export const seedMtmLimitFromSettings = (
  cache: QueryClient,
  kind: LimitKind,
  settings: UserSettings,
): void => {
  const stored = storedMtmRecord(kind);
  const level = levelOf(stored?.value) ?? setting(settings, mtmSettingOf[kind]);
  cache.setQueryData(mtmSlTargetKey(kind), (present) => ({
    ...present,
    value: level === null ? null : level.toFixed(2),
    qty: stored?.qty || '1',
    isManual: true,
    trailing: stored?.trailing ?? false,
  }));
};

/** The service's 0 may be a level or none: the limit in force tells. The form takes the number for none, and a text for a level. */
export const withShownLimits = (cache: QueryClient, settings: UserSettings): UserSettings => {
  const shown = { ...settings };
  for (const kind of MTM_LIMITS) {
    const inForce = cache.getQueryData(mtmSlTargetKey(kind))?.value;
    if (levelOf(shown[mtmSettingOf[kind]]) === 0)
      shown[mtmSettingOf[kind]] = levelOf(inForce) === 0 ? '0' : null;
  }
  return shown;
};

/**
 * Puts the MTM limits of the edited form into force. One that stands there as it was loaded is left alone: it may have
 * been trailed since then.
 */
export const applyMtmLimits = (cache: QueryClient, loaded: UserSettings, edited: UserSettings): void => {
  for (const kind of MTM_LIMITS) {
    const level = levelOf(edited[mtmSettingOf[kind]]);
    if (level === levelOf(loaded[mtmSettingOf[kind]])) continue;
    if (level === null) clearMtmLimit(cache, kind);
    else
      changeMtmRecord(cache, kind, {
        value: String(level),
        ...(kind === 'SL' && { slAnchorMtm: null, highestMtmSeen: null }),
      });
  }
};
