import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useMemo, useState } from 'react';
import { mtmKey } from '../../execution';
import { primaryBrokerKey } from '../../model';
import type { UserSettings } from '../../model/user/records';
import { type SettingStore, SettingStoreContext } from '../settingStore';
import { validateSettingsForm } from './validateSettingsForm';

/** Of the account that the limits guard: the primary one, and in paper mode the paper account. */
const currentMtm = (cache: QueryClient): number => {
  const primary = cache.getQueryData(primaryBrokerKey);
  return Number(primary && cache.getQueryData(mtmKey(primary.id))?.data) || 0;
};

const checked = (cache: QueryClient, formData: UserSettings) => ({
  formData,
  errors: validateSettingsForm(formData, currentMtm(cache)),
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
