import { getUserData } from '../../model/page';
import type { UserSettings } from '../../model/user/records';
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

type ReplyBody<Name extends keyof AccountRequests> = ReturnType<AccountRequests[Name]>['data'];

/** Asks the account service, in the desktop program through the main process, and answers the reply's body. */
export const askAccountService = async <Name extends keyof AccountRequests>(
  name: Name,
  ...values: Parameters<AccountRequests[Name]>
): Promise<ReplyBody<Name>> => {
  const bridge = ipcBridge();
  const reply = await (bridge ? bridge.invoke(name, ...values) : accountService[name](...values));
  return reply?.data;
};

/** The signed-in user's token; empty, and then refused by the service, when nobody is signed in. */
const authToken = (): string => getUserData().access_token;

export const handleSendOtp = (to: { email: string }) => askAccountService('sendOtp', to);
export const handleVerifyOtp = (code: EmailCode) => askAccountService('verifyOtp', code);
export const fetchUserLogin = (credentials: Credentials) => askAccountService('userLogin', credentials);
export const userAuthRegister = (signUp: SignUpRequest) => askAccountService('userRegister', signUp);
export const updatePassword = (change: PasswordChange) => askAccountService('userUpdatePassword', change);
export const userAuthLogout = () => askAccountService('userLogout', authToken());

/**
 * A page trades on paper or live from its start to its end. What another copy has switched to counts from the next page
 * on: in the middle of the day it would leave the live positions without their stop losses.
 */
let ownMode: Pick<UserSettings, 'isPaperMode'> | undefined;
const inOwnMode = <Settings extends UserSettings | null | undefined>(settings: Settings): Settings =>
  settings && ownMode ? { ...settings, ...ownMode } : settings;

/** Null, without a request, when nobody is signed in. */
export const userPreloadData = async () => {
  const token = authToken();
  const reply = token ? await askAccountService('userPreload', token) : null;
  ownMode = reply?.setting && { isPaperMode: reply.setting.isPaperMode };
  return reply;
};

/** Null, without a request, when nobody is signed in. */
export const loadUserSettings = async () => {
  const token = authToken();
  return token ? inOwnMode(await askAccountService('fetchUserSettings', { authToken: token })) : null;
};

/** Saves these settings and answers all of them as they stand afterwards. */
export const upsertUserSettings = async (reqPayload: UserSettings) => {
  const reply = await askAccountService('upsertUserSetting', { reqPayload, authToken: authToken() });
  if (reqPayload.isPaperMode !== undefined) ownMode = undefined;
  return inOwnMode(reply);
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
