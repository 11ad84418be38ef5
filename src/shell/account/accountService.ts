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

/** Whoever waits learns of a silent service after this time, and can try again. */
const PATIENCE_MS = 30_000;

const request = async <Body>(
  method: HttpMethod,
  path: string,
  data: object = {},
  authToken?: string,
): Promise<ApiReply<Body>> => {
  const call = { method, url: deployment().account.python_server_url + path, data, authToken };
  const body = await callAPI<Body>({ ...call, isBearer: true, timeout: PATIENCE_MS });
  // Half an answer, or the page of something that stands between.
  if (typeof body === 'string' && body !== '') throw failureSaying('The answer cannot be read.');
  return { data: isRefusal(body) ? maskRepeated(body, call) : body };
};

/** The service also refuses in good replies. */
const isRefusal = (body: unknown): boolean => Boolean((body as { isError?: boolean } | null)?.isError);

const segment = encodeURIComponent;

/**
 * Asks the account service itself. Every function takes what its channel carries, so that the main process
 * answers a channel with it and a page in a plain browser calls it in the channel's place.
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
