import { isValidValue, setting } from '../../model';
import type { UserSettings } from '../../model/user/records';
import { MTM_MISSING } from '../../rules/page';
import type { SettingsFormErrors } from '../settingStore';

/** What is wrong with the settings; null when nothing is. `mtm` is the primary's MTM in rupees, if it is known. */
type Rule = (settings: UserSettings, mtm: number | undefined) => string | null;

const limitFault = (
  level: UserSettings['predefined_mtm_sl'],
  side: 'greater' | 'lesser',
  mtm: number | undefined,
): string | null => {
  if (!isValidValue(level)) return null;
  if (mtm === undefined) return MTM_MISSING;
  const isPassed = side === 'greater' ? Number(level) <= mtm : Number(level) >= mtm;
  return isPassed ? `Value must be ${side} than ${mtm.toFixed(2)}.` : null;
};

const SettingsValidation: Record<keyof SettingsFormErrors, Rule> = {
  target: ({ predefined_mtm_target: target }, mtm) => limitFault(target, 'greater', mtm),
  sl: ({ predefined_mtm_sl: stopLoss }, mtm) => limitFault(stopLoss, 'lesser', mtm),

  limit: (settings) => {
    const percent = setting(settings, 'limit_price');
    if (percent === null)
      return setting(settings, 'open_order_type') === 'Market Protection'
        ? 'Market Protection % is required. '
        : null;
    return percent > 50 ? 'Market Protection % should be lesser or equal to 50.' : null;
  },

  reconcileAfter: (settings) => {
    const { reconcileAfter: seconds } = settings;
    if (!setting(settings, 'autoReconcile')) return null;
    if (!isValidValue(seconds)) return 'Time is required. ';
    return Number(seconds) < 5 ? 'Time should be greater than 5' : null;
  },

  auto_refresh_strangle_seconds: (settings) => {
    const seconds = settings.auto_refresh_strangle_seconds ?? '';
    if (!setting(settings, 'is_auto_refresh_strangle')) return null;
    if (seconds === '') return 'Time is required.';
    return Number(seconds) < 5 ? 'Time should be greater than or equal to 5' : null;
  },
};

export const validateSettingsForm = (settings: UserSettings, mtm: number | undefined): SettingsFormErrors => {
  const errors = {} as SettingsFormErrors;
  for (const field of Object.keys(SettingsValidation) as (keyof SettingsFormErrors)[])
    errors[field] = SettingsValidation[field](settings, mtm);
  return errors;
};
