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
import { CredentialFields } from './form/CredentialFields';
import { notifySaved } from './form/savedNotice';
import { useBrokerForm } from './form/useBrokerForm';
import { useFailureWatch } from './form/useFailureWatch';

/** Whoever has no business here goes on: to the check of the e-mail address, or to the dashboard. */
const useLeadOn = (isLeaving: boolean): void => {
  const navigate = useNavigate();
  const { data: session } = useXtsAuthToken();
  const { data: user } = useUserProfile();
  const { sendCode } = useEmailCode();
  useWhenChanged([user, session], () => {
    if (user?.data.email && user.data.isEmailVerified === 0) {
      sendCode(user.data.email).catch(console.error);
      navigate('/verify');
    } else if (session?.interactive_token && !isLeaving) navigate('/dashboard');
  });
};

/** Where a newcomer adds a first broker account. */
export const Home = () => {
  const navigate = useNavigate();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const { watched, supportDialog } = useFailureWatch();
  const { form, setForm, errors, isBusy, saveBrokerCredentials, otpDialog } = useBrokerForm(
    'setUp',
    watched(useUpsertBroker().mutateAsync),
  );
  // The dashboard's code may take a while to come, and a second save would make a second account.
  const [isSaved, setSaved] = useState(false);
  useLeadOn(isSaved);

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
  return (
    <AccountScreen>
      <AccountCard sx={{ maxWidth: 680 }}>
        <Stack component="form" noValidate onSubmit={save} sx={{ gap: 2.5 }}>
          <Typography component="h1" variant="h5">
            Add Broker Credentials
          </Typography>
          <CredentialFields place="setUp" form={form} errors={errors} onChange={setForm} />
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
