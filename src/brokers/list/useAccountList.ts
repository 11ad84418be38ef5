import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useRef, useState } from 'react';
import { useBrokerCredential } from '../../execution/page';
import { inUserOrder, primaryOf, userSettingsKey } from '../../model';
import { useUpsertSettings, useUserSettings } from '../../shell/account/page';
import { asSaved } from '../savedAccounts';

export const notifyOperationFailed = (): void => {
  enqueueSnackbar('Operation Failed', { variant: 'error' });
};

/** The user's accounts in the user's order. A new order shows at once, while it is saved. */
export const useAccountList = () => {
  const cache = useQueryClient();
  const { data: listed } = useBrokerCredential();
  const { data: settings } = useUserSettings();
  const { mutateAsync: saveSettings } = useUpsertSettings();
  const [unsavedSorting, setUnsavedSorting] = useState<string>();
  const lastSave = useRef(Promise.resolve());

  const saved = (listed?.data ?? []).map(asSaved);
  const accounts = inUserOrder(saved, unsavedSorting ? { broker_sorting: unsavedSorting } : settings);

  const saveSorting = async (broker_sorting: string) => {
    try {
      cache.setQueryData(userSettingsKey, await saveSettings({ broker_sorting }));
    } catch {
      notifyOperationFailed();
    }
    setUnsavedSorting((shown) => (shown === broker_sorting ? undefined : shown));
  };

  const handleBrokerReorder = (from: number, to: number) => {
    const ids = accounts.map(({ id }) => id);
    ids.splice(to, 0, ...ids.splice(from, 1));
    const sorting = JSON.stringify(ids);
    setUnsavedSorting(sorting);
    // Saved one after the other, or an earlier sorting could be the one that stays.
    lastSave.current = lastSave.current.then(() => saveSorting(sorting));
  };
  return { accounts, primary: primaryOf(saved), handleBrokerReorder };
};
