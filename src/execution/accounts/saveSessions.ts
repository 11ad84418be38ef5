import type { QueryClient } from '@tanstack/react-query';
import { catchErrors } from '../../gateway';
import { type BrokerAccount, brokerAccountsKey } from '../../model';
import { getUserData } from '../../model/page';
import type { AccountLogin } from '../../shell/account';
import { askAccountService } from '../../shell/account/page';
import { ownId } from '../../shell/gateway/page';
import { nextPause } from '../nextPause';
import {
  isUnsaved,
  noteSaved,
  type OpenedSession,
  openedSessions,
  openSession,
  type SessionCheck,
} from './sessions';

/**
 * Logs accounts in at their brokers, all at once, and saves the new sessions together. An account that cannot log in
 * stops no other. Answers all accounts as they are after the save; none where nothing was saved. Never rejects: what the
 * account service does not take is sent again until it does.
 */
export const createMultipleBrokerCredentials = async (
  accounts: readonly BrokerAccount[],
  cache: QueryClient,
  isRefused?: SessionCheck,
): Promise<BrokerAccount[]> => {
  await Promise.all(accounts.map((account) => openSession(account, isRefused)));
  return saveSessions(cache);
};

let lastSave: Promise<unknown> = Promise.resolve();
let nextSave: ReturnType<typeof setTimeout> | undefined;

/** Saves the open sessions, one save after the other: whoever comes second finds most of them saved. */
export const saveSessions = (cache: QueryClient, wait = nextPause()): Promise<BrokerAccount[]> => {
  const saved = lastSave.then(() => saveTogether(openedSessions(), cache));
  lastSave = saved.then(() => {
    clearTimeout(nextSave);
    if (openedSessions().length > 0) nextSave = setTimeout(saveSessions, wait, cache, nextPause(wait));
  });
  return saved;
};

/** Saves sessions together, else one by one: a single one that the account service does not take would stop all. */
const saveTogether = async (
  sessions: readonly OpenedSession[],
  cache: QueryClient,
): Promise<BrokerAccount[]> => {
  try {
    return await save(sessions, cache);
  } catch (failure) {
    console.error('The new sessions are not saved:', failure);
    let saved: BrokerAccount[] = [];
    if (sessions.length === 1 || !isOverContent(failure)) return saved;
    for (const session of sessions) {
      const accounts = await saveTogether([session], cache);
      if (accounts.length > 0) saved = accounts;
    }
    return saved;
  }
};

/** Whether the account service has answered, but stumbles over what it was sent. */
const isOverContent = (failure: unknown): boolean =>
  [400, 413, 422, 500].includes(catchErrors(failure).statusCode ?? 0);

const save = async (sessions: readonly OpenedSession[], cache: QueryClient): Promise<BrokerAccount[]> => {
  const unsaved = () => sessions.filter(isUnsaved).map((session) => loginOf(session, cache));
  const logins = unsaved();
  if (logins.length === 0) return [];
  const reply = await askAccountService('createMultipleUserBroker', {
    reqPayload: { raw_datas: logins },
    authToken: getUserData().access_token,
  });
  if (!reply?.data)
    throw new Error(reply?.message ?? 'The account service has answered without a list of accounts.');
  // A slow save has put back what was changed meanwhile, so the sessions are saved again.
  if (JSON.stringify(unsaved()) !== JSON.stringify(logins)) return save(sessions, cache);
  for (const session of sessions) noteSaved(session);
  return reply.data;
};

/** A login with the account as it is now, without the marks that the primary's record bears in paper mode. */
const loginOf = ({ account, login }: OpenedSession, cache: QueryClient): AccountLogin => {
  const listed = cache.getQueryData(brokerAccountsKey)?.data.find((each) => ownId(each) === account.id);
  const { masterId, isPaperTrade, tempName, ...present } = listed ?? account;
  return { data: { ...present, id: account.id, token: account.token }, token_response: login };
};
