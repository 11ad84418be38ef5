import Button from '@mui/material/Button';
import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { AccountCard, AccountScreen } from '../app/page';
import { xtsMarketSessionKey } from '../execution';
import { useCacheEntry } from '../model/page';
import { logInfo } from '../shell/logging/page';

/** Leads on; stands here until a first broker account can be added on it. */
export const Home = () => {
  const navigate = useNavigate();
  const { data: session } = useCacheEntry(xtsMarketSessionKey);
  const hasSession = Boolean(session?.interactive_token);

  useEffect(() => {
    if (hasSession) navigate('/dashboard');
  }, [hasSession, navigate]);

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
