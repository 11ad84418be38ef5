import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { type SubmitEvent, useState } from 'react';
import { useNavigate } from 'react-router';
import { useRefreshPrimaryBroker, useUpsertBroker } from '../execution/page';
import { useXtsAuthToken } from '../marketdata/page';
import { useWhenChanged } from '../model/page';
import { useUserProfile } from '../shell/account/page';
import { logInfo } from '../shell/logging/page';
import { AccountCard, AccountScreen, useEmailCode } from '../ui/page';
import { notifySaved } from './form/savedNotice';
import { useBrokerForm } from './form/useBrokerForm';
import { useFailureWatch } from './form/useFailureWatch';

/**
 * Leads a user on who has nothing to do here: to the check of the e-mail address, or to the dashboard. Answers whether
 * the address may still be unverified.
 */
const useLeadOn = (isLeaving: boolean): boolean => {
  const navigate = useNavigate();
  const { data: session } = useXtsAuthToken();
  const { data: user, isPending } = useUserProfile();
  const { sendCode } = useEmailCode();
  const unverified = user?.data.isEmailVerified === 0 ? user.data.email : undefined;
  useWhenChanged([user, session], () => {
    if (unverified) {
      sendCode(unverified).catch(console.error);
      navigate('/verify');
    } else if (session?.interactive_token && !isLeaving) navigate('/dashboard');
  });
  return isPending || Boolean(unverified);
};

/** Where a newcomer adds a first broker account. */
export const Home = () => {
  const navigate = useNavigate();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const { watched, supportDialog } = useFailureWatch();
  const { form, fields, isBusy, saveBrokerCredentials, otpDialog } = useBrokerForm(
    'setUp',
    watched(useUpsertBroker().mutateAsync),
  );
  // The dashboard's code may take a while to come, and a second save would make a second account.
  const [isSaved, setSaved] = useState(false);
  const mayBeUnverified = useLeadOn(isSaved);

  const save = (event: SubmitEvent) => {
    event.preventDefault();
    saveBrokerCredentials(form, (accounts) => {
      setSaved(true);
      refreshPrimaryBroker(accounts);
      navigate('/dashboard', { replace: true });
      notifySaved('Edited');
    });
  };
  const skip = () => {
    logInfo('User Action Skip Broker Form', {});
    navigate('/dashboard');
  };
  if (mayBeUnverified) return null;
  return (
    <AccountScreen>
      <AccountCard sx={{ maxWidth: 680 }}>
        <Stack component="form" noValidate onSubmit={save} sx={{ gap: 2.5 }}>
          <Typography component="h1" variant="h5">
            Add Broker Credentials
          </Typography>
          {fields}
          <Stack direction="row" sx={{ gap: 1.5, '& > *': { flex: 1 } }}>
            <Button type="submit" variant="contained" loading={isBusy || isSaved}>
              Save
            </Button>
            <Button variant="outlined" onClick={skip}>
              Skip
            </Button>
          </Stack>
        </Stack>
      </AccountCard>
      {otpDialog}
      {supportDialog}
    </AccountScreen>
  );
};
