import { now } from '../model/clock';
import { BrokersAlias } from '../model/records';
import { apiErrorText } from './apiError';
import { maskRepeated, maskSecrets } from './maskSecrets';
import type { ApiRequestOptions, HttpMethod, LogContext } from './records';
import { log, outside, writeLine } from './surroundings';

export type Call = ApiRequestOptions & { method: HttpMethod };

interface CallFailure {
  message: string;
  statusCode?: number;
  errorData?: unknown;
  notSent?: boolean;
}

const SUBSCRIPTION_PATH = 'instruments/subscription';
/** Market-data calls are so frequent that their log lines would only be in the way. */
const isMarketData = (url: string) => url.includes('instruments/quotes') || url.includes(SUBSCRIPTION_PATH);
const isPriceFeed = (url: string) => url.includes('/pricefeed/');
/** The log shows only the e-mail address from the body of a sign-in. */
const isSignIn = (url: string) => url.includes('login') || url.includes('register');

/** Fills the caller's log record and writes the log line of a call that went through. */
export const reportSuccess = (call: Call, status: number): void => {
  const { method, url, data, account, brokerName, logContext, proxyConfig, needLog = true } = call;
  const isQuiet = !needLog || method === 'get' || brokerName === BrokersAlias.PAPERTRADE;
  const isLogged = !isQuiet && !isMarketData(url) && !isPriceFeed(url);
  if (!logContext && !isLogged) return;

  const body = maskSecrets(data);
  if (logContext) {
    measure(logContext);
    if (logContext.executionTime !== undefined) logContext.executionTime -= logContext.latency ?? 0;
    logContext.reqPayload = isSignIn(url) ? '' : JSON.stringify(body);
  }
  if (!isLogged) return;
  writeLine('info', `API Call Success ${status}: ${method} ${maskSecrets(new URL(url).pathname)}`, {
    account,
    logContext: maskSecrets(logContext),
    PayloadData: isSignIn(url) ? { email: (data as { email?: string } | undefined)?.email } : body,
    ...(outside().http.through && { proxyConfig: maskSecrets(proxyConfig) }),
  });
};

/** Fills the log record and writes the log line of a call that was refused or not answered. Gives the text to throw. */
export const reportFailure = (
  call: Call,
  { message, statusCode, notSent, ...failure }: CallFailure,
): string => {
  const { url, proxyConfig, data, authToken, sid } = call;
  const errorData = maskRepeated(failure.errorData, { url, proxyConfig, data, authToken, sid });
  if (url.includes(SUBSCRIPTION_PATH)) checkSubscriptionLimit(errorData);
  noteFailure(call, { error: errorData, proxyConfig }, statusCode);
  return apiErrorText({ url, message, statusCode, errorData, notSent: notSent || undefined });
};

/** Does the same as `reportFailure` when something other than the call itself has failed. */
export const reportFault = (call: Call, failure: unknown): string => {
  const error = failure instanceof Error ? failure.message : failure;
  noteFailure(call, { error });
  return JSON.stringify({ url: call.url, message: 'An unexpected error occurred.', error, isError: true });
};

const noteFailure = (call: Call, details: Record<string, unknown>, status?: number): void => {
  const { method, url, data, account, logContext } = call;
  if (logContext) measure(logContext);
  if (isMarketData(url) || isPriceFeed(url)) return;
  log('error', `API Call Error ${status ? `${status}: ` : ''}${method} ${url}`, {
    account,
    logContext,
    PayloadData: isSignIn(url) ? {} : data,
    ...details,
  });
};

/** Replaces the start times of the request and of the user's action by how long each has taken. */
const measure = (logContext: LogContext): void => {
  const time = now();
  logContext.latency = time - (logContext.latency ?? 0);
  if (logContext.executedAt !== undefined) logContext.executionTime = time - logContext.executedAt;
};

/** The user is warned when fewer subscriptions than this are left. */
const SCARCE_SUBSCRIPTIONS = 50;

const checkSubscriptionLimit = (reply: unknown): void => {
  const { result } = (reply ?? {}) as { result?: { Remaining_Subscription_Count?: number | string } };
  const remaining = Number(result?.Remaining_Subscription_Count ?? Number.NaN);
  if (remaining < SCARCE_SUBSCRIPTIONS) outside().reportSubscriptionLimit(remaining);
};
