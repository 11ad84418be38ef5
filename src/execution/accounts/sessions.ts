import { catchErrors, isRefusal, isWebServer, type LoginError, type LoginResult } from '../../gateway';
import { type BrokerAccount, pause, primaryOf, takesPart } from '../../model';
import { getUserData } from '../../model/page';
import type { AccountLogin } from '../../shell/account';
import { askAccountService } from '../../shell/account/page';
import { askBroker } from '../../shell/gateway/page';

/** Their sessions begin on the broker's own page, or with a one-time code that he types. */
const isLoggedInByUser = ({ brokerServer }: BrokerAccount): boolean =>
  isWebServer(brokerServer) || brokerServer === 'XTS-NirmalBang';

/** The copying accounts that log in by themselves. */
export const accountsToLogIn = (accounts: readonly BrokerAccount[]): BrokerAccount[] =>
  accounts.filter((account) => takesPart(account) && !isLoggedInByUser(account));

/** By account and the session that it has kept, why its broker has refused a new one. */
const refusals = new Map<string, string>();
const keptSession = ({ id, token }: BrokerAccount) => `${id} ${token?.interactive_token}`;

/** Empty where no login has been refused since the account got the session that it has. */
export const refusedLoginOf = (account: BrokerAccount): string => refusals.get(keptSession(account)) ?? '';

/** Not where the broker asks for the user, nor after a refusal: a wrong password that is sent again and again locks an account. */
export const isLoggedInByReload = (account: BrokerAccount): boolean =>
  accountsToLogIn([account]).length > 0 && !refusedLoginOf(account);

interface FailedLogin {
  /** Server of the account. */
  broker: string;
  error: string;
}

type RestoredSessions =
  | { isError: false; success: BrokerAccount[]; failed: FailedLogin[] }
  | { isError: true; message: string; error: string; success?: undefined };

/**
 * By account, the sessions that brokers are opening, or that the account service does not have yet. Each ends the one
 * before it: it is saved, however late, and who logs the account in meanwhile goes on with it.
 */
const unsavedSessions = new Map<number, Promise<LoginResult | LoginError>>();

export const isSessionUnsaved = ({ id }: BrokerAccount): boolean => unsavedSessions.has(id);

/** For a login by hand, which ends the sessions of before: none of them may be saved over it. */
export const dropUnsavedSession = ({ id }: Partial<BrokerAccount>): void => {
  if (id) unsavedSessions.delete(id);
};

const underWay = new Set<number>();

/** Its new session is on its way. A reload would begin the login anew. */
export const isBeingLoggedIn = ({ id }: BrokerAccount): boolean => underWay.has(id);

const FAMILY_PATIENCE_MS = 3000;

/**
 * Logs in who copies when the page begins to trade. No stop loss may wait for a family account's broker: whoever is
 * late keeps the session that he has, and `isSessionUnsaved` until he is logged in again.
 */
export const logInAtStart = async (all: readonly BrokerAccount[]): Promise<RestoredSessions> => {
  const accounts = accountsToLogIn(all);
  const opened = new Set<BrokerAccount>();
  const logIn = async (account: BrokerAccount) => {
    if (!('isError' in (await openSession(account)))) opened.add(account);
  };
  const logins = accounts.map(logIn);
  const primaryLogin = logins[accounts.indexOf(primaryOf(all)!)];
  await Promise.race([Promise.all(logins), Promise.all([primaryLogin, pause(FAMILY_PATIENCE_MS)])]);
  return createMultipleBrokerCredentials(accounts.filter((account) => opened.has(account)));
};

/**
 * Logs accounts in at their brokers, all at once, and saves the new sessions together. An account that cannot
 * log in stops no other. `success` is the whole list of accounts after the save. After a failed save the next call
 * saves and does not log in again. Never rejects. What has been changed of an account during its login is saved
 * as `presentOf` answers it.
 */
export const createMultipleBrokerCredentials = (
  accounts: readonly BrokerAccount[],
  presentOf = (account: BrokerAccount) => account,
): Promise<RestoredSessions> => {
  for (const { id } of accounts) underWay.add(id);
  return logInAndSave(accounts, presentOf).finally(() => {
    for (const { id } of accounts) underWay.delete(id);
  });
};

const logInAndSave = async (
  accounts: readonly BrokerAccount[],
  presentOf: (account: BrokerAccount) => BrokerAccount,
): Promise<RestoredSessions> => {
  const logins: AccountLogin[] = [];
  const failed: FailedLogin[] = [];
  const results = await Promise.all(accounts.map(openSession));
  for (const [index, account] of accounts.entries()) {
    const login = results[index]!;
    if ('isError' in login) failed.push({ broker: account.brokerServer, error: login.message });
    else if (isSessionUnsaved(account)) logins.push({ data: presentOf(account), token_response: login });
  }
  if (logins.length === 0) return { isError: false, success: [], failed };
  try {
    const { saved, refused } = await saveInTurn(logins);
    return { isError: false, success: saved, failed: [...failed, ...refused] };
  } catch (failure) {
    return { isError: true, message: 'Parallel verification failed', error: reasonOf(failure) };
  }
};

const openSession = (account: BrokerAccount): Promise<LoginResult | LoginError> => {
  const unsaved = unsavedSessions.get(account.id);
  if (unsaved) return unsaved;
  const opening = logIn(account);
  unsavedSessions.set(account.id, opening);
  void opening.then((login) => {
    if (!('isError' in login)) return;
    unsavedSessions.delete(account.id);
    if (isFinal(login)) refusals.set(keptSession(account), login.message);
  });
  return opening;
};

/** A broker who is away, or asked too often, may take the same login later. */
const isFinal = ({ isUnanswered, error }: LoginError): boolean =>
  !isUnanswered && (isRefusal(error) || !catchErrors(error).statusCode);

const logIn = async (account: BrokerAccount): Promise<LoginResult | LoginError> => {
  const ask = () => askBroker('fetchInteractiveLogin', { ...account, is_preload: true }).catch(failedLogin);
  const login = await ask();
  // The session of before may have ended with it: only an answer tells which one counts.
  return 'isError' in login && login.isUnanswered ? ask() : login;
};

let lastSave: Promise<unknown> = Promise.resolve();

/** Each answer brings all accounts: of two at the same time, one would lack the other's new session. */
const saveInTurn = (logins: AccountLogin[]) => {
  const saved = lastSave.then(() => saveTogether(logins));
  lastSave = saved.catch(() => {});
  return saved;
};

const saveTogether = async (logins: AccountLogin[]) => {
  try {
    return { saved: await save(logins), refused: [] };
  } catch (failure) {
    if (!isOverContent(failure)) throw failure;
    const { saved, refused } = await saveOneByOne(logins);
    // It refuses none for good, and stumbles over all of them: the fault is its own and may pass.
    if (saved.length === 0 && !isRefusal(failure)) throw failure;
    return { saved, refused };
  }
};

/** One account that the account service does not take would keep the user from all. */
const saveOneByOne = async (logins: AccountLogin[]) => {
  let saved: BrokerAccount[] = [];
  const refused: FailedLogin[] = [];
  for (const login of logins) {
    try {
      saved = await save([login]);
    } catch (failure) {
      if (!isOverContent(failure)) throw failure;
      refused.push({ broker: login.data.brokerServer, error: reasonOf(failure) });
    }
  }
  return { saved, refused };
};

/** The account service is there, and stumbles over what it is sent. */
const isOverContent = (failure: unknown): boolean =>
  [400, 413, 422, 500].includes(catchErrors(failure).statusCode ?? 0);

const SAVE_TRIES = 3;
const SAVE_AGAIN_MS = 1000;

const save = async (logins: AccountLogin[], tries = SAVE_TRIES): Promise<BrokerAccount[]> => {
  try {
    const reply = await askAccountService('createMultipleUserBroker', {
      reqPayload: { raw_datas: logins },
      authToken: getUserData().access_token,
    });
    if (!reply?.data)
      throw new Error(reply?.message ?? 'The account service has answered without a list of accounts.');
    for (const { data } of logins) unsavedSessions.delete(data.id);
    return reply.data;
  } catch (failure) {
    if (tries <= 1 || isOverContent(failure)) throw failure;
    await pause(SAVE_AGAIN_MS);
    return save(logins, tries - 1);
  }
};

const reasonOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure));

const failedLogin = (failure: unknown): LoginError => ({ isError: true, message: reasonOf(failure) });
