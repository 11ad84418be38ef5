import { isValidValue, setting } from '../../model';
import type { UserSettings } from '../../model/user/records';
import type { SettingsFormErrors } from '../settingStore';

/** What is wrong with the settings, given the MTM of the primary account in rupees; null when nothing is. */
type Rule = (settings: UserSettings, mtm: number) => string | null;

const SettingsValidation: Record<keyof SettingsFormErrors, Rule> = {
  target: ({ predefined_mtm_target: target }, mtm) =>
    isValidValue(target) && Number(target) <= mtm ? `Value must be greater than ${mtm.toFixed(2)}.` : null,

  sl: ({ predefined_mtm_sl: stopLoss }, mtm) =>
    isValidValue(stopLoss) && Number(stopLoss) >= mtm ? `Value must be lesser than ${mtm.toFixed(2)}.` : null,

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

export const validateSettingsForm = (settings: UserSettings, mtm: number): SettingsFormErrors => {
  const errors = {} as SettingsFormErrors;
  for (const field of Object.keys(SettingsValidation) as (keyof SettingsFormErrors)[])
    errors[field] = SettingsValidation[field](settings, mtm);
  return errors;
};
