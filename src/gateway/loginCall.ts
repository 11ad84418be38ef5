import { catchErrors } from './brokerReplies';
import type { AccountToLogIn } from './brokers/adapter';
import { LOGIN_TIMEOUT } from './brokers/fields';
import { HttpFailure } from './httpFailure';
import { maskRepeated } from './maskSecrets';
import type { HttpReply, HttpRequest, LoginError } from './records';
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
const BROKER_AWAY = [502, 503];
/** With this one it says that the broker has the login, but is slow. */
const BROKER_SLOW = 504;

/** What a failed login tells of a broker who has not answered it himself. */
export const lackOfAnswer = (failure: unknown): Pick<LoginError, 'isUnanswered' | 'isAway'> => {
  const { isError, statusCode, error, notSent } = catchErrors(failure);
  const status = failure instanceof RefusedLogin ? failure.status : statusCode;
  const hasNoReply = !status && (failure instanceof HttpFailure || (isError === true && !error));
  const isAway = status
    ? BROKER_AWAY.includes(status)
    : notSent === true || (failure instanceof HttpFailure && failure.notSent);
  return { isUnanswered: isAway || status === BROKER_SLOW || hasNoReply, isAway };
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
