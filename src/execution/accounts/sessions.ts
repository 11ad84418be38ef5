import { catchErrors, isRefusal, isWebServer, type LoginError, type LoginResult } from '../../gateway';
import { type BrokerAccount, pause, takesPart } from '../../model';
import { askBroker, forgetNewSessions, noteNewSession, ownId } from '../../shell/gateway/page';
import { nextPause } from '../nextPause';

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

interface Opening {
  /** As it was before. */
  account: BrokerAccount;
  answer: Promise<LoginResult | LoginError>;
  /** Once the session is open. */
  login?: LoginResult;
}
export type OpenedSession = Opening & { login: LoginResult };

/**
 * By account, the sessions that brokers are opening, or that the account service does not have yet. Each ends the one
 * before it: it is saved, however late, and who logs the account in meanwhile goes on with it.
 */
const openings = new Map<number, Opening>();

export const isSessionUnsaved = (account: BrokerAccount): boolean => openings.has(ownId(account));

/** Its new session is on its way. A reload would begin the login anew. */
export const isBeingLoggedIn = (account: BrokerAccount): boolean => {
  const opening = openings.get(ownId(account));
  return opening !== undefined && !opening.login;
};

const isOpened = (opening: Opening): opening is OpenedSession => opening.login !== undefined;

/** Those that the account service does not have yet. */
export const openedSessions = (): OpenedSession[] => [...openings.values()].filter(isOpened);

/** Not once a login by hand has ended it. */
export const isUnsaved = (opening: Opening): boolean => openings.get(opening.account.id) === opening;

export const noteSaved = (opening: Opening): void => {
  if (isUnsaved(opening)) openings.delete(opening.account.id);
};

/** None is saved over a login by hand, or for an account that is deleted. */
export const dropOpening = (accountId: number): void => void openings.delete(accountId);

/** Another user may sign in to the same page. */
export const forgetSessions = (): void => {
  openings.clear();
  forgetNewSessions();
};

/** Logs an account in at its broker. Never rejects. */
export const openSession = (account: BrokerAccount): Promise<LoginResult | LoginError> => {
  const present = openings.get(ownId(account));
  if (present) return present.answer;
  const answer = logIn(account, () => isUnsaved(opening)).then((login) => {
    if (isUnsaved(opening)) noteAnswer(opening, login);
    return login;
  });
  const opening: Opening = { account, answer };
  openings.set(account.id, opening);
  return answer;
};

/** Without an answer the session of before may have ended all the same, and only an answer tells which one counts. */
const logIn = async (
  account: BrokerAccount,
  isWanted: () => boolean,
  wait = 0,
): Promise<LoginResult | LoginError> => {
  const request = { ...account, is_preload: true };
  const login = await askBroker('fetchInteractiveLogin', request).catch(failedLogin);
  if (!('isError' in login && login.isUnanswered)) return login;
  await pause(wait);
  return isWanted() ? logIn(account, isWanted, nextPause(wait)) : login;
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

/** A broker who is asked too often may take the same login later. */
const isFinal = ({ error }: LoginError): boolean => isRefusal(error) || !catchErrors(error).statusCode;

const failedLogin = (failure: unknown): LoginError => ({
  isError: true,
  message: failure instanceof Error ? failure.message : String(failure),
});
