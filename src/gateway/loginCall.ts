import { catchErrors } from './brokerReplies';
import type { AccountToLogIn } from './brokers/adapter';
import { LOGIN_TIMEOUT } from './brokers/fields';
import { HttpFailure } from './httpFailure';
import { maskRepeated } from './maskSecrets';
import type { HttpReply, HttpRequest } from './records';
import { parseBody } from './replyBody';
import { createProxyAgent, isSuccess, statusMessage } from './requestCore';
import { outside } from './surroundings';

/** The broker answered a login with a failure. */
export class RefusedLogin extends Error {
  readonly status: number;
  readonly reply: unknown;

  constructor(reply: HttpReply, sent: Pick<HttpRequest, 'headers' | 'body'>) {
    super(statusMessage(reply));
    this.status = reply.status;
    this.reply = reply.body ? maskRepeated(parseBody(reply.body), sent) : undefined;
  }
}

/** With these statuses a server in front of the broker's own says that it is away. No wrong password gives them. */
const BROKER_AWAY = [502, 503, 504];

/** Whether the broker has given no whole reply to a login. He may still have opened a session. */
export const isUnanswered = (failure: unknown): boolean => {
  const { isError, statusCode, error } = catchErrors(failure);
  const status = failure instanceof RefusedLogin ? failure.status : statusCode;
  if (status) return BROKER_AWAY.includes(status);
  return failure instanceof HttpFailure || (isError === true && !error);
};

/** Sends the login of a broker that wants special headers for it. The call writes no log line. */
export const postLogin = async <Reply>(
  account: AccountToLogIn,
  url: string,
  headers: HttpRequest['headers'],
  body: string,
): Promise<Reply> => {
  const client = (await createProxyAgent(account)) ?? outside().http;
  const reply = await client.send({ method: 'post', url, headers, body, timeout: LOGIN_TIMEOUT });
  if (!isSuccess(reply)) throw new RefusedLogin(reply, { headers, body });
  return parseBody(reply.body) as Reply;
};
