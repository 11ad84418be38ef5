import type { QueryClient } from '@tanstack/react-query';
import { primaryBrokerKey, setting } from '../../model';
import type { UserSettings } from '../../model/user/records';
import { type LimitKind, type MtmSlTargetRecord, mtmSlTargetKey } from '../../rules';
import { changeMtmRecord, clearMtmLimit, lockProfit, storedMtmRecord } from '../../rules/page';

const settingOf = { SL: 'predefined_mtm_sl', Target: 'predefined_mtm_target' } as const;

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
  const level = levelOf(stored?.value) ?? setting(settings, settingOf[kind]);
  cache.setQueryData(mtmSlTargetKey(kind), (present) => ({
    ...present,
    value: level === null ? null : level.toFixed(2),
    qty: stored?.qty || '1',
    isManual: true,
    trailing: stored?.trailing ?? false,
  }));
};

/**
 * The service's 0, which may come as a text, may be a level or none. Where it is in force it becomes a text, which the
 * form takes for set, else a number.
 */
export const withZeroLimits = (cache: QueryClient, settings: UserSettings): UserSettings => {
  const marked = { ...settings };
  for (const kind of ['SL', 'Target'] as const) {
    const inForce = cache.getQueryData(mtmSlTargetKey(kind))?.value;
    if (levelOf(marked[settingOf[kind]]) === 0) marked[settingOf[kind]] = levelOf(inForce) === 0 ? '0' : 0;
  }
  return marked;
};

/** In the form the number 0 is the service's for none, and a text is a level. */
const levelIn = (settings: UserSettings, kind: LimitKind): number | null => {
  const value = settings[settingOf[kind]];
  return value === 0 ? null : levelOf(value);
};

/** As a number, 0 would pass for none once the page has reloaded. */
const recorded = (level: number): number | string => level || '0';

/**
 * Puts the MTM limits of the edited form into force. One that stands there as it was loaded is left alone: it may have
 * been trailed since then.
 */
export const applyMtmLimits = (cache: QueryClient, loaded: UserSettings, edited: UserSettings): void => {
  for (const kind of ['SL', 'Target'] as const) {
    const level = levelIn(edited, kind);
    if (level === levelIn(loaded, kind)) continue;
    if (level === null) {
      clearMtmLimit(cache, kind);
      continue;
    }
    changeMtmRecord(cache, kind, {
      value: recorded(level),
      ...(kind === 'SL' && { slAnchorMtm: null, highestMtmSeen: null }),
    });
    const primary = cache.getQueryData(primaryBrokerKey);
    // The MTM stood before it when it was typed, and may have passed it since.
    if (primary) lockProfit(cache, primary, kind, level);
  }
};
