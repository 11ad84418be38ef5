import type { QueryClient } from '@tanstack/react-query';
import { catchErrors, isRefusal, type LoginError, type LoginResult } from '../../gateway';
import {
  type BrokerAccount,
  brokerAccountsKey,
  choosePrimaryBroker,
  pause,
  primaryOf,
  setting,
  takesPart,
  userSettingsKey,
  type XtsMarketSession,
  xtsMarketSessionKey,
} from '../../model';
import { getUserData } from '../../model/page';
import type { AccountChange, AccountListReply, AccountLogin } from '../../shell/account';
import { askAccountService } from '../../shell/account/page';
import { askBroker } from '../../shell/gateway/page';
import { accountSlTargetKey } from '../keys';
import type { BrokerMultiplierUpdate } from '../records';
import { logAccountChanges } from './logAccountChanges';

const authToken = (): string => getUserData().access_token;

const storeLimits = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  for (const { id, sl, target } of accounts) cache.setQueryData(accountSlTargetKey(id), { sl, target });
};

/** The user's accounts from the account service; null, without a request, when nobody is signed in. */
export const loadBrokerAccounts = async (cache: QueryClient): Promise<{ data: BrokerAccount[] } | null> => {
  const token = authToken();
  if (!token) return null;
  const reply = await askAccountService('fetchBrokerCredentials', token);
  const data = reply?.data;
  // Taken for an empty list, a broken reply would make the user a paper trader.
  if (!Array.isArray(data)) throw new Error('The account service answered without a list of accounts.');
  storeLimits(cache, data);
  return { ...reply, data };
};

/** An account's session at its broker, with what names the user there. */
export const marketSessionOf = (account: BrokerAccount): XtsMarketSession => ({
  ...account.token,
  market_url: account.MarketUrl,
  client_code: account.client_code,
  marketUserId: account.marketUserId,
  interactiveUserId: account.interactiveUserId,
  interactiveApiKey: account.InteractiveApiKey,
});

/**
 * Takes over a fresh list of accounts, which must not be empty, and answers its primary account. In paper mode
 * that record, in the cached list too, trades on paper under the id -1.
 */
export const getPrimaryBrokerFromBrokerData = (
  brokers: readonly BrokerAccount[],
  cache: QueryClient,
  storeXtsToken = true,
): BrokerAccount => {
  if (brokers.length === 0) throw new Error('There is no account to make primary.');
  logAccountChanges(cache, brokers);
  const access_token = authToken();
  const isPaperMode = setting(cache.getQueryData(userSettingsKey), 'isPaperMode');
  const primary = choosePrimaryBroker(brokers, isPaperMode, access_token);
  cache.setQueryData(brokerAccountsKey, {
    data: brokers.map((account) => (account.id === primary.masterId ? primary : account)),
  });
  storeLimits(cache, brokers);

  if (storeXtsToken) {
    cache.setQueryData(xtsMarketSessionKey, { ...marketSessionOf(primary), access_token });
  }
  return primary;
};

const hasFailed = (login: LoginResult | LoginError): login is LoginError =>
  'isError' in login && login.isError;

/** What a rule, a safe exit or the user can change of an account while its broker is busy with the login. */
const copySettings = [
  'copyTradeStatus',
  'multiplier',
  'nifty_multiplier',
  'sensex_multiplier',
  'copy_to',
  'thirdPartyLowerCopy',
  'rate_limit',
  'sl',
  'target',
] as const;

/** Logs an account in at its broker and saves it. A refused login is answered as it is, and nothing saved. */
export const createBroker = async (
  form: Partial<BrokerAccount>,
  cache: QueryClient,
): Promise<AccountListReply | LoginError> => {
  const listed = () =>
    cache.getQueryData(brokerAccountsKey)?.data.find(({ id, masterId = id }) => masterId === form.id);
  const before = listed();
  const login = await askBroker('fetchInteractiveLogin', form);
  if (hasFailed(login)) return login;
  const after = listed() ?? before;
  const changed = copySettings.filter((name) => after?.[name] !== before?.[name]);
  const data = { ...form, ...Object.fromEntries(changed.map((name) => [name, after?.[name]])) };
  return askAccountService('createUserBroker', {
    reqPayload: { data, token_response: login },
    authToken: authToken(),
  });
};

/** Their sessions begin on the broker's own page or with a one-time code, so only the user can open them. */
const LOGGED_IN_BY_USER = ['Zerodha', 'Upstox', 'Kambala', 'XTS-NirmalBang'];

/** The copying accounts that log in by themselves. */
export const accountsToLogIn = (accounts: readonly BrokerAccount[]): BrokerAccount[] =>
  accounts.filter((account) => takesPart(account) && !LOGGED_IN_BY_USER.includes(account.brokerServer));

interface FailedLogin {
  /** Server of the account. */
  broker: string;
  error: string;
}

type RestoredSessions =
  | { isError: false; success: BrokerAccount[]; failed: FailedLogin[] }
  | { isError: true; message: string; error: string; success?: undefined };

/**
 * The sessions, by account, that brokers are opening, or that the account service does not have yet. They have ended
 * those of before, so they are saved, however late, and no further login is asked for.
 */
const unsavedSessions = new Map<number, Promise<LoginResult | LoginError>>();

/**
 * Logs accounts in at their brokers, all at once, and saves the new sessions together. An account that cannot
 * log in stops no other. `success` is the whole list of accounts after the save. After a failed save the next call
 * saves and does not log in again. Never rejects. What has been changed of an account during its login is saved
 * as `presentOf` answers it.
 */
export const createMultipleBrokerCredentials = async (
  accounts: readonly BrokerAccount[],
  presentOf = (account: BrokerAccount) => account,
): Promise<RestoredSessions> =>
  saveSessions(accounts, await Promise.all(accounts.map(openSession)), presentOf);

const FAMILY_PATIENCE_MS = 3000;
const LATE: LoginError = { isError: true, message: 'The broker has not answered in time.' };

/**
 * The same for the user's accounts when a page starts: no stop loss of the primary may wait for another one's broker. The `late`
 * ones keep the sessions that they have; who logs them in again goes on with the login that is under way.
 */
export const logInAtStart = async (
  all: readonly BrokerAccount[],
): Promise<RestoredSessions & { late: BrokerAccount[] }> => {
  const accounts = accountsToLogIn(all);
  const primary = accounts.filter((account) => account === primaryOf(all));
  const patience = Promise.all([pause(FAMILY_PATIENCE_MS), ...primary.map(openSession)]);
  const inTime = (account: BrokerAccount) => Promise.race([openSession(account), patience.then(() => LATE)]);
  const results = await Promise.all(accounts.map(inTime));
  const late = accounts.filter((_, place) => results[place] === LATE);
  return { ...(await saveSessions(accounts, results)), late };
};

const saveSessions = async (
  accounts: readonly BrokerAccount[],
  results: readonly (LoginResult | LoginError)[],
  presentOf = (account: BrokerAccount) => account,
): Promise<RestoredSessions> => {
  const logins: AccountLogin[] = [];
  const failed: FailedLogin[] = [];
  for (const [index, data] of accounts.entries()) {
    const login = results[index]!;
    if (hasFailed(login)) failed.push({ broker: data.brokerServer, error: login.message });
    else logins.push({ data: presentOf(data), token_response: login });
  }
  if (logins.length === 0) return { isError: false, success: [], failed };
  try {
    const { saved, refused } = await saveInTurn(logins);
    return { isError: false, success: saved, failed: [...failed, ...refused] };
  } catch (failure) {
    return { isError: true, message: 'Parallel verification failed', error: reasonOf(failure) };
  }
};

/** The account service is there, and stumbles over what it is sent: it would do so again. */
const isFinal = (failure: unknown): boolean =>
  [400, 413, 422, 500].includes(catchErrors(failure).statusCode ?? 0);

let lastSave: Promise<unknown> = Promise.resolve();

/** Each answer brings all accounts: of two at the same time, one would lack the other's new session. */
const saveInTurn = (logins: AccountLogin[]) => {
  const saved = lastSave.then(() => saveEach(logins));
  lastSave = saved.catch(() => {});
  return saved;
};

/** One account that the service does not take would keep the user from all, so each is then saved by itself. */
const saveEach = async (logins: AccountLogin[]) => {
  let saved: BrokerAccount[] = [];
  const refused: FailedLogin[] = [];
  const save = async (some: AccountLogin[], tries?: number) => {
    saved = await saveLogins(some, tries);
    for (const { data } of some) unsavedSessions.delete(data.id);
  };
  const saveAlone = (login: AccountLogin) =>
    save([login], 1).catch((failure) => {
      if (!isFinal(failure)) throw failure;
      refused.push({ broker: login.data.brokerServer, error: reasonOf(failure) });
    });
  try {
    await save(logins);
  } catch (failure) {
    if (!isFinal(failure)) throw failure;
    for (const login of logins) await saveAlone(login);
    // It stumbles over all of them, so the fault is its own and may pass: it is asked again later.
    if (saved.length === 0 && !isRefusal(failure)) throw failure;
  }
  return { saved, refused };
};

const openSession = (account: BrokerAccount): Promise<LoginResult | LoginError> => {
  const unsaved = unsavedSessions.get(account.id);
  if (unsaved) return unsaved;
  const opening = logInTwice(account);
  unsavedSessions.set(account.id, opening);
  void opening.then((login) => hasFailed(login) && unsavedSessions.delete(account.id));
  return opening;
};

const logInTwice = async (account: BrokerAccount): Promise<LoginResult | LoginError> => {
  const logIn = () => askBroker('fetchInteractiveLogin', { ...account, is_preload: true }).catch(failedLogin);
  const first = await logIn();
  // The session of before may have ended with it: only an answer tells which one counts.
  return hasFailed(first) && first.isUnanswered ? logIn() : first;
};

const SAVE_TRIES = 3;
const SAVE_AGAIN_MS = 1000;

const saveLogins = async (logins: AccountLogin[], tries = SAVE_TRIES): Promise<BrokerAccount[]> => {
  try {
    const reply = await askAccountService('createMultipleUserBroker', {
      reqPayload: { raw_datas: logins },
      authToken: authToken(),
    });
    if (reply?.data) return reply.data;
    throw new Error(reply?.message ?? 'The account service has answered without a list of accounts.');
  } catch (failure) {
    if (tries <= 1) throw failure;
    await pause(SAVE_AGAIN_MS);
    return saveLogins(logins, tries - 1);
  }
};

const reasonOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure));

const failedLogin = (failure: unknown): LoginError => ({ isError: true, message: reasonOf(failure) });

export const createBrokerCredentials = (reqPayload: Partial<BrokerAccount>) =>
  askAccountService('createUserBrokerCredentials', { reqPayload, authToken: authToken() });

export const updateBrokerCredentials = (reqPayload: AccountChange) =>
  askAccountService('updateUserBrokerCredentials', { reqPayload, authToken: authToken() });

export const updateAllBrokerCredentials = (reqPayload: { copyTradeStatus: number }) =>
  askAccountService('updateUserBrokerCredentialsAll', { reqPayload, authToken: authToken() });

export const updateMultipleBrokerCredentials = (
  changes: BrokerMultiplierUpdate[] | { data: BrokerMultiplierUpdate[] },
) =>
  askAccountService('updateMultipleUserBrokerCredentials', {
    reqPayload: Array.isArray(changes) ? { data: changes } : changes,
    authToken: authToken(),
  });

/** Makes the account the primary one. */
export const updateBrokerRole = (id: number) =>
  askAccountService('updateUserBrokerRole', { id, authToken: authToken() });
