import { isValidValue, type ThemeMode } from '../../model';
import type { UserSettings } from '../../model/user/records';

type TypedKey =
  | 'predefined_sl'
  | 'predefined_target'
  | 'predefined_mtm_sl'
  | 'predefined_mtm_target'
  | 'auto_refresh_strangle_seconds';

/** The service expects a number of strikes in every record that the form saves. */
const strikeRange = (value: UserSettings['strike_range']): UserSettings['strike_range'] => {
  if (!isValidValue(value)) return 10;
  if (Number(value) <= 0) return 3;
  return Number(value) > 40 ? 40 : value;
};

/** The edited settings as they are sent: the whole record, with what was typed as text turned into numbers. */
export const settingsPayload = (formData: UserSettings, theme_mode: ThemeMode): UserSettings => {
  const asNumber = (key: TypedKey, convert: (value: number) => number) =>
    isValidValue(formData[key]) && { [key]: convert(Number(formData[key])) };
  return {
    ...formData,
    theme_mode,
    strike_range: strikeRange(formData.strike_range),
    ...asNumber('predefined_sl', Math.abs),
    ...asNumber('predefined_target', Math.abs),
    ...asNumber('auto_refresh_strangle_seconds', Math.abs),
    ...asNumber('predefined_mtm_sl', Number),
    ...asNumber('predefined_mtm_target', Number),
  };
};
