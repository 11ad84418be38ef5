import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent } from 'react';
import { clearMtmLimit } from '../../rules/page';
import { useResetSettings } from '../../rulescreens/page';
import { useUpsertSettings, useUserSettings } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { userSettingsKey } from '../keys';
import type { UserSettings } from '../records';
import { useSettingStoreContext } from '../settingStore';
import { notifyFailure } from '../signin/notifyFailure';
import { useBusy } from '../signin/useBusy';
import { useThemeContext } from '../theme/ThemeProviderWithContext';
import { setting } from '../userSettings';
import { applyMtmLimits, seedMtmLimitFromSettings } from './mtmLimitEntries';
import { settingsPayload } from './settingsPayload';

/** Brings the user's settings from the account service into the form, and back. */
export const useSettingsRecord = () => {
  const cache = useQueryClient();
  const { data: settings, isError, isFetching, refetch } = useUserSettings();
  const { mutateAsync: upsertSettings } = useUpsertSettings();
  const { mutateAsync: resetSettings } = useResetSettings();
  const { formData, errors, setFormData } = useSettingStoreContext()!;
  const { themeMode, setThemeMode } = useThemeContext();
  const [isSaving, runSave] = useBusy();
  const [isResetting, runReset] = useBusy();

  const load = (record: UserSettings) => {
    setThemeMode(setting(record, 'theme_mode'));
    setFormData(record);
    seedMtmLimitFromSettings(cache, 'SL', record);
    seedMtmLimitFromSettings(cache, 'Target', record);
  };
  const onRecord = useEffectEvent(load);
  useEffect(() => {
    if (settings) onRecord(settings);
  }, [settings]);

  const handleSaveSettings = async () => {
    if (Object.values(errors).some(Boolean)) {
      enqueueSnackbar('Please fix validation errors before saving', { variant: 'error' });
      return;
    }
    const payload = settingsPayload(formData, themeMode);
    applyMtmLimits(cache, settings ?? {}, payload);
    logInfo('User Action Save Settings', payload);
    try {
      const saved = await upsertSettings(payload);
      cache.setQueryData(userSettingsKey, saved);
      load(saved);
      enqueueSnackbar('Settings saved successfully', { variant: 'success' });
    } catch (failure) {
      notifyFailure(failure, 'Save failed: ');
    }
  };

  const handleResetSettings = async () => {
    try {
      await resetSettings();
    } catch (failure) {
      notifyFailure(failure, 'Reset failed: ');
      return;
    }
    clearMtmLimit(cache, 'SL');
    clearMtmLimit(cache, 'Target');
    logInfo('User Action Reset Settings');
    // Without a word on paper trading, orders would go live until the new settings are here.
    cache.setQueryData(userSettingsKey, { isPaperMode: settings?.isPaperMode, theme_mode: themeMode });
    void refetch();
    enqueueSnackbar('Settings reset to default', { variant: 'info' });
  };

  return {
    isError,
    isFetching,
    refetch,
    isSaving,
    save: () => runSave(handleSaveSettings),
    isResetting,
    reset: () => runReset(handleResetSettings),
  };
};
