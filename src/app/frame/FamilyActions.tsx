import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { lazy, Suspense, useEffect, useEffectEvent } from 'react';
import { isSessionUnsaved } from '../../execution/page';
import { accountLabel, brokerAccountsKey } from '../../model';
import {
  useLogInAccount,
  useManualReconcile,
  useNoteForNextStart,
  useSafeExit,
  useWhatReloadCutOff,
} from '../../rules/page';
import { usePush } from '../../ui/page';
import { useAskedExit } from './pushes/useAskedExit';

const SafeExitErrorDialog = lazy(async () => ({
  default: (await import('../../brokers/page')).SafeExitErrorDialog,
}));

/** Takes up the sessions for which the page has not waited. */
const useLateLogins = (): void => {
  const cache = useQueryClient();
  const logIn = useLogInAccount();
  const takeUp = useEffectEvent(() => {
    const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
    for (const account of accounts.filter(isSessionUnsaved))
      logIn(account).catch((failure: Error) => {
        const notice = `Not logged in since the page was loaded. Generate its token: ${failure.message}`;
        // Other accounts may have to say the same.
        const key = `${account.id} ${notice}`;
        enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(account), key });
      });
  });
  useEffect(() => takeUp(), []);
};

/**
 * Carries out what the positions window asks for the family accounts, and asks, on whatever screen, what is to become
 * of those whose safe exit has given up or been cut off by a reload.
 */
export const FamilyActions = () => {
  const { exitUnlessStopped, failedBrokers, handleManualRetry, handleManualCancel } = useSafeExit();
  useWhatReloadCutOff();
  useLateLogins();
  useNoteForNextStart();
  usePush('auto-reconcile', useManualReconcile().reconcile);
  useAskedExit(exitUnlessStopped);
  if (failedBrokers.length === 0) return null;
  return (
    <Suspense>
      <SafeExitErrorDialog
        failedBrokers={failedBrokers}
        onRetry={handleManualRetry}
        onCancel={handleManualCancel}
      />
    </Suspense>
  );
};
