import { getUserData } from '../../model/page';
import type { AccountBootstrapData, UserSettings } from '../../model/user/records';
import { ipcBridge } from '../bridge/page';
import { accountService } from './accountService';
import type { AccountRequests } from './channels';
import { failureSaying } from './failureSaying';
import type {
  AccountTotp,
  Credentials,
  EmailCode,
  PasswordChange,
  SignUpRequest,
  UpstoxTokenRequest,
  ZerodhaTokenRequest,
} from './records';
import { beginInMode, inOwnMode, withoutOwnMode } from './tradingMode';

type ReplyBody<Name extends keyof AccountRequests> = ReturnType<AccountRequests[Name]>['data'];

const ask = async <Name extends keyof AccountRequests>(
  name: Name,
  ...values: Parameters<AccountRequests[Name]>
): Promise<ReplyBody<Name>> => {
  const bridge = ipcBridge();
  const reply = await (bridge ? bridge.invoke(name, ...values) : accountService[name](...values));
  return reply?.data;
};

type SettingsRequest = 'fetchUserSettings' | 'upsertUserSetting';

/**
 * Asks the account service and returns the reply's body. The desktop program asks through the main process. Settings
 * have their own functions below, which keep the page in its trading mode.
 */
export const askAccountService: <Name extends Exclude<keyof AccountRequests, SettingsRequest>>(
  name: Name,
  ...values: Parameters<AccountRequests[Name]>
) => Promise<ReplyBody<Name>> = ask;

/** The signed-in user's token; empty, and then refused by the service, when nobody is signed in. */
const authToken = (): string => getUserData().access_token;

/**
 * The data with which a page begins. If the answer lacks the user's settings, they are asked for: without them the page
 * would trade live, even if he has chosen paper trading. Only a user who has no settings yet trades live by default.
 */
const beginPage = async (account: AccountBootstrapData, token?: string): Promise<AccountBootstrapData> => {
  const setting = account?.setting ?? (token ? await loadFirstSettings(token) : undefined);
  beginInMode(setting);
  return { ...account, setting };
};

/**
 * The user's settings; null if the service has none. An empty answer counts as a failure. The failure has no status
 * code: with one it could pass for a refusal of the user himself, and his stop losses would be deleted.
 */
const loadFirstSettings = async (token: string): Promise<UserSettings> => {
  const answer = await ask('fetchUserSettings', { authToken: token }).catch(() => undefined);
  if (typeof answer !== 'object')
    throw failureSaying('Your settings could not be loaded. Sign in to try again.');
  return answer;
};

export const handleSendOtp = (to: { email: string }) => askAccountService('sendOtp', to);
export const handleVerifyOtp = (code: EmailCode) => askAccountService('verifyOtp', code);
export const fetchUserLogin = async (credentials: Credentials) => {
  const account = await askAccountService('userLogin', credentials);
  return beginPage(account, account?.access_token);
};
export const userAuthRegister = async (signUp: SignUpRequest) => {
  const account = await askAccountService('userRegister', signUp);
  return beginPage(account, account?.access_token);
};
export const updatePassword = (change: PasswordChange) => askAccountService('userUpdatePassword', change);
export const userAuthLogout = () => askAccountService('userLogout', authToken());

/** The data with which a page begins; null, without a request, when nobody is signed in. */
export const userPreloadData = async () => {
  const token = authToken();
  return token ? beginPage(checked(await askAccountService('userPreload', token)), token) : null;
};

/** Fails for an answer without settings, profile and accounts. It must not pass for a user who has none of them. */
const checked = (account: AccountBootstrapData): AccountBootstrapData => {
  if (account?.setting || account?.user_data || account?.brokercredentials) return account;
  throw failureSaying('The answer brought no account.');
};

/** Fails for an empty answer: taken for settings, it would remove every limit that the user has set. */
const settingsIn = (answer: UserSettings): UserSettings => {
  if (!answer) throw failureSaying('The answer brought no settings.');
  return inOwnMode(answer);
};

/** The user's settings; null, without a request, when nobody is signed in. */
export const loadUserSettings = async () => {
  const token = authToken();
  return token ? settingsIn(await ask('fetchUserSettings', { authToken: token })) : null;
};

/** For each save under way, in the order of their beginning, what later ones have saved meanwhile. */
const savedMeanwhile = new Set<UserSettings>();

/**
 * Saves these settings, and returns all settings as this page then uses them. An answer lists them as they were when it
 * was written, so one that comes late must not undo what was saved since.
 */
export const upsertUserSettings = async (changes: UserSettings) => {
  const reqPayload = withoutOwnMode(changes);
  const later: UserSettings = {};
  savedMeanwhile.add(later);
  try {
    const answer = await ask('upsertUserSetting', { reqPayload, authToken: authToken() });
    const settings = settingsIn(answer && { ...answer, ...later });
    for (const earlier of savedMeanwhile) {
      if (earlier === later) break;
      Object.assign(earlier, reqPayload);
    }
    return settings;
  } finally {
    savedMeanwhile.delete(later);
  }
};

export const deleteBrokerCredentials = (id: number) =>
  askAccountService('deleteUserBrokerCredentials', { id, authToken: authToken() });

export const useZerodhaTokenStore = (reqPayload: ZerodhaTokenRequest) =>
  askAccountService('createZerodhaToken', { reqPayload, authToken: authToken() });

export const storeUpstoxSession = (reqPayload: UpstoxTokenRequest) =>
  askAccountService('storeUpstoxToken', { reqPayload, authToken: authToken() });

export const fetchAngleOneToken = (totp: string, brokerId: AccountTotp['brokerId']) =>
  askAccountService('storeAngleOneToken', { authToken: authToken(), totp, brokerId });

export const fetchNirmalBangToken = (totp: string, brokerId: AccountTotp['brokerId']) =>
  askAccountService('storeNirmalBangToken', { authToken: authToken(), totp, brokerId });
