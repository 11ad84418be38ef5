import { beforeEach, expect, it } from 'vitest';
import { catchErrors, connectGateway, type HttpReply, type HttpRequest } from '../../gateway';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model';
import { accountService } from './accountService';

type Name = keyof typeof accountService;

const authToken = 'user-token';
const login = { token_response: { user_session: {}, token_Data: {} } };

let sent: HttpRequest[];
let reply: HttpReply;
let logged: string;

beforeEach(() => {
  applyDeploymentSettings({
    account: { python_server_url: 'https://service/pavona' },
    gateway: { upstox_pos_url: 'https://upstox/v2' },
  } as DeploymentSettings);
  sent = [];
  logged = '';
  reply = { status: 200, body: '{"message":"done"}' };
  connectGateway({
    http: {
      send: async (request) => {
        sent.push(request);
        return reply;
      },
    },
    log: (...line) => {
      logged += JSON.stringify(line);
    },
    reportSubscriptionLimit: () => {},
  });
});

const ask = (name: Name, ...values: unknown[]) =>
  (accountService[name] as (...values: unknown[]) => Promise<unknown>)(...values);

it.each<[Name, unknown, string, unknown?]>([
  ['userLogin', { email: 'a@b.in', password: 'p' }, 'post /auth/login', { email: 'a@b.in', password: 'p' }],
  ['userRegister', { email: 'a@b.in' }, 'post /auth/register', { email: 'a@b.in' }],
  ['sendOtp', { email: 'a@b.in' }, 'post /auth/send-emailOtp', { email: 'a@b.in' }],
  [
    'verifyOtp',
    { email: 'a@b.in', otp: '123456', verification_type: 'phone' },
    'post /auth/verify-otp',
    { email: 'a@b.in', otp: '123456', verification_type: 'email' },
  ],
  ['userUpdatePassword', { email: 'a@b.in' }, 'post /auth/change-password', { email: 'a@b.in' }],
  ['userLogout', authToken, 'get /auth/logout'],
  ['userPreload', authToken, 'get /auth/preload'],

  ['fetchBrokerCredentials', authToken, 'get /brokercredentials/get'],
  ['createUserBroker', { reqPayload: login, authToken }, 'post /brokercredentials/create', login],
  [
    'createMultipleUserBroker',
    { reqPayload: { raw_datas: [login] }, authToken },
    'post /brokercredentials/upsert-multiple',
    { raw_datas: [login] },
  ],
  [
    'createUserBrokerCredentials',
    { reqPayload: { id: 7 }, authToken },
    'post /brokercredentials/upsert',
    { id: 7 },
  ],
  [
    'updateUserBrokerCredentials',
    { reqPayload: { id: 7, sl: -500 }, authToken },
    'put /brokercredentials/7',
    { id: 7, sl: -500 },
  ],
  [
    'updateUserBrokerCredentialsAll',
    { reqPayload: { copyTradeStatus: 1 }, authToken },
    'post /brokercredentials/updateAll',
    { copyTradeStatus: 1 },
  ],
  [
    'updateMultipleUserBrokerCredentials',
    { reqPayload: [{ id: 7 }], authToken },
    'put /brokercredentials/update-multiple',
    { data: [{ id: 7 }] },
  ],
  [
    'updateMultipleUserBrokerCredentials',
    { reqPayload: { data: [{ id: 7 }] }, authToken },
    'put /brokercredentials/update-multiple',
    { data: [{ id: 7 }] },
  ],
  ['updateUserBrokerRole', { id: 7, authToken }, 'post /brokercredentials/makePrimary/7', {}],
  ['deleteUserBrokerCredentials', { id: 7, authToken }, 'delete /brokercredentials/7', {}],

  ['storeUpstoxToken', { reqPayload: { id: 7 }, authToken }, 'post /broker_token/create-upstox', { id: 7 }],
  ['storeKotakToken', { reqPayload: { id: 7 }, authToken }, 'post /broker_token/create-kotak', { id: 7 }],
  [
    'createZerodhaToken',
    { reqPayload: { id: 7 }, authToken },
    'post /broker_token/create-zerodha',
    { id: 7 },
  ],
  [
    'storeAngleOneToken',
    { authToken, totp: '123456', brokerId: 7 },
    'get /broker_token/create-angle-one/7/123456',
  ],
  [
    'storeNirmalBangToken',
    { authToken, totp: '../1?', brokerId: 7 },
    'get /broker_token/create-nirmal-bang/7/..%2F1%3F',
  ],
  ['refreshBrokerTokens', authToken, 'get /broker_token/refresh'],
  [
    'kotakOtpGeneration',
    { access_token: authToken, clientId: 'c', mobileNumber: '9' },
    'post /broker_token/generate-kotak-otp',
    { clientId: 'c', mobileNumber: '9' },
  ],
  [
    'validateOtp',
    { access_token: authToken, otp: '1', sid: 's' },
    'post /broker_token/validate-kotak-otp',
    { otp: '1', sid: 's' },
  ],

  ['fetchUserSettings', { authToken }, 'get /settings/getSetting'],
  ['resetUserSetting', { authToken }, 'post /settings/reset', {}],
  ['upsertUserSetting', { reqPayload: { is_hedge: 1 }, authToken }, 'post /settings/upsert', { is_hedge: 1 }],
  ['fetchUserProfile', { authToken }, 'get /user/profile'],
  ['updateUserProfile', { reqPayload: { city: 'Pune' }, authToken }, 'put /user/profile', { city: 'Pune' }],
])('%s', async (name, payload, request, body) => {
  expect(await ask(name, payload)).toEqual({ data: { message: 'done' } });
  const [{ method, url, headers, body: text } = {} as HttpRequest] = sent;
  expect(`${method} ${url.replace('https://service/pavona', '')}`).toBe(request);
  expect(text && JSON.parse(text)).toEqual(body);
  expect(headers.authorization).toBe(
    JSON.stringify(payload).includes(authToken) ? 'Bearer user-token' : undefined,
  );
});

it('hands on a refusal without the secrets that it repeats, and logs none', async () => {
  reply = { status: 401, body: '{"message":"Wrong password hunter2"}' };
  const failure = await ask('userLogin', { email: 'a@b.in', password: 'hunter2' }).catch(String);
  expect(JSON.parse(failure as string)).toMatchObject({
    statusCode: 401,
    errorData: { message: 'Wrong password ***' },
  });

  reply = { status: 401, body: '{"message":"123456 is wrong for user-token"}' };
  await ask('storeAngleOneToken', { authToken, totp: '123456', brokerId: 7 }).catch(String);
  expect(logged).toContain('create-angle-one');

  reply = { status: 200, body: '{"isError":true,"message":"checksum abcdef is wrong"}' };
  expect(await ask('createZerodhaToken', { reqPayload: { checksum: 'abcdef' }, authToken })).toEqual({
    data: { isError: true, message: 'checksum *** is wrong' },
  });
  expect(logged).not.toMatch(/hunter2|123456|user-token/);
});

it.each<[Name, string, string | undefined]>([
  ['userLogout', '<html>Sign in to this network</html>', 'The answer cannot be read.'],
  ['userLogout', '', undefined],
  ['fetchUserSettings', '{"max_quantity":', 'The answer cannot be read.'],
])('%s tells %j from an answer', async (name, body, complaint) => {
  reply = { status: 200, body };
  const answer = ask(name, { authToken });
  if (complaint === undefined) expect(await answer).toEqual({ data: '' });
  else expect(catchErrors(await answer.catch((failure) => failure)).errorData?.message).toBe(complaint);
  expect(sent[0]?.timeout).toBe(30_000);
});

it('turns the code of an Upstox login into a session, or says why Upstox refuses', async () => {
  const exchange = {
    code: 'c 1',
    client_id: 'key',
    client_secret: 's',
    redirect_uri: 'https://app/upstox-redirect',
  };
  reply = { status: 200, body: '{"access_token":"session"}' };
  expect(await ask('exchangeUpstoxCode', exchange)).toEqual({ data: { access_token: 'session' } });
  expect(sent[0]).toMatchObject({ method: 'post', url: 'https://upstox/v2/login/authorization/token' });
  expect(Object.fromEntries(new URLSearchParams(sent[0]?.body))).toEqual(exchange);

  reply = { status: 400, body: '{"errors":[{"message":"Invalid Auth code"}]}' };
  await expect(ask('exchangeUpstoxCode', exchange)).rejects.toThrow('Invalid Auth code');
  reply = { status: 200, body: '<html>Maintenance</html>' };
  await expect(ask('exchangeUpstoxCode', exchange)).rejects.toThrow('Upstox has opened no session.');
});
