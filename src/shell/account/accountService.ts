import { type ApiReply, callAPI, type HttpMethod, maskRepeated } from '../../gateway';
import { deployment } from '../../model';
import type { AccountRequests } from './channels';
import { failureSaying } from './failureSaying';
import { exchangeUpstoxCode } from './upstoxCode';

type AccountService = {
  [Name in keyof AccountRequests]: (
    ...values: Parameters<AccountRequests[Name]>
  ) => Promise<ReturnType<AccountRequests[Name]>>;
};

/** After this time a call without an answer fails, so that the user can try again. */
const PATIENCE_MS = 30_000;

const request = async <Body>(
  method: HttpMethod,
  path: string,
  data: object = {},
  authToken?: string,
): Promise<ApiReply<Body>> => {
  const call = { method, url: deployment().account.python_server_url + path, data, authToken };
  const body = await callAPI<Body>({ ...call, isBearer: true, timeout: PATIENCE_MS });
  // A text is only half an answer, or the page of some server in between.
  if (typeof body === 'string' && body !== '') throw failureSaying('The answer cannot be read.');
  return { data: isRefusal(body) ? maskRepeated(body, call) : body };
};

/** Whether the service refuses, which it also does in replies of status 200. */
const isRefusal = (body: unknown): boolean => Boolean((body as { isError?: boolean } | null)?.isError);

const segment = encodeURIComponent;

/**
 * Asks the account service itself. Each function takes what the channel of the same name carries. The main process
 * answers the channel with it; a page in a plain browser has no channels, and calls it directly.
 */
export const accountService: AccountService = {
  userLogin: (credentials) => request('post', '/auth/login', credentials),
  userRegister: (signUp) => request('post', '/auth/register', signUp),
  userPreload: (authToken) => request('get', '/auth/preload', {}, authToken),
  userLogout: (authToken) => request('get', '/auth/logout', {}, authToken),
  sendOtp: (to) => request('post', '/auth/send-emailOtp', to),
  verifyOtp: (code) => request('post', '/auth/verify-otp', { ...code, verification_type: 'email' }),
  userUpdatePassword: (change) => request('post', '/auth/change-password', change),

  fetchBrokerCredentials: (authToken) => request('get', '/brokercredentials/get', {}, authToken),
  createUserBroker: ({ reqPayload, authToken }) =>
    request('post', '/brokercredentials/create', reqPayload, authToken),
  createMultipleUserBroker: ({ reqPayload, authToken }) =>
    request('post', '/brokercredentials/upsert-multiple', reqPayload, authToken),
  createUserBrokerCredentials: ({ reqPayload, authToken }) =>
    request('post', '/brokercredentials/upsert', reqPayload, authToken),
  updateUserBrokerCredentials: ({ reqPayload, authToken }) =>
    request('put', `/brokercredentials/${segment(reqPayload.id)}`, reqPayload, authToken),
  updateUserBrokerCredentialsAll: ({ reqPayload, authToken }) =>
    request('post', '/brokercredentials/updateAll', reqPayload, authToken),
  updateMultipleUserBrokerCredentials: ({ reqPayload, authToken }) =>
    request(
      'put',
      '/brokercredentials/update-multiple',
      Array.isArray(reqPayload) ? { data: reqPayload } : reqPayload,
      authToken,
    ),
  updateUserBrokerRole: ({ id, authToken }) =>
    request('post', `/brokercredentials/makePrimary/${segment(id)}`, {}, authToken),
  deleteUserBrokerCredentials: ({ id, authToken }) =>
    request('delete', `/brokercredentials/${segment(id)}`, {}, authToken),

  storeUpstoxToken: ({ reqPayload, authToken }) =>
    request('post', '/broker_token/create-upstox', reqPayload, authToken),
  storeKotakToken: ({ reqPayload, authToken }) =>
    request('post', '/broker_token/create-kotak', reqPayload, authToken),
  exchangeUpstoxCode: async (exchange) => ({ data: await exchangeUpstoxCode(exchange) }),
  createZerodhaToken: ({ reqPayload, authToken }) =>
    request('post', '/broker_token/create-zerodha', reqPayload, authToken),
  storeAngleOneToken: ({ authToken, totp, brokerId }) =>
    request('get', `/broker_token/create-angle-one/${segment(brokerId)}/${segment(totp)}`, {}, authToken),
  storeNirmalBangToken: ({ authToken, totp, brokerId }) =>
    request('get', `/broker_token/create-nirmal-bang/${segment(brokerId)}/${segment(totp)}`, {}, authToken),
  refreshBrokerTokens: (authToken) => request('get', '/broker_token/refresh', {}, authToken),
  kotakOtpGeneration: ({ access_token, ...account }) =>
    request('post', '/broker_token/generate-kotak-otp', account, access_token),
  validateOtp: ({ access_token, ...check }) =>
    request('post', '/broker_token/validate-kotak-otp', check, access_token),

  fetchUserSettings: ({ authToken }) => request('get', '/settings/getSetting', {}, authToken),
  resetUserSetting: ({ authToken }) => request('post', '/settings/reset', {}, authToken),
  upsertUserSetting: ({ reqPayload, authToken }) =>
    request('post', '/settings/upsert', reqPayload, authToken),
  fetchUserProfile: ({ authToken }) => request('get', '/user/profile', {}, authToken),
  updateUserProfile: ({ reqPayload, authToken }) => request('put', '/user/profile', reqPayload, authToken),
};
