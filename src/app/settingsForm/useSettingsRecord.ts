import { useIsMutating, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent, useRef } from 'react';
import { setting } from '../../model';
import { useWhenChanged } from '../../model/page';
import { settingsFormMutationKey, userSettingsKey } from '../../model/user/keys';
import type { UserSettings } from '../../model/user/records';
import { clearMtmLimit, endingText, seedMtmLimitFromSettings, useEndingQuestion } from '../../rules/page';
import { useResetSettings } from '../../rulescreens/page';
import { upsertUserSettings, useAction, useUserSettings } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { notifyFailure, useBusy, useThemeContext } from '../../ui/page';
import { useSettingStoreContext } from '../settingStore';
import { intervalWarning, reloadNotices } from './intervalWarning';
import { applyMtmLimits, withShownLimits } from './mtmLimitEntries';
import { settingsPayload } from './settingsPayload';

const changesBetween = (before: UserSettings, after: UserSettings): UserSettings =>
  Object.fromEntries(
    Object.entries(after).filter(([key, value]) => value !== before[key as keyof UserSettings]),
  );

/** Brings the user's settings from the account service into the form, and back. */
export const useSettingsRecord = () => {
  const cache = useQueryClient();
  const { data: settings, dataUpdatedAt, isError, isFetching, refetch } = useUserSettings();
  const { mutateAsync: upsertSettings } = useAction(settingsFormMutationKey, upsertUserSettings);
  const isUnderWay = useIsMutating({ mutationKey: settingsFormMutationKey }) > 0;
  const { mutateAsync: resetSettings } = useResetSettings();
  const { formData, errors, setFormData } = useSettingStoreContext()!;
  const { themeMode, setThemeMode } = useThemeContext();
  const [isSaving, runSave] = useBusy();
  const [isResetting, runReset] = useBusy();
  const { mayEnd, question } = useEndingQuestion();

  /** The settings as they were loaded. Whatever differs from them in the form is an edit. */
  const loaded = useRef<UserSettings>({});

  /** Loads settings into the form, but keeps what was typed: each step of a trailed stop loss changes them. */
  const load = useEffectEvent((record: UserSettings) => {
    seedMtmLimitFromSettings(cache, 'SL', record);
    seedMtmLimitFromSettings(cache, 'Target', record);
    const edits = changesBetween(loaded.current, formData);
    loaded.current = withShownLimits(cache, record);
    const shown = { ...loaded.current, ...edits };
    setThemeMode(setting(shown, 'theme_mode'));
    setFormData(shown);
  });
  // An answer that changes nothing is loaded as well.
  useWhenChanged([settings, dataUpdatedAt], () => {
    if (settings) load(settings);
  });

  const tellOfUnsaved = useEffectEvent(() => {
    // A value that the user has put back may be a text in place of the number, or a 0 in place of nothing.
    const shown = (record: UserSettings, key: string) => String(record[key as keyof UserSettings] || '');
    const isEdited = Object.keys(formData).some((key) => shown(formData, key) !== shown(loaded.current, key));
    if (!isEdited || isSaving) return;
    enqueueSnackbar('Your changes to the settings are not saved', { variant: 'warning' });
  });
  useEffect(() => () => tellOfUnsaved(), []);

  const tellOfReload = (edited: UserSettings) => {
    for (const notice of reloadNotices(settings ?? {}, edited))
      enqueueSnackbar(notice, { variant: 'warning', persist: true });
  };

  const handleSaveSettings = async () => {
    if (Object.values(errors).some(Boolean)) {
      enqueueSnackbar('Please fix validation errors before saving', { variant: 'error' });
      return;
    }
    const payload = settingsPayload(formData, themeMode);
    const text = intervalWarning(cache, settings ?? {}, payload);
    if (!(await mayEnd({ title: 'Save another strike interval?', confirmLabel: 'Save', text }))) return;
    applyMtmLimits(cache, loaded.current, formData);
    logInfo('User Action Save Settings', payload);
    try {
      const saved = await upsertSettings(payload);
      loaded.current = formData;
      cache.setQueryData(userSettingsKey, saved);
      enqueueSnackbar('Settings saved successfully', { variant: 'success' });
      tellOfReload(payload);
    } catch (failure) {
      notifyFailure(failure, 'Save failed: ');
    }
  };

  const handleResetSettings = async () => {
    const text = `${endingText(cache, ['mtmLimits'])} ${intervalWarning(cache, settings ?? {}, {})}`.trim();
    if (!(await mayEnd({ title: 'Reset the settings?', confirmLabel: 'Reset', text }))) return;
    try {
      await resetSettings();
    } catch (failure) {
      notifyFailure(failure, 'Reset failed: ');
      return;
    }
    clearMtmLimit(cache, 'SL');
    clearMtmLimit(cache, 'Target');
    logInfo('User Action Reset Settings');
    loaded.current = {};
    setFormData({});
    // The cache must go on saying whether trading is on paper, or orders would go live until the new settings are here.
    cache.setQueryData(userSettingsKey, { isPaperMode: settings?.isPaperMode, theme_mode: themeMode });
    void refetch();
    enqueueSnackbar('Settings reset to default', { variant: 'info' });
    tellOfReload({});
  };

  return {
    isError,
    isFetching,
    refetch,
    // This form does not show yet what one that was closed before is still saving, and would undo it.
    isSaving: isSaving || isUnderWay,
    save: () => runSave(handleSaveSettings),
    isResetting,
    reset: () => runReset(handleResetSettings),
    question,
  };
};
