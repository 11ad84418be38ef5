import {
  brokerRequests,
  catchErrors,
  connectGateway,
  fetchClient,
  remainingSubscriptionsEntry,
  subscriptionNoticeEntry,
} from '../../gateway';
import type { GatewayRequests } from '../../gateway/channels';
import { getStoredValue, setLocalStorageData } from '../../model/page';
import { ipcBridge } from '../bridge/page';
import { logError, logInfo } from '../logging/page';
import { withNewSession } from './newSessions';

export { forgetNewSessions, noteNewSession, ownId, withNewSession } from './newSessions';

/** Gives a page's gateway its own way to the outside. */
export const connectPageGateway = (): void =>
  connectGateway({
    http: fetchClient,
    log: (level, message, data) => (level === 'error' ? logError : logInfo)(message, data),
    reportSubscriptionLimit: noteSubscriptionLimit,
  });

/** Raises the notice that few XTS subscriptions are left, unless the user has closed it for good. */
export const noteSubscriptionLimit = (remaining: number): void => {
  if (getStoredValue(subscriptionNoticeEntry) === false) return;
  setLocalStorageData(subscriptionNoticeEntry, true);
  setLocalStorageData(remainingSubscriptionsEntry, remaining);
};

type Listener = (accountId: number, request: keyof GatewayRequests) => void;

const listeners = new Set<Listener>();

/** Calls the listener whenever an account's broker has answered a request of this page, even with a refusal. */
export const onAnswer = (listener: Listener): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** Tells the listeners in the background, so that no order waits for them. */
const tellWhenAnswered = async (
  accountId: number,
  request: keyof GatewayRequests,
  answer: Promise<unknown>,
): Promise<void> => {
  const isAnswered = await answer.then(
    () => true,
    (failure) => Boolean(catchErrors(failure).statusCode),
  );
  if (isAnswered) for (const listener of listeners) listener(accountId, request);
};

/** The call with the account's present session: it may have waited its turn since the account was read. */
const withPresentBroker = (call: Parameters<GatewayRequests[keyof GatewayRequests]>[0]) =>
  'broker' in call ? { ...call, broker: withNewSession(call.broker) } : call;

/** Asks a broker: in the desktop program through the main process, else from the page itself. */
export const askBroker = async <Name extends keyof GatewayRequests>(
  name: Name,
  ...asked: Parameters<GatewayRequests[Name]>
): Promise<ReturnType<GatewayRequests[Name]>> => {
  const bridge = ipcBridge();
  const values = asked.map(withPresentBroker) as typeof asked;
  const [call] = values;
  const answer = bridge ? bridge.invoke(name, ...values) : brokerRequests[name](...values);
  if (listeners.size > 0 && 'broker' in call)
    void tellWhenAnswered(call.broker.id, name, Promise.resolve(answer));
  return answer;
};
