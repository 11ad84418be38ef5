import { lazy, Suspense } from 'react';
import { useManualReconcile, useNoteForNextStart, useSafeExit, useWhatReloadCutOff } from '../../rules/page';
import { usePush } from '../../ui/page';
import { useAskedExit } from './pushes/useAskedExit';

const SafeExitErrorDialog = lazy(async () => ({
  default: (await import('../../brokers/page')).SafeExitErrorDialog,
}));

/**
 * Carries out what the positions window asks for the family accounts, and asks, on whatever screen, what is to become
 * of those whose safe exit has given up or been cut off by a reload.
 */
export const FamilyActions = () => {
  const { exitUnlessStopped, failedBrokers, handleManualRetry, handleManualCancel } = useSafeExit();
  useWhatReloadCutOff();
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
