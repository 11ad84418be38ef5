import Button from '@mui/material/Button';
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { Component, type ReactNode } from 'react';
import { failedBrokersKey } from '../../../execution';
import { maskSecrets } from '../../../gateway';
import { renewLines, useStandingNotice } from '../../../marketdata/page';
import { accountLabel } from '../../../model';
import { useCacheEntry } from '../../../model/page';
import { userDataKey } from '../../../model/user/keys';
import { logError } from '../../../shell/logging/page';
import { FullPageMessage } from './FullPageMessage';
import { startAgain } from './startAgain';

const refreshButton = (
  <Button variant="contained" onClick={() => location.reload()}>
    Refresh Page
  </Button>
);

const offlineScreen = (
  <FullPageMessage
    mark="📶❌"
    title="No Internet Connection"
    text="Please check your internet and try again. Until it is back no stop loss, limit or rule acts. Then this page goes on by itself; a refresh ends price rules and timed exits."
  >
    {refreshButton}
  </FullPageMessage>
);

const ERROR_TEXT =
  'We encountered an error. Please try refreshing the page. Until then stop losses, limits and rules go on beneath this message. A refresh ends price rules and timed exits, and cuts off exits that are under way.';

/** Repeats the standing notices and the question about failed exits, which this screen covers, maybe for long. */
const ErrorScreen = () => {
  const { data: failed = [] } = useCacheEntry(failedBrokersKey);
  const accounts = failed.map(({ broker }) => accountLabel(broker)).join(', ');
  const question =
    accounts && `${accounts} may still hold positions. After a refresh you can retry the exit.`;
  return (
    <FullPageMessage
      mark="⚠️"
      title="Oops! Something went wrong."
      text={[ERROR_TEXT, question, useStandingNotice()].filter(Boolean).join('\n\n')}
    >
      {refreshButton}
    </FullPageMessage>
  );
};

interface GuardProps {
  cache: QueryClient;
  children: ReactNode;
}

interface GuardState {
  isOffline: boolean;
  hasSeenError: boolean;
  /** A part of the page could not be drawn, and React has taken all of it away. */
  isBroken: boolean;
}

class Guard extends Component<GuardProps, GuardState> {
  override state = { isOffline: !navigator.onLine, hasSeenError: false, isBroken: false };

  static getDerivedStateFromError = () => ({ isBroken: true });

  override componentDidMount() {
    addEventListener('error', this.onError);
    addEventListener('unhandledrejection', this.onRejection);
    addEventListener('offline', this.onOffline);
    addEventListener('online', this.onOnline);
  }

  override componentWillUnmount() {
    removeEventListener('error', this.onError);
    removeEventListener('unhandledrejection', this.onRejection);
    removeEventListener('offline', this.onOffline);
    removeEventListener('online', this.onOnline);
  }

  /** The window's own "error" event does not tell of errors that a component throws while it is drawn. */
  override componentDidCatch(error: unknown) {
    this.report(error, 'Unknown Error');
    startAgain();
  }

  get profile() {
    return this.props.cache.getQueryData(userDataKey)?.data;
  }

  report(failure: unknown, otherwise: string, record: unknown = failure) {
    const { status, message } = Object(failure) as { status?: unknown; message?: unknown };
    const what = maskSecrets(String(message || otherwise));
    logError(
      `${status || 'Unknown Status'} User ${this.profile?.email ?? ''} Encountered ${what}`,
      record instanceof Object ? record : { message: record },
    );
  }

  onError = ({ error, message, filename, lineno }: ErrorEvent) => {
    // With this message the browser says that it measures again in the next frame. Nothing has failed.
    if (message.startsWith('ResizeObserver loop')) return;
    this.setState({ hasSeenError: true });
    this.report(error, message || 'Unknown Error', error ?? { message, filename, lineno });
    console.error(error ?? message);
  };

  onRejection = (event: PromiseRejectionEvent) => {
    const { reason } = event;
    this.report(reason, String(reason ?? '') || 'Unknown Error');
    console.error('Unhandled promise rejection:', reason);
    event.preventDefault();
  };

  onOffline = () => {
    this.setState({ isOffline: true });
    logError(`User went Offline ${this.profile?.email ?? ''}`, this.profile ?? {});
  };

  onOnline = () => {
    this.setState({ isOffline: false });
    renewLines();
  };

  override render() {
    const { isOffline, hasSeenError, isBroken } = this.state;
    if (isBroken) return null;
    // Stop losses act in the page beneath the message, so the page stays.
    return (
      <>
        {this.props.children}
        {isOffline ? offlineScreen : hasSeenError && <ErrorScreen />}
      </>
    );
  }
}

/** Logs what fails unnoticed, and covers the page after an uncaught error and while the network is down. */
export const ErrorBoundary = ({ children }: { children: ReactNode }) => (
  <Guard cache={useQueryClient()}>{children}</Guard>
);
