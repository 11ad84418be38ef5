import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useMemo, useState } from 'react';
import { mtmKey } from '../../execution';
import { primaryBrokerKey } from '../../model';
import { userSettingsKey } from '../../model/user/keys';
import type { UserSettings } from '../../model/user/records';
import { mtmForLevels } from '../../rules/page';
import { type SettingStore, SettingStoreContext } from '../settingStore';
import { validateSettingsForm } from './validateSettingsForm';

/** The MTM of the account that the limits guard: the primary one, and in paper mode the paper account. */
const currentMtm = (cache: QueryClient): number | undefined => {
  const primary = cache.getQueryData(primaryBrokerKey);
  return mtmForLevels(primary && cache.getQueryData(mtmKey(primary.id)));
};

/** Takes out limits that are as they were saved. The MTM may have passed one since, which must not block a save. */
const withoutSavedLimits = (cache: QueryClient, formData: UserSettings): UserSettings => {
  const saved = cache.getQueryData(userSettingsKey);
  const isAsSaved = (key: keyof UserSettings) => {
    const level = Number(formData[key]);
    // A 0 from the service may mean that no limit is set.
    return level !== 0 && level === Number(saved?.[key]);
  };
  return {
    ...formData,
    ...(isAsSaved('predefined_mtm_sl') && { predefined_mtm_sl: null }),
    ...(isAsSaved('predefined_mtm_target') && { predefined_mtm_target: null }),
  };
};

const checked = (cache: QueryClient, formData: UserSettings) => ({
  formData,
  errors: validateSettingsForm(withoutSavedLimits(cache, formData), currentMtm(cache)),
});

/** Holds the settings that are being edited. Every change of them is checked at once. */
export const SettingStoreProvider = ({ children }: { children: ReactNode }) => {
  const cache = useQueryClient();
  const [edited, setEdited] = useState(() => checked(cache, {}));
  const setters = useMemo(
    (): Omit<SettingStore, 'formData' | 'errors'> => ({
      setFormData: (formData) => setEdited(checked(cache, formData)),
      setErrors: (errors) => setEdited(({ formData }) => ({ formData, errors })),
      handleChange: (key, value) =>
        setEdited(({ formData }) => checked(cache, { ...formData, [key]: value })),
    }),
    [cache],
  );
  return <SettingStoreContext value={{ ...edited, ...setters }}>{children}</SettingStoreContext>;
};
