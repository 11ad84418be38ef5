import Button from '@mui/material/Button';
import { useEffect, useEffectEvent } from 'react';
import { useNavigate } from 'react-router';
import { type UserProfile, userDataKey, xtsMarketSessionKey } from '../model';
import { useCacheEntry } from '../model/page';
import { logInfo } from '../shell/logging/page';
import { AccountCard, AccountScreen, useEmailCode } from '../ui/page';

/** Leads on; stands here until a first broker account can be added on it. */
export const Home = () => {
  const navigate = useNavigate();
  const { data: session } = useCacheEntry(xtsMarketSessionKey);
  const { data: user } = useCacheEntry(userDataKey);
  const { sendCode } = useEmailCode();

  const leadOn = useEffectEvent((profile?: UserProfile, token?: string) => {
    if (profile?.email && profile.isEmailVerified === 0) {
      sendCode(profile.email).catch(console.error);
      navigate('/verify');
    } else if (token) navigate('/dashboard');
  });
  useEffect(() => leadOn(user?.data, session?.interactive_token), [user, session]);

  const skip = () => {
    logInfo('User Action Skip Broker Form');
    navigate('/dashboard');
  };
  return (
    <AccountScreen>
      <AccountCard sx={{ maxWidth: 450 }}>
        Adding broker accounts is not built yet.
        <Button variant="contained" onClick={skip}>
          Skip
        </Button>
      </AccountCard>
    </AccountScreen>
  );
};
