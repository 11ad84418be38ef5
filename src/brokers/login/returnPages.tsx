import CircularProgress from '@mui/material/CircularProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useState } from 'react';
import { useLocation, useNavigate, useSearchParams } from 'react-router';
import { useUpsertBroker } from '../../execution/page';
import type { WebServer } from '../../gateway';
import { useWhenChanged } from '../../model/page';
import { InstallerButtons, tellAfterReload } from '../../ui/page';
import { NO_TOKEN, reasonOf } from '../replies';
import { leftPage } from './loginSteps';
import { finishKambala, finishWithState } from './returns';
import { useWebLogins } from './webLogins';

const COUNTDOWN_SECONDS = 10;

/** The exchanges by their codes. Each code buys one session, however often its page is drawn. */
const exchanges = new Map<string, Promise<void>>();

interface ReturnPageProps {
  server: WebServer;
  code: string | null;
  /** Answers the token with which the desktop program signs in. */
  finish: (code: string) => Promise<string>;
}

/** Opens the desktop program, unless the trader returns to a page of this tab: the two would trade everything twice. */
const openDesktop = (token: string): void => {
  if (!leftPage()) location.assign(`pavona://open?access_token=${encodeURIComponent(token)}`);
};

const tellFailure = (failure: unknown, server: WebServer): void => {
  const reason = reasonOf(failure) || NO_TOKEN;
  const options = { variant: 'error', brokerId: server } as const;
  if (leftPage()) tellAfterReload(`${server}: ${reason}`, { ...options, persist: true });
  else enqueueSnackbar(reason, options);
};

const exchangeOnce = (code: string, { server, finish }: ReturnPageProps): Promise<void> => {
  const exchange =
    exchanges.get(code) ?? finish(code).then(openDesktop, (failure) => tellFailure(failure, server));
  exchanges.set(code, exchange);
  return exchange;
};

const Countdown = () => {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const [seconds, setSeconds] = useState(COUNTDOWN_SECONDS);
  useEffect(() => {
    const timer = setInterval(() => setSeconds((left) => Math.max(left - 1, 0)), 1000);
    return () => clearInterval(timer);
  }, []);
  useWhenChanged([seconds], () => {
    if (seconds > 0) return;
    // Takes the code out of the browser's history.
    navigate(pathname, { replace: true });
    location.assign('about:blank');
    window.close();
  });
  return (
    seconds > 0 && (
      <Typography color="textSecondary">
        This window will automatically close in {seconds} seconds...
      </Typography>
    )
  );
};

const ReturnPage = (props: ReturnPageProps) => {
  const { code } = props;
  const [isWaiting, setWaiting] = useState(true);
  useWhenChanged([code], () => {
    const exchange = code ? exchangeOnce(code, props) : Promise.resolve();
    const page = leftPage();
    void exchange.then(() => (page ? location.replace(page) : setWaiting(false)));
  });
  return (
    <Stack
      component="main"
      sx={{
        minHeight: '100vh',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 2,
        p: 3,
        textAlign: 'center',
      }}
    >
      {isWaiting ? (
        <CircularProgress aria-label="Please wait" />
      ) : (
        <>
          <Countdown />
          <Typography component="h1" variant="h5">
            Couldn't open Pavona automatically
          </Typography>
          <Typography>Please download and install Pavona to continue with your authentication</Typography>
          <InstallerButtons windows="Download for Windows" macOS="Download for macOS" />
        </>
      )}
    </Stack>
  );
};

const parameters = {
  Upstox: { code: 'code', state: 'state' },
  Zerodha: { code: 'request_token', state: 'user_params' },
};

const ReturnWithState = ({ server }: { server: keyof typeof parameters }) => {
  const [query] = useSearchParams();
  const logins = useWebLogins(useUpsertBroker().mutateAsync);
  const names = parameters[server];
  const finish = (code: string) => finishWithState(server, code, query.get(names.state), logins[server]);
  return <ReturnPage server={server} code={query.get(names.code)} finish={finish} />;
};

export const UpstoxRedirect = () => <ReturnWithState server="Upstox" />;
export const ZerodhaRedirect = () => <ReturnWithState server="Zerodha" />;

export const KambalaRedirect = () => {
  const [query] = useSearchParams();
  const { mutateAsync: saveAccount } = useUpsertBroker();
  return (
    <ReturnPage
      server="Kambala"
      code={query.get('code')}
      finish={(code) => finishKambala(code, saveAccount)}
    />
  );
};
