import { catchErrors, isRefusal, isWebServer, type LoginError, type LoginResult } from '../../gateway';
import { isMarketOpen } from '../../marketdata/page';
import { type BrokerAccount, pause, takesPart } from '../../model';
import { askBroker, forgetNewSessions, noteNewSession, ownId } from '../../shell/gateway/page';
import { nextPause } from '../nextPause';

/** Whether only the user can log an account in: on the broker's own page, or with a one-time code that he types. */
const isLoggedInByUser = ({ brokerServer }: BrokerAccount): boolean =>
  isWebServer(brokerServer) || brokerServer === 'XTS-NirmalBang';

/** The copying accounts that log in by themselves. */
export const accountsToLogIn = (accounts: readonly BrokerAccount[]): BrokerAccount[] =>
  accounts.filter((account) => takesPart(account) && !isLoggedInByUser(account));

/** Why a broker has refused a new session, by the account and the session that it has kept. */
const refusals = new Map<string, string>();
const keptSession = ({ id, token }: BrokerAccount) => `${id} ${token?.interactive_token}`;

/** Why the last login was refused. Empty where none was since the account got the session that it has. */
export const refusedLoginOf = (account: BrokerAccount): string => refusals.get(keptSession(account)) ?? '';

/** A reload logs in no account that needs the user or was refused: wrong passwords sent again and again lock it. */
export const isLoggedInByReload = (account: BrokerAccount): boolean =>
  accountsToLogIn([account]).length > 0 && !refusedLoginOf(account);

interface Opening {
  /** The account as it was before the login. */
  account: BrokerAccount;
  answer: Promise<LoginResult | LoginError>;
  /** Absent until the session is open. */
  login?: LoginResult;
}
export type OpenedSession = Opening & { login: LoginResult };

/**
 * The sessions that brokers are opening, or that the account service does not have yet, by account. Each new session
 * ends the one before. So it is saved, however late, and whoever logs the account in meanwhile goes on with it.
 */
const openings = new Map<number, Opening>();

export const isSessionUnsaved = (account: BrokerAccount): boolean => openings.has(ownId(account));

/** Whether the account's new session is on its way. A reload would begin the login anew. */
export const isBeingLoggedIn = (account: BrokerAccount): boolean => {
  const opening = openings.get(ownId(account));
  return opening !== undefined && !opening.login;
};

const isOpened = (opening: Opening): opening is OpenedSession => opening.login !== undefined;

/** Open sessions that the account service does not have yet. */
export const openedSessions = (): OpenedSession[] => [...openings.values()].filter(isOpened);

/** Whether a session still has to be saved: not once a login by hand has ended it. */
export const isUnsaved = (opening: Opening): boolean => openings.get(opening.account.id) === opening;

export const noteSaved = (opening: Opening): void => {
  if (isUnsaved(opening)) openings.delete(opening.account.id);
};

/** Forgets a new session, so that it is not saved over a login by hand, or for an account that is deleted. */
export const dropOpening = (accountId: number): void => void openings.delete(accountId);

/** Forgets all sessions, because another user may sign in to the same page. */
export const forgetSessions = (): void => {
  openings.clear();
  forgetNewSessions();
};

/** Whether the broker refuses the account with its old session; nothing while he does not answer. */
export type SessionCheck = (account: BrokerAccount) => Promise<boolean | undefined>;

/** Logs an account in at its broker. Never rejects. */
export const openSession = (
  account: BrokerAccount,
  isRefused: SessionCheck = async () => true,
): Promise<LoginResult | LoginError> => {
  const present = openings.get(ownId(account));
  if (present) return present.answer;
  const answer = logIn(account, () => isUnsaved(opening), isRefused).then((login) => {
    if (isUnsaved(opening)) noteAnswer(opening, login);
    return login;
  });
  const opening: Opening = { account, answer };
  openings.set(account.id, opening);
  return answer;
};

/**
 * Asks until the broker answers: the old session may have ended in any case, and only an answer tells which counts. Where
 * no login has reached him, a session that still works is kept in trading hours: the page trades with it by now.
 */
const logIn = async (
  account: BrokerAccount,
  isWanted: () => boolean,
  isRefused: SessionCheck,
): Promise<LoginResult | LoginError> => {
  let mayBeOpened = false;
  for (let wait = 0; ; wait = nextPause(wait)) {
    const login = await askBroker('fetchInteractiveLogin', { ...account, is_preload: true }).catch(
      failedLogin,
    );
    if (!('isError' in login && login.isUnanswered)) return login;
    mayBeOpened ||= !login.isAway;
    await pause(wait);
    const isKept = !mayBeOpened && isMarketOpen() && !(await hasEnded(account, isRefused));
    if (!isWanted()) return login;
    if (!isKept) continue;
    dropOpening(account.id);
    return { user_session: {}, token_Data: {} };
  }
};

const LOOKS = 5;
const LOOK_AGAIN_MS = 1000;

/**
 * Whether the old session has ended. A single refusal may only mean that the broker was asked too much in that second,
 * and a session that gets no answer for long is of no use either.
 */
const hasEnded = async (account: BrokerAccount, isSessionRefused: SessionCheck): Promise<boolean> => {
  let refusals = 0;
  for (let look = 0; look < LOOKS && refusals < 2 && account.token?.interactive_token; look++) {
    if (look > 0) await pause(LOOK_AGAIN_MS);
    const isRefused = await isSessionRefused(account);
    if (isRefused === false) return false;
    if (isRefused) refusals += 1;
  }
  return true;
};

const noteAnswer = (opening: Opening, login: LoginResult | LoginError): void => {
  const { account } = opening;
  if (!('isError' in login)) {
    opening.login = login;
    noteNewSession(account, login.token_Data);
    return;
  }
  openings.delete(account.id);
  if (isFinal(login)) refusals.set(keptSession(account), login.message);
};

/** Whether the same login would be refused again. A broker who is asked too often may take it later. */
const isFinal = ({ error }: LoginError): boolean => isRefusal(error) || !catchErrors(error).statusCode;

const failedLogin = (failure: unknown): LoginError => ({
  isError: true,
  message: failure instanceof Error ? failure.message : String(failure),
});
