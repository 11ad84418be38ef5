import MarkEmailRead from '@mui/icons-material/MarkEmailRead';
import Button from '@mui/material/Button';
import Link from '@mui/material/Link';
import Stack from '@mui/material/Stack';
import { useQueryClient } from '@tanstack/react-query';
import { type SubmitEvent, useState } from 'react';
import { useUserProfile, useVerifyOtp } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { CodeInput, notifyFailure, useBusy, useEmailCode } from '../../ui/page';
import { forgetUser } from '../frame/startupLoad';
import { AccountFrame } from './AccountFrame';
import { CodeSentTo } from './CodeSentTo';
import { useLeave } from './useLeave';

/** Asks a signed-in user for the code that went to the e-mail address. */
export const EmailVerify = () => {
  const cache = useQueryClient();
  const { data: profile, refetch } = useUserProfile();
  const { mutateAsync: verifyOtp } = useVerifyOtp();
  const { sendCode } = useEmailCode();
  const [isBusy, run] = useBusy();
  const [isLeaving, leaveFor] = useLeave();
  const [otp, setOtp] = useState('');
  const email = profile?.data.email ?? '';

  const verify = async () => {
    logInfo('User Action Email Verify Otp', { email });
    try {
      await verifyOtp({ email, otp });
      await refetch({ throwOnError: true });
      leaveFor('/');
    } catch (failure) {
      notifyFailure(failure);
    }
  };
  const handleSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    if (email && otp) void run(verify);
  };
  const logOut = () => {
    forgetUser(cache);
    leaveFor('/');
    location.reload();
  };

  return (
    <AccountFrame
      mark={<MarkEmailRead aria-hidden sx={{ fontSize: 48, color: 'text.secondary' }} />}
      title="Verify Email"
      subtitle={<CodeSentTo email={email} />}
    >
      <Stack component="form" onSubmit={handleSubmit} sx={{ gap: 2 }}>
        <CodeInput label="Verification code" value={otp} onChange={setOtp} />
        <Button type="submit" variant="contained" loading={isBusy || isLeaving}>
          Verify
        </Button>
        <Stack direction="row" sx={{ justifyContent: 'center', gap: 1 }}>
          Not receive email?
          <Link
            component="button"
            type="button"
            disabled={isBusy}
            onClick={() => void run(() => sendCode(email))}
          >
            Resend
          </Link>
        </Stack>
        <Button variant="outlined" onClick={logOut}>
          Logout
        </Button>
      </Stack>
    </AccountFrame>
  );
};
