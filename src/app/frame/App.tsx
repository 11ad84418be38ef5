import Tab from '@mui/icons-material/Tab';
import Box from '@mui/material/Box';
import CssBaseline from '@mui/material/CssBaseline';
import { QueryClientProvider } from '@tanstack/react-query';
import { Suspense, useEffect, useEffectEvent, useState } from 'react';
import { useLocation } from 'react-router';
import {
  createQueryCache,
  getUserData,
  setupIndexMetricsPersistenceInterval,
  setupMtmPersistenceInterval,
} from '../../model/page';
import { inDesktop, ipcBridge } from '../../shell/bridge/page';
import { showNoticesOfLastPage } from '../../ui/page';
import { useLoading } from '../overlays';
import { keepReferralCode } from '../referralCode';
import { AppRoutes } from './AppRoutes';
import { ContextProviders } from './ContextProviders';
import { FloatingCommunityButton } from './footer/FloatingCommunityButton';
import { Footer } from './footer/Footer';
import { FullPageMessage } from './guards/FullPageMessage';
import { TimeSyncGateManager } from './guards/TimeSyncGate';
import { ModeNotice } from './ModeNotice';
import { becomeOnlyPage } from './onlyPage';
import { DownloadProgressModal } from './pushes/DownloadProgressModal';
import { ServiceUnreachable, SlowStart } from './ServiceUnreachable';
import { FamilyActions } from './screens';
import { forgetUser, loadAccount, type StartupOutcome } from './startupLoad';
import { AppNav } from './topBar/AppNav';

const queryClient = createQueryCache();

const SLOW_AFTER_MS = 4000;

const openElsewhere = (
  <FullPageMessage
    mark={<Tab fontSize="inherit" />}
    title="Pavona is open in another tab"
    text="Stop losses and rules act there. Two tabs would carry out each of them twice, so this one waits: close the other to go on here."
  />
);

/** The pages on which nobody trades yet, without top bar and footer. */
const ACCOUNT_PAGES = ['/login', '/register', '/forget-password', '/verify', '/'];

export const App = () => {
  const { pathname } = useLocation();
  const [startup, setStartup] = useState<'loading' | 'slow' | 'elsewhere' | StartupOutcome>('loading');
  const [resetKey, setResetKey] = useState(0);
  const { appendLoading, removeLoading } = useLoading();
  const { access_token } = getUserData();

  const uncover = () => {
    ipcBridge()?.send('removeLoading');
    removeLoading();
  };

  const load = async () => {
    const late = setTimeout(() => {
      uncover();
      setStartup((present) => (present === 'loading' ? 'slow' : present));
    }, SLOW_AFTER_MS);
    const outcome = await loadAccount(queryClient);
    clearTimeout(late);
    uncover();
    setStartup(outcome);
  };

  const runStartupPreload = () => {
    setStartup('loading');
    return load();
  };

  const start = useEffectEvent(() => {
    appendLoading();
    void becomeOnlyPage(() => setStartup('elsewhere')).then(runStartupPreload);
    const stopFlushes = [
      setupMtmPersistenceInterval(queryClient),
      setupIndexMetricsPersistenceInterval(queryClient),
    ];
    try {
      keepReferralCode(location.search);
    } catch (failure) {
      console.error('Error initializing referral tracking:', failure);
    }
    return () => {
      for (const stop of stopFlushes) stop();
    };
  });
  useEffect(() => start(), []);
  useEffect(() => {
    if (startup === 'signedOut') showNoticesOfLastPage();
  }, [startup]);

  if (startup === 'loading') return null;
  if (startup === 'elsewhere')
    return <QueryClientProvider client={queryClient}>{openElsewhere}</QueryClientProvider>;
  if (startup === 'slow')
    return (
      <QueryClientProvider client={queryClient}>
        <SlowStart />
      </QueryClientProvider>
    );
  if (startup === 'unreachable') {
    const signInAgain = () => {
      forgetUser(queryClient);
      // The reload also ends a retry that is under way, which would bring the user back.
      location.reload();
    };
    return (
      <QueryClientProvider client={queryClient}>
        <ServiceUnreachable onRetry={load} onSignInAgain={signInAgain} />
      </QueryClientProvider>
    );
  }

  const isAccountPage = ACCOUNT_PAGES.includes(pathname);
  return (
    <QueryClientProvider client={queryClient}>
      <ContextProviders resetKey={resetKey}>
        <CssBaseline />
        <Box sx={{ display: 'flex', flexDirection: 'column', minHeight: '100vh' }}>
          {!isAccountPage && !pathname.includes('not-allowed') && <AppNav setContextResetKey={setResetKey} />}
          <Suspense>
            {/* `FamilyActions` comes first: nothing may trade until it goes on with what the last page has left. */}
            {access_token && <FamilyActions />}
            <AppRoutes accessToken={access_token} restoredSessions={startup === 'restored'} />
          </Suspense>
          <ModeNotice />
          {inDesktop() && (
            <>
              <DownloadProgressModal preloadAPI={runStartupPreload} />
              <TimeSyncGateManager />
            </>
          )}
          {pathname === '/dashboard' && <FloatingCommunityButton />}
          {!isAccountPage && <Footer />}
        </Box>
      </ContextProviders>
    </QueryClientProvider>
  );
};
