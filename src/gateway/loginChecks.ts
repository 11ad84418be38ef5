import type { LoginReply } from './brokers/adapter';
import type { LoginError } from './records';

/** Tells whether a broker's reply to a login is a refusal, and why. A missing reply is no refusal. */
export type ReplyChecker = (reply: LoginReply | undefined) => LoginError | undefined;

/** The fields in which the brokers give their reasons. */
interface Refusal {
  isError?: boolean;
  isUnanswered?: boolean;
  isAway?: boolean;
  type?: string;
  status?: unknown;
  result?: { message?: string };
  description?: string;
  message?: string;
  error?: unknown;
  data?: { error?: string; error_text?: string };
  response?: { error?: unknown; message?: string };
}

const checker =
  (isRefusal: (reply: Refusal) => boolean, reasons: (reply: Refusal) => unknown[]): ReplyChecker =>
  (loginReply) => {
    if (loginReply === undefined) return undefined;
    const reply = loginReply as Refusal;
    // A text, even an empty one, is no session: some page has answered in the broker's place.
    const isSession = typeof reply === 'object' && !reply.isError && !isRefusal(reply);
    if (isSession) return undefined;
    const message = String(reasons(reply).find(Boolean) ?? 'An error occurred');
    const { isUnanswered, isAway } = reply;
    return { isError: true, message, error: reply, isUnanswered, isAway };
  };

export const checkLoginError = checker(
  ({ type }) => type === 'error',
  ({ result, description, message, error }) => [result?.message, description, message, error],
);

export const checkMultitradeLoginError = checker(
  ({ status }) => status === 'unsuccessful',
  ({ data, error }) => [data?.error, data?.error_text, error],
);

export const checkGreekLoginError = checker(
  ({ response }) => Boolean(response?.error),
  ({ message, response }) => [message, response?.message],
);
