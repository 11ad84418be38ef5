import { useQueryClient } from '@tanstack/react-query';
import { lazy, Suspense, useEffect, useEffectEvent } from 'react';
import { isSessionUnsaved, useRefreshPrimaryBroker } from '../../execution/page';
import { brokerAccountsKey } from '../../model';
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

/** Takes up the sessions for which the start of the page has not waited. */
const useLateLogins = (): void => {
  const cache = useQueryClient();
  const logIn = useLogInAccount();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const takeUp = useEffectEvent(() => {
    const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
    // Some sessions may have come while the screens were loading.
    refreshPrimaryBroker(accounts);
    for (const account of accounts.filter(isSessionUnsaved)) void logIn(account);
  });
  useEffect(() => takeUp(), []);
};

/**
 * Carries out what the positions window asks for the family accounts. If a safe exit has given up, or a reload has cut
 * it off, asks the trader what to do with the account, whatever screen he is on.
 */
export const FamilyActions = () => {
  const { exitUnlessStopped, failedBrokers, handleManualRetry, handleManualCancel } = useSafeExit();
  useWhatReloadCutOff();
  useLateLogins();
  useNoteForNextStart();
  usePush('auto-reconcile', useManualReconcile().reconcile);
  useAskedExit(exitUnlessStopped, failedBrokers);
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
