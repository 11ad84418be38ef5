import CloudOff from '@mui/icons-material/CloudOff';
import HourglassTop from '@mui/icons-material/HourglassTop';
import Button from '@mui/material/Button';
import { useEffect, useEffectEvent, useState } from 'react';
import { ErrorBoundary } from './guards/ErrorBoundary';
import { FullPageMessage } from './guards/FullPageMessage';

const RETRY_AFTER_MS = 5000;

interface ServiceUnreachableProps {
  onRetry: () => Promise<void>;
  onSignInAgain: () => void;
}

/**
 * Takes the place of every screen while nobody knows the user's accounts. The screens would take the user for a paper
 * trader, and delete the rules of the real accounts.
 */
export const ServiceUnreachable = ({ onRetry, onSignInAgain }: ServiceUnreachableProps) => {
  const [isRetrying, setIsRetrying] = useState(false);
  const retry = async () => {
    setIsRetrying(true);
    await onRetry();
    setIsRetrying(false);
  };
  // A try that fails at once may never be drawn, so the next one must not depend on what is drawn.
  const retryByItself = useEffectEvent(() => {
    if (!isRetrying) void retry();
  });
  useEffect(() => {
    const timer = setInterval(() => retryByItself(), RETRY_AFTER_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <ErrorBoundary>
      <FullPageMessage
        mark={<CloudOff fontSize="inherit" />}
        title="The account service cannot be reached"
        text="Stop losses and limits cannot act until it answers; it is asked every few seconds. Your sign-in and your rules are still here. Signing in again deletes the rules, stop losses and targets that are stored on this computer."
      >
        <Button variant="outlined" onClick={onSignInAgain}>
          Sign in again
        </Button>
        <Button variant="contained" loading={isRetrying} onClick={retry}>
          Retry
        </Button>
      </FullPageMessage>
    </ErrorBoundary>
  );
};

/** Shown when a start takes long: the former sessions may have ended, and the new ones are not there yet. */
export const SlowStart = () => (
  <ErrorBoundary>
    <FullPageMessage
      mark={<HourglassTop fontSize="inherit" />}
      title="Your accounts are being opened"
      text="Stop losses and limits cannot act until the account service and your brokers have answered."
    />
  </ErrorBoundary>
);
