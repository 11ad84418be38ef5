import { Suspense } from 'react';
import { useSafeExit } from '../../rules/page';
import { SafeExitErrorDialog } from './screens';

/** Asks, on whatever screen, what is to become of the accounts whose safe exit has given up. */
export const FailedExits = () => {
  const { failedBrokers, handleManualRetry, handleManualCancel } = useSafeExit();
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
