import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  catchErrors,
  fetchInteractiveLogin,
  fetchXtsBalance,
  fetchXtsOrder,
  fetchXtsOrderBook,
  type LoginResult,
} from '../../src/gateway';
import { accountService } from '../../src/shell/account';
import { demoUsers, oneTimeCode, type Sandbox, type TradingAccount } from '../index';
import { openSandbox } from '../testing/openSandbox';
import { orderRequest } from '../testing/orderRequest';
import { signIn as signInAtBroker } from '../testing/signIn';
import { type PaperOrder, UserStore } from './userStore';

let folder: string;
let dataFile: string;
let sandbox: Sandbox;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'sandbox-'));
  dataFile = join(folder, 'users');
  sandbox = await openSandbox({ dataFile });
});
afterEach(async () => {
  await sandbox.stop();
  rmSync(folder, { recursive: true });
});

const [paperTrader, familyTrader] = demoUsers as [(typeof demoUsers)[0], (typeof demoUsers)[0]];
const signIn = async ({ email, password }: { email: string; password: string }) => {
  const { data } = await accountService.userLogin({ email, password });
  return { ...data, authToken: data.access_token! };
};
const refusal = (call: Promise<unknown>) =>
  call.then(
    () => 'none',
    (failure) => (catchErrors(failure) as { errorData?: { message?: string } }).errorData?.message,
  );
const lastCode = () => sandbox.mails.at(-1)?.text.slice(-6) ?? '';

it('takes a new user from sign-up over the mailed code to a new password', async () => {
  const email = 'new@pavona.test';
  const signUp = {
    email,
    password: 'First@123',
    first_name: 'N',
    last_name: 'U',
    phone_number: '9876543210',
    state: 27,
    city: 'Pune',
  };
  const { data } = await accountService.userRegister(signUp);
  expect(data).toMatchObject({
    setting: { isPaperMode: 1 },
    user_data: { email, isEmailVerified: 0 },
    brokercredentials: [],
  });
  expect(await refusal(accountService.userRegister(signUp))).toBe('This email is already registered');

  await accountService.sendOtp({ email });
  expect(await refusal(accountService.verifyOtp({ email, otp: '000000' }))).toBe('Invalid or expired OTP');
  await accountService.verifyOtp({ email, otp: lastCode() });
  const { data: profile } = await accountService.fetchUserProfile({ authToken: data.access_token! });
  expect(profile).toMatchObject({ data: { isEmailVerified: 1, city: 'Pune' } });

  await accountService.userUpdatePassword({ email, otp: lastCode(), new_password: 'Second@123' });
  expect(await refusal(signIn(signUp))).toBe('Invalid email or password');
  await accountService.userUpdatePassword({ email, old_password: 'Second@123', new_password: 'Third@123' });
  const { authToken } = await signIn({ email, password: 'Third@123' });
  await accountService.userLogout(authToken);
  expect(await refusal(accountService.userPreload(authToken))).toContain('session has expired');

  const unknown = await accountService.sendOtp({ email: 'nobody@pavona.test' });
  expect(unknown.data.message).toContain('Failed to send OTP');
});

it('merges settings, clears a key by null and answers the whole record', async () => {
  const { authToken } = await signIn(paperTrader);
  const save = async (reqPayload: object) =>
    (await accountService.upsertUserSetting({ reqPayload, authToken })).data;
  expect(await save({ max_strike: 3, lot_multiplier: 4 })).toMatchObject({ max_strike: 3, isPaperMode: 1 });
  expect(await save({ max_strike: null })).not.toHaveProperty('max_strike');
  await accountService.resetUserSetting({ authToken });
  expect((await accountService.fetchUserSettings({ authToken })).data).toMatchObject({ lot_multiplier: 1 });
});

it('keeps paper orders under one number each', async () => {
  const { authToken } = await signIn(paperTrader);
  const account = {
    id: -1,
    brokerServer: '',
    brokerName: 'PaperTrade',
    token: { access_token: authToken },
  } as const;
  const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!;
  const order = orderRequest(contract, 'PaperTrade', { orderType: 'LIMIT', limitPrice: 100 });
  await fetchXtsOrder(order, account);
  await fetchXtsOrder(order, account);
  await fetchXtsOrder({ ...order, order_id: 1, orderType: 'MARKET' }, account);
  const { data } = (await fetchXtsOrderBook({}, account)) as { data: { data: PaperOrder[] } };
  expect(data.data.map(({ order_id, status }) => [order_id, status])).toEqual([
    [1, 'Execute'],
    [2, 'New'],
  ]);
  expect(await refusal(fetchXtsOrder({ ...order, orderQuantity: 64 }, account))).toContain('lot size 65');
  await fetchXtsOrder({ ...order, exchangeInstrumentID: contract.ids.xts }, account);
  const other = { ...order, exchangeInstrumentID: Number(contract.ids.xts) + 1 };
  expect(await refusal(fetchXtsOrder(other, account))).toContain('differ');
});

describe('broker accounts', () => {
  it('start with an XTS primary, two more XTS accounts and one at every other broker, all connected', async () => {
    const { brokercredentials = [] } = await signIn(familyTrader);
    expect(
      brokercredentials.map((each) => [each.brokerName, each.role, each.copyTradeStatus, each.multiplier]),
    ).toEqual([
      ['xts', 'primary', 1, 1],
      ['xts', 'secondary', 1, 0.5],
      ['xts', 'secondary', 1, 2],
      ...['Zerodha', 'Upstox', 'Kotak', 'AngleOne', 'multitrade', 'Greek', 'Kambala'].map((name) => [
        name,
        'secondary',
        name === 'AngleOne' ? 0 : 1,
        1,
      ]),
    ]);
    const funds = brokercredentials.map((account) =>
      fetchXtsBalance({ userId: account.client_code }, account),
    );
    expect(JSON.stringify(await Promise.all(funds))).not.toMatch(/Not_Ok|error":"[^"]/);
  });

  it('are created with the login of their broker, changed, made primary and deleted', async () => {
    const { authToken } = await signIn(paperTrader);
    const list = async (
      call: Promise<{ data: { data?: { id: number; role?: string; multiplier?: number | null }[] } }>,
    ) => (await call).data.data?.map(({ id, role, multiplier }) => [id, role, multiplier]);
    const create = async (broker: 'xts' | 'multitrade') => {
      const {
        id: _id,
        token: _token,
        interactiveUserId: _user,
        ...data
      } = sandbox.brokerAccount(sandbox.exchange.open(broker));
      const token_response = (await fetchInteractiveLogin(data)) as LoginResult;
      return list(accountService.createUserBroker({ reqPayload: { data, token_response }, authToken }));
    };
    expect(await create('xts')).toEqual([[1, 'primary', 1]]);
    expect(await create('multitrade')).toEqual([
      [1, 'primary', 1],
      [2, 'secondary', 1],
    ]);
    const { data } = await accountService.fetchBrokerCredentials(authToken);
    expect(data.data?.[0]).toMatchObject({
      interactiveUserId: data.data?.[0]?.client_code,
      isInvestorClient: 1,
    });

    const change = { id: 2, multiplier: 3 };
    expect(
      await list(accountService.updateUserBrokerCredentials({ reqPayload: change, authToken })),
    ).toContainEqual([2, 'secondary', 3]);
    const both = [
      { id: 1, multiplier: 5 },
      { id: 2, multiplier: 6 },
    ];
    await accountService.updateMultipleUserBrokerCredentials({ reqPayload: both, authToken });
    expect(await list(accountService.updateUserBrokerRole({ id: 2, authToken }))).toEqual([
      [1, 'secondary', 5],
      [2, 'primary', 6],
    ]);
    expect(await list(accountService.deleteUserBrokerCredentials({ id: 1, authToken }))).toEqual([
      [2, 'primary', 6],
    ]);
    expect(await refusal(accountService.deleteUserBrokerCredentials({ id: 1, authToken }))).toBe(
      'Broker account not found',
    );
  });

  it.each([
    ['POST', 'create', { data: { brokerServer: 'XTS-Morvel' } }, 'token_response is required'],
    ['POST', 'upsert', { brokerServer: 'Nobody' }, 'brokerServer is unknown'],
    ['PUT', 'update-multiple', { data: [{ id: 1, multipler: 2 }] }, 'multipler is not allowed'],
    ['PUT', '99', { id: 99, multiplier: 2 }, 'Broker account not found'],
  ])('%s %s refuses %j', async (method, path, body, message) => {
    const { authToken } = await signIn(familyTrader);
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${authToken}` };
    const address = `${sandbox.settings.account.python_server_url}/brokercredentials/${path}`;
    const reply = await fetch(address, { method, headers, body: JSON.stringify(body) });
    expect([reply.ok, await reply.json()]).toEqual([false, { message }]);
  });

  it('get a Zerodha or an Upstox session for the code of the login page', async () => {
    const { authToken } = await signIn(paperTrader);
    const { brokerLoginPages, webAddress } = sandbox.settings.app;
    const record = (client: TradingAccount) => {
      const { InteractiveApiKey, InteractiveSecretKey, interactiveUserId } = client.credentials;
      return { InteractiveApiKey, InteractiveSecretKey, interactiveUserId };
    };

    const kite = sandbox.exchange.open('Zerodha');
    const { InteractiveApiKey: key, InteractiveSecretKey: secret } = kite.credentials;
    const kiteBack = await signInAtBroker(`${brokerLoginPages.zerodha}?v=3&api_key=${key}`, kite);
    const request_token = kiteBack.searchParams.get('request_token') ?? '';
    const checksum = createHash('sha256')
      .update(key + request_token + secret)
      .digest('hex');
    const zerodha = { ...record(kite), brokerServer: 'Zerodha', request_token, checksum } as const;
    await accountService.createZerodhaToken({ reqPayload: zerodha, authToken });
    const again = await accountService.createZerodhaToken({ reqPayload: zerodha, authToken });
    expect(again.data).toMatchObject({ isError: true, message: 'Token is invalid or has expired.' });

    const upstox = sandbox.exchange.open('Upstox');
    const { InteractiveApiKey: client_id, InteractiveSecretKey: client_secret } = upstox.credentials;
    const redirect_uri = `${webAddress}/upstox-redirect`;
    const query = new URLSearchParams({ client_id, redirect_uri, response_type: 'code', state: 'mine' });
    const back = await signInAtBroker(`${brokerLoginPages.upstox}?${query}`, upstox);
    expect(back.searchParams.get('state')).toBe('mine');
    const code = back.searchParams.get('code') ?? '';
    const exchange = {
      code,
      client_id,
      client_secret,
      redirect_uri,
      grant_type: 'authorization_code',
    } as const;
    const { access_token = '' } = (await accountService.exchangeUpstoxCode(exchange)).data;
    const reqPayload = { ...record(upstox), access_token, InteractiveUrl: '', MarketUrl: '' };
    const { data } = await accountService.storeUpstoxToken({ reqPayload, authToken });

    const funds = (data.data ?? []).map((account) => fetchXtsBalance({ userId: '' }, account));
    expect(await Promise.all(funds)).toMatchObject(Array(2).fill({ data: { status: 'success' } }));
  });

  it('get a new AngelOne session for the code that the user types', async () => {
    const { authToken, brokercredentials = [] } = await signIn(familyTrader);
    const {
      id: brokerId,
      client_code,
      token,
    } = brokercredentials.find((each) => each.brokerName === 'AngleOne')!;
    const totp = oneTimeCode(sandbox.exchange.account(client_code!));
    const { data } = await accountService.storeAngleOneToken({ authToken, brokerId, totp });
    expect(data.brokercredentials?.find(({ id }) => id === brokerId)?.token).not.toEqual(token);
    expect(
      await refusal(accountService.storeAngleOneToken({ authToken, brokerId, totp: '000000' })),
    ).toContain('Invalid');
  });
});

it('loses nothing that it has confirmed, wherever a kill cuts its file', async () => {
  const { authToken } = await signIn(paperTrader);
  const before = readFileSync(dataFile).length;
  await accountService.upsertUserSetting({ reqPayload: { max_strike: 7 }, authToken });
  const whole = readFileSync(dataFile);
  const copy = join(folder, 'cut');
  for (let length = before; length <= whole.length; length++) {
    writeFileSync(copy, whole.subarray(0, length));
    const user = new UserStore(copy).byToken(authToken);
    // The last byte only ends the line.
    expect(user?.settings.max_strike).toBe(length >= whole.length - 1 ? 7 : undefined);
  }
});

it('has everything again after a restart, at its new address', async () => {
  const { authToken } = await signIn(familyTrader);
  await sandbox.stop();
  sandbox = await openSandbox({ dataFile });
  const { data } = await accountService.userPreload(authToken);
  const [primary] = data.brokercredentials ?? [];
  expect((await fetchXtsBalance({ userId: primary!.client_code }, primary!)).data).toMatchObject({
    type: 'success',
  });
});
