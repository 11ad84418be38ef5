import type { BrokerMultiplierUpdate } from '../../execution/records';
import type { ApiReply, LoginResult } from '../../gateway/records';
import type { BrokerAccount } from '../../model/records';
import type { AccountBootstrapData, UserProfile, UserSettings } from '../../model/user/records';
import type {
  AccountChange,
  AccountListReply,
  AccountLogin,
  AccountTotp,
  Credentials,
  EmailCode,
  KotakOtpCheck,
  KotakOtpRequest,
  PasswordChange,
  SignUpRequest,
  UpstoxCodeExchange,
  UpstoxTokenRequest,
  ZerodhaTokenRequest,
} from './records';

interface Authorized {
  authToken: string;
}

interface WithBody<Body> extends Authorized {
  reqPayload: Body;
}

/** One request for each thing that the account service can be asked. */
export interface AccountRequests {
  userLogin: (credentials: Credentials) => ApiReply<AccountBootstrapData>;
  userRegister: (signUp: SignUpRequest) => ApiReply<AccountBootstrapData>;
  userPreload: (authToken: string) => ApiReply<AccountBootstrapData>;
  userLogout: (authToken: string) => ApiReply<unknown>;
  sendOtp: (to: { email: string }) => ApiReply<{ message?: string }>;
  verifyOtp: (code: EmailCode) => ApiReply<unknown>;
  userUpdatePassword: (change: PasswordChange) => ApiReply<unknown>;

  fetchBrokerCredentials: (authToken: string) => ApiReply<AccountListReply>;
  createUserBroker: (call: WithBody<AccountLogin<Partial<BrokerAccount>>>) => ApiReply<AccountListReply>;
  createMultipleUserBroker: (call: WithBody<{ raw_datas: AccountLogin[] }>) => ApiReply<AccountListReply>;
  createUserBrokerCredentials: (call: WithBody<Partial<BrokerAccount>>) => ApiReply<AccountListReply>;
  updateUserBrokerCredentials: (call: WithBody<AccountChange>) => ApiReply<AccountListReply>;
  updateUserBrokerCredentialsAll: (call: WithBody<{ copyTradeStatus: number }>) => ApiReply<AccountListReply>;
  updateMultipleUserBrokerCredentials: (
    call: WithBody<BrokerMultiplierUpdate[] | { data: BrokerMultiplierUpdate[] }>,
  ) => ApiReply<AccountListReply>;
  updateUserBrokerRole: (call: Authorized & { id: number }) => ApiReply<AccountListReply>;
  deleteUserBrokerCredentials: (call: Authorized & { id: number }) => ApiReply<AccountListReply>;

  createZerodhaToken: (call: WithBody<ZerodhaTokenRequest>) => ApiReply<AccountListReply>;
  storeUpstoxToken: (call: WithBody<UpstoxTokenRequest>) => ApiReply<AccountListReply>;
  /** The only request here that goes to a broker. Upstox does not accept the code from a web page. */
  exchangeUpstoxCode: (exchange: UpstoxCodeExchange) => ApiReply<{ access_token: string }>;
  storeKotakToken: (call: WithBody<LoginResult>) => ApiReply<unknown>;
  storeAngleOneToken: (call: Authorized & AccountTotp) => ApiReply<{ brokercredentials?: BrokerAccount[] }>;
  storeNirmalBangToken: (call: Authorized & AccountTotp) => ApiReply<{ brokercredentials?: BrokerAccount[] }>;
  refreshBrokerTokens: (authToken: string) => ApiReply<unknown>;
  kotakOtpGeneration: (call: KotakOtpRequest & { access_token: string }) => ApiReply<unknown>;
  validateOtp: (call: KotakOtpCheck & { access_token: string }) => ApiReply<unknown>;

  fetchUserSettings: (call: Authorized) => ApiReply<UserSettings>;
  resetUserSetting: (call: Authorized) => ApiReply<unknown>;
  /** Answers the whole record as it stands after the change. */
  upsertUserSetting: (call: WithBody<UserSettings>) => ApiReply<UserSettings>;
  fetchUserProfile: (call: Authorized) => ApiReply<{ data?: UserProfile }>;
  updateUserProfile: (call: WithBody<UserProfile>) => ApiReply<unknown>;
}
