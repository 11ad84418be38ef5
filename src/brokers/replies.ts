import { catchErrors, reasonOf as reasonIn } from '../gateway';
import type { BrokerAccount } from '../model';
import { failureSaying } from '../shell/account';
import type { SaveReply } from './records';

export const NO_TOKEN = 'Failed to generate token';
export const UNKNOWN_FAILURE = 'Something went wrong';

/** The message of a failed request to the main process, without the words that the channel puts in front. */
export const withoutChannel = (text: string): string =>
  text.replace(/^(Error: )?Error invoking remote method '[^']*':\s*(Error:\s*)?/i, '');

const NO_ANSWER = 'The account service did not answer. Your change may not be saved.';

/** Why a request has failed; empty when nothing says why. */
export const reasonOf = (failure: unknown): string => {
  const record = catchErrors(failure);
  if (record.isError)
    return record.statusCode || record.errorData ? String(reasonIn(record) ?? '') : NO_ANSWER;
  return withoutChannel(failure instanceof Error ? failure.message : String(failure ?? ''));
};

/** The accounts that a reply lists, even none; nothing when it is a refusal or holds no list. */
export const listIn = (reply: SaveReply | undefined): BrokerAccount[] | undefined =>
  reply && !reply.isError && 'data' in reply && Array.isArray(reply.data) ? reply.data : undefined;

/** What a reply says in place of a list. */
const refusalIn = (reply: SaveReply | undefined): string | undefined =>
  reply?.message || (reply as { data?: { message?: string } } | undefined)?.data?.message;

/** The accounts after a save. A reply without any has saved nothing, whatever its status: it is thrown. */
export const savedAccountsIn = (reply: SaveReply | undefined, failure = UNKNOWN_FAILURE): BrokerAccount[] => {
  const accounts = listIn(reply);
  if (!accounts?.length) throw failureSaying(refusalIn(reply) || failure);
  return accounts;
};
