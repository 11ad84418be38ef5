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
 * Asks the account service, in the desktop program through the main process, and answers the reply's body. Settings
 * have their own ways below, which keep the page in its trading mode.
 */
export const askAccountService: <Name extends Exclude<keyof AccountRequests, SettingsRequest>>(
  name: Name,
  ...values: Parameters<AccountRequests[Name]>
) => Promise<ReplyBody<Name>> = ask;

/** The signed-in user's token; empty, and then refused by the service, when nobody is signed in. */
const authToken = (): string => getUserData().access_token;

/**
 * What a page begins with. An answer may lack the user's settings, and without them the page would trade live,
 * whatever he has chosen. Only a user for whom the service has none trades so.
 */
const beginPage = async (account: AccountBootstrapData, token?: string): Promise<AccountBootstrapData> => {
  const setting = account?.setting ?? (token ? await loadFirstSettings(token) : undefined);
  beginInMode(setting);
  return { ...account, setting };
};

/**
 * Null where the service has none; an empty answer does not say so. Fails without a status: a refusal of the settings is
 * none of the user, whose stop losses would be deleted.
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

/** Null, without a request, when nobody is signed in. */
export const userPreloadData = async () => {
  const token = authToken();
  return token ? beginPage(checked(await askAccountService('userPreload', token)), token) : null;
};

/** Without a settings record, a profile and accounts an answer says nothing, least of all that there are none. */
const checked = (account: AccountBootstrapData): AccountBootstrapData => {
  if (account?.setting || account?.user_data || account?.brokercredentials) return account;
  throw failureSaying('The answer brought no account.');
};

/** Taken for settings, an empty answer would end every limit that the user has set. */
const settingsIn = (answer: UserSettings): UserSettings => {
  if (!answer) throw failureSaying('The answer brought no settings.');
  return inOwnMode(answer);
};

/** Null, without a request, when nobody is signed in. */
export const loadUserSettings = async () => {
  const token = authToken();
  return token ? settingsIn(await ask('fetchUserSettings', { authToken: token })) : null;
};

/** Saves these settings and answers all of them as they hold in this page afterwards. */
export const upsertUserSettings = async (changes: UserSettings) => {
  const reqPayload = withoutOwnMode(changes);
  return settingsIn(await ask('upsertUserSetting', { reqPayload, authToken: authToken() }));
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
