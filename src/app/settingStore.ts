import { createContext, useContext } from 'react';
import type { UserSettings } from '../model/user/records';

/** What is wrong with the settings being edited; null where nothing is. */
export interface SettingsFormErrors {
  target: string | null;
  sl: string | null;
  /** What is wrong with the field that belongs to the chosen order type. */
  limit: string | null;
  reconcileAfter: string | null;
  auto_refresh_strangle_seconds: string | null;
}

export interface SettingStore {
  formData: UserSettings;
  setFormData: (settings: UserSettings) => void;
  errors: SettingsFormErrors;
  setErrors: (errors: SettingsFormErrors) => void;
  handleChange: <Key extends keyof UserSettings>(key: Key, value: UserSettings[Key]) => void;
}

export const SettingStoreContext = createContext<SettingStore | null>(null);

/** The settings form that stands around the caller; null outside of it. */
export const useSettingStoreContext = (): SettingStore | null => useContext(SettingStoreContext);
