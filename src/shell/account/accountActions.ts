import { getUserData } from '../../model/page';
import type { AccountBootstrapData, UserSettings } from '../../model/user/records';
import { ipcBridge } from '../bridge/page';
import { accountService } from './accountService';
import type { AccountRequests } from './channels';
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

const beginPage = (account: AccountBootstrapData): AccountBootstrapData => {
  beginInMode(account?.setting);
  return account;
};

export const handleSendOtp = (to: { email: string }) => askAccountService('sendOtp', to);
export const handleVerifyOtp = (code: EmailCode) => askAccountService('verifyOtp', code);
export const fetchUserLogin = async (credentials: Credentials) =>
  beginPage(await askAccountService('userLogin', credentials));
export const userAuthRegister = async (signUp: SignUpRequest) =>
  beginPage(await askAccountService('userRegister', signUp));
export const updatePassword = (change: PasswordChange) => askAccountService('userUpdatePassword', change);
export const userAuthLogout = () => askAccountService('userLogout', authToken());

/** Null, without a request, when nobody is signed in. */
export const userPreloadData = async () => {
  const token = authToken();
  return token ? beginPage(await askAccountService('userPreload', token)) : null;
};

/** Null, without a request, when nobody is signed in. */
export const loadUserSettings = async () => {
  const token = authToken();
  return token ? inOwnMode(await ask('fetchUserSettings', { authToken: token })) : null;
};

/** Saves these settings and answers all of them as they hold in this page afterwards. */
export const upsertUserSettings = async (changes: UserSettings) => {
  const reqPayload = withoutOwnMode(changes);
  return inOwnMode(await ask('upsertUserSetting', { reqPayload, authToken: authToken() }));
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
