import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { storedAccessToken } from '../../model';
import { deleteMtmDatabase, removeLocalStorageData } from '../../model/page';
import type { AccountBootstrapData } from '../../model/user/records';
import { type Credentials, failureSaying } from '../../shell/account';
import { useUserLogin } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { notifyFailure, useBusy, useEmailCode } from '../../ui/page';
import { seedSettings } from '../seedSettings';
import { forgetMtmLimits } from './mtmLimits';
import { useLeave } from './useLeave';
import { usePrimaryBrokerTokenStep } from './usePrimaryBrokerTokenStep';
import { useStartSession } from './useStartSession';

/** Logs the user in, at the brokers too, and leads on. `onAccepted` is called once e-mail and password are right. */
export const useLogin = (onAccepted: (credentials: Credentials) => void) => {
  const cache = useQueryClient();
  const [isLeaving, leaveFor] = useLeave();
  const { mutateAsync: askForLogin } = useUserLogin();
  const { sendCode } = useEmailCode();
  const { keepUser, applySettings, tradeOnPaper } = useStartSession();
  /** Why the last login has failed. The message stays on the screen where the user tries again. */
  const [refusal, setRefusal] = useState('');
  const { runPrimaryBrokerTokenStep, isLoggingInByCode, totpDialog } = usePrimaryBrokerTokenStep(
    leaveFor,
    setRefusal,
  );
  const [isBusy, run] = useBusy();

  const startSession = async (account: AccountBootstrapData, email: string) => {
    const { setting, user_data, brokercredentials, access_token = '' } = account;
    if (setting) {
      // The settings come first, because the choice of the primary account reads them.
      seedSettings(cache, setting);
      applySettings(setting);
    }
    keepUser(account, email);
    if (brokercredentials?.length) {
      if (!(await runPrimaryBrokerTokenStep(brokercredentials))) return;
    } else {
      enqueueSnackbar('Authentication successful.', { variant: 'success' });
      tradeOnPaper(access_token);
    }
    if (user_data?.email && user_data.isEmailVerified === 0) {
      await sendCode(email);
      leaveFor('/verify');
      return;
    }
    forgetMtmLimits();
    leaveFor('/dashboard');
  };

  const attempt = async (credentials: Credentials) => {
    const { email } = credentials;
    setRefusal('');
    logInfo(`User Action Login [User: ${email}]`, { email });
    let account: AccountBootstrapData;
    try {
      account = await askForLogin(credentials);
      if (!account?.access_token) throw failureSaying('The answer brought no session.');
    } catch (failure) {
      setRefusal(notifyFailure(failure, 'Authentication failed. '));
      return;
    }
    onAccepted(credentials);
    await startSession(account, email);
  };

  // The history on this computer may be another user's, so it is deleted.
  const logIn = (credentials: Credentials) => run(() => attempt(credentials).finally(deleteMtmDatabase));
  const isLoggingIn = isBusy || isLoggingInByCode || isLeaving;
  /**
   * Forgets the access token when the user leaves this screen. With it, a user who has called off his login at the
   * broker would pass for signed in, without sessions.
   */
  const giveUp = () => {
    if (!isLoggingIn) removeLocalStorageData(storedAccessToken);
  };
  return { logIn, giveUp, isBusy: isLoggingIn, refusal, totpDialog };
};
