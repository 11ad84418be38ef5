import { randomUUID, scryptSync, timingSafeEqual } from 'node:crypto';
import { BrokerServerMapper, type LoginResult } from '../../src/gateway';
import {
  type BrokerAccount,
  type BrokerServerKey,
  type BrokersAlias,
  now,
  type TokenData,
} from '../../src/model';
import type { AccountBootstrapData, UserSettings } from '../../src/model/user/records';
import { openTokens } from '../brokers/accounts';
import { contractBySymbol, type World } from '../brokers/broker';
import { redeemKambalaCode } from '../brokers/kambala';
import { kotakSessionId } from '../brokers/kotak';
import { openZerodhaSession } from '../brokers/zerodha';
import { isRightCode, oneTimeCode } from '../exchange/oneTimeCode';
import type { Credentials, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Fields,
  failure,
  type Handler,
  isFilled,
  isNumber,
  isNumberText,
  isText,
  json,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import { Refusal, refuseUnless } from '../refusal';
import type { PaperOrder, User, UserStore } from './userStore';

/** The settings of a user who has changed nothing: without a broker there is only paper trading. */
const defaultSettings = (id: number): UserSettings => ({
  user_id: id,
  isPaperMode: 1,
  theme_mode: 'light',
  quantity_mode: '0',
  open_order_type: 'Market',
  time_in_force: 'Day',
  hedge_interval: 5,
  lot_multiplier: 1,
});

const digest = (email: string, password: string): string =>
  scryptSync(password, email, 32, { N: 1024 }).toString('hex');

const isPassword = (user: User, password: unknown): boolean =>
  typeof password === 'string' &&
  timingSafeEqual(Buffer.from(user.password), Buffer.from(digest(user.email, password)));

/** A code that went out by mail, and until when it counts. */
interface MailedCode {
  code: string;
  until: number;
}

const codeLifetime = 10 * 60_000;

/** Pavona's own service: users with their settings, their broker accounts and their paper orders. */
export class AccountService {
  readonly service: Service;
  #mailed = new Map<string, MailedCode>();

  constructor(
    private readonly world: World,
    readonly store: UserStore,
    private readonly send: (mail: { to: string; text: string }) => void,
  ) {
    this.service = serviceOf(
      'pavona',
      {
        ...callsBelow('/auth', this.#authCalls()),
        ...callsBelow('/settings', this.#settingsCalls()),
        ...callsBelow('/brokercredentials', this.#accountCalls()),
        ...callsBelow('/broker_token', this.#tokenCalls()),
        ...callsBelow('/orders', this.#paperCalls()),
        'GET /user/profile': (request) => json({ data: this.#user(request).profile }),
        'PUT /user/profile': (request) => {
          const user = this.#user(request);
          const { email: _fixed, ...changes } = request.json();
          this.store.save({ id: user.id, profile: { ...user.profile, ...changes } });
          return json({ data: user.profile });
        },
      },
      (message, status = 400) => failure(status, message),
    );
  }

  #user(request: ServiceRequest): User {
    const [, token = ''] = request.header('authorization').match(/^Bearer (.+)$/) ?? [];
    const user = this.store.byToken(token);
    refuseUnless(user, 'Your session has expired. Please login again.', 401);
    return user;
  }

  /** What the program starts with, in a new session of its own. */
  #signIn(user: User): Answer {
    const token = randomUUID();
    this.store.save({ id: user.id, tokens: [...user.tokens, token] });
    return json(this.#bootstrap(user, token));
  }

  #bootstrap = (user: User, access_token: string): AccountBootstrapData => ({
    setting: user.settings,
    user_data: user.profile,
    brokercredentials: user.accounts,
    access_token,
  });

  #authCalls(): Record<string, Handler> {
    return {
      'POST /login': (request) => {
        const body = request.json();
        checkFields(body, { email: isFilled, password: isFilled });
        const user = this.store.byEmail(String(body.email));
        refuseUnless(user && isPassword(user, body.password), 'Invalid email or password', 401);
        return this.#signIn(user);
      },
      'POST /register': (request) => {
        const { password, ...profile } = request.json();
        checkFields(profile, {
          first_name: isFilled,
          last_name: isFilled,
          email: isFilled,
          phone_number: (number) => /^[6-9]\d{9}$/.test(String(number)),
          state: (state) => Number(state) > 0,
          city: isFilled,
          'referral_code?': isText,
        });
        refuseUnless(isFilled(password), 'password is required');
        const email = String(profile.email).trim().toLowerCase();
        refuseUnless(!this.store.byEmail(email), 'This email is already registered', 409);
        return this.#signIn(this.register(email, String(password), { ...profile, isEmailVerified: 0 }));
      },
      'GET /preload': (request) => {
        const user = this.#user(request);
        return json(this.#bootstrap(user, request.header('authorization').slice('Bearer '.length)));
      },
      'GET /logout': (request) => {
        const user = this.#user(request);
        const token = request.header('authorization').slice('Bearer '.length);
        this.store.save({ id: user.id, tokens: user.tokens.filter((each) => each !== token) });
        return json({});
      },
      'POST /send-emailOtp': (request) => {
        const body = request.json();
        checkFields(body, { email: isText });
        const user = this.store.byEmail(String(body.email));
        if (!user) return json({ message: 'Failed to send OTP. The email is not registered.' });
        const code = String(100_000 + Math.floor(this.world.random() * 900_000));
        this.#mailed.set(user.email, { code, until: now() + codeLifetime });
        this.send({ to: user.email, text: `Your verification code is ${code}` });
        return json({ message: 'OTP sent successfully' });
      },
      'POST /verify-otp': (request) => {
        const body = request.json();
        checkFields(body, { email: isFilled, otp: isFilled, verification_type: ['email'] });
        const user = this.#userWithCode(body);
        this.store.save({ id: user.id, profile: { ...user.profile, isEmailVerified: 1 } });
        return json({ message: 'OTP verified successfully' });
      },
      'POST /change-password': (request) => {
        const body = request.json();
        checkFields(body, {
          email: isFilled,
          new_password: isFilled,
          'otp?': isText,
          'old_password?': isText,
        });
        const email = String(body.email);
        const user = body.old_password === undefined ? this.#userWithCode(body) : this.store.byEmail(email);
        const isAllowed = user && (body.old_password === undefined || isPassword(user, body.old_password));
        refuseUnless(isAllowed, 'The old password is wrong', 401);
        this.#mailed.delete(user.email);
        this.store.save({ id: user.id, password: digest(user.email, String(body.new_password)) });
        return json({ message: 'Password updated successfully' });
      },
    };
  }

  #userWithCode({ email, otp }: Fields): User {
    const user = this.store.byEmail(String(email));
    const mailed = user && this.#mailed.get(user.email);
    refuseUnless(user && mailed?.code === otp && now() < (mailed?.until ?? 0), 'Invalid or expired OTP');
    return user;
  }

  /** Makes a user who trades on paper. */
  register(email: string, password: string, profile: User['profile']): User {
    return this.store.add((id) => ({
      email,
      password: digest(email, password),
      tokens: [],
      profile: { ...profile, email, user_id: id },
      settings: defaultSettings(id),
      accounts: [],
    }));
  }

  #settingsCalls(): Record<string, Handler> {
    return {
      'GET /getSetting': (request) => json(this.#user(request).settings),
      'POST /upsert': (request) => {
        const user = this.#user(request);
        const settings = Object.fromEntries(
          Object.entries({ ...user.settings, ...request.json(), user_id: user.id }).filter(
            ([, value]) => value !== null,
          ),
        );
        this.store.save({ id: user.id, settings });
        return json(settings);
      },
      'POST /reset': (request) => {
        const user = this.#user(request);
        // A reset keeps where orders go, because that is no matter of taste.
        const settings = { ...defaultSettings(user.id), isPaperMode: user.settings.isPaperMode };
        this.store.save({ id: user.id, settings });
        return json({});
      },
    };
  }

  #accountCalls(): Record<string, Handler> {
    const list = ({ accounts }: User) => json({ data: accounts });
    const change = (user: User, accounts: BrokerAccount[]): Answer => {
      this.store.save({ id: user.id, accounts });
      return list(user);
    };
    const own = (user: User, id: unknown): BrokerAccount => {
      const account = user.accounts.find((each) => each.id === Number(id));
      refuseUnless(account, 'Broker account not found', 404);
      return account;
    };
    const logins = (user: User, records: unknown): Answer => {
      refuseUnless(Array.isArray(records) && records.length > 0, 'raw_datas is required');
      for (const record of records) {
        const { data, token_response } = record ?? {};
        // An account that is switched off may be saved without a login at its broker.
        const mayLackSession = token_response && data?.copyTradeStatus === 0;
        refuseUnless(
          data && (mayLackSession || sessionOf(data, token_response)),
          'token_response is required',
        );
        this.#saveSent(user, data, token_response);
      }
      return list(user);
    };

    return {
      'GET /get': (request) => list(this.#user(request)),
      'POST /create': (request) => logins(this.#user(request), [request.json()]),
      'POST /upsert-multiple': (request) => logins(this.#user(request), request.json().raw_datas),
      'POST /upsert': (request) => {
        const user = this.#user(request);
        const data: Partial<BrokerAccount> = request.json();
        this.#saveSent(user, data, sessionOf(data) ? undefined : this.#logIn(data));
        return list(user);
      },
      'POST /updateAll': (request) => {
        const user = this.#user(request);
        const body = request.json();
        checkFields(body, { copyTradeStatus: [0, 1] });
        return change(
          user,
          user.accounts.map((account) => ({ ...account, ...body })),
        );
      },
      'PUT /update-multiple': (request) => {
        const user = this.#user(request);
        const { data } = request.json();
        refuseUnless(Array.isArray(data), 'data is required');
        for (const row of data) {
          checkFields(row ?? {}, multiplierFields);
          own(user, row.id);
        }
        return change(
          user,
          user.accounts.map((account) => ({
            ...account,
            ...data.find(({ id }) => Number(id) === account.id),
            id: account.id,
          })),
        );
      },
      'PUT /*': (request) => {
        const user = this.#user(request);
        const account = own(user, request.parts[0]);
        const changed = { ...account, ...request.json(), id: account.id };
        return change(
          user,
          user.accounts.map((each) => (each === account ? changed : each)),
        );
      },
      'POST /makePrimary/*': (request) => {
        const user = this.#user(request);
        const primary = own(user, request.parts[0]);
        return change(
          user,
          user.accounts.map((account) => ({
            ...account,
            role: account === primary ? 'primary' : 'secondary',
          })),
        );
      },
      'DELETE /*': (request) => {
        const user = this.#user(request);
        const account = own(user, request.parts[0]);
        return change(
          user,
          user.accounts.filter((each) => each !== account),
        );
      },
    };
  }

  #saveSent(user: User, data: Partial<BrokerAccount>, login?: Partial<LoginResult>): void {
    const isKnown = !data.id || user.accounts.some(({ id }) => id === Number(data.id));
    refuseUnless(isKnown, 'Broker account not found', 404);
    this.saveAccount(user, data, login);
  }

  /** Logs an account in that comes without a session. */
  #logIn(data: Partial<BrokerAccount>): Partial<LoginResult> {
    const server = BrokerServerMapper[data.brokerServer as BrokerServerKey];
    refuseUnless(server, 'brokerServer is unknown');
    const { payload, totp, totp_secret } = data;
    const client = payload
      ? redeemKambalaCode(this.world, payload.code, payload.checksum)
      : this.#clientAt(server.brokerName, data);
    const isCodeAsked = ['AngleOne', 'XTS-NirmalBang'].includes(String(data.brokerServer));
    refuseUnless(
      client?.clientCode === clientOf(data) &&
        (!totp_secret || totp_secret === client.credentials.totp_secret) &&
        (!isCodeAsked || isRightCode(client, totp)),
      'Invalid credentials or one-time code',
    );
    const { clientCode, isDealer } = client;
    const result = { userID: clientCode, clientCodes: [clientCode], isInvestorClient: !isDealer };
    return { token_Data: openTokens(this.world, client), user_session: { result } };
  }

  /** Keeps a new account or the changes of an old one, with the session that its broker's login gave. */
  saveAccount(user: User, data: Partial<BrokerAccount>, login?: Partial<LoginResult>): BrokerAccount {
    const server = BrokerServerMapper[data.brokerServer as BrokerServerKey];
    refuseUnless(server, 'brokerServer is unknown');
    const { totp, payload, request_token, checksum, is_preload, accessToken, ...kept } = data;
    const old = user.accounts.find(
      (account) =>
        account.id === Number(data.id) ||
        (!data.id && account.brokerServer === data.brokerServer && clientOf(account) === clientOf(data)),
    );
    const lastAccountId = (user.lastAccountId ?? user.accounts.at(-1)?.id ?? 0) + (old ? 0 : 1);
    const account: BrokerAccount = {
      copyTradeStatus: 1,
      multiplier: 1,
      role: user.accounts.length === 0 ? 'primary' : 'secondary',
      ...old,
      // An account is sent whole, so one that comes without a proxy has none.
      ...(old?.proxyConfig && { proxyConfig: null }),
      ...kept,
      ...clientFields(data, login),
      id: old?.id ?? lastAccountId,
      brokerServer: String(data.brokerServer),
      brokerName: data.brokerName ?? old?.brokerName ?? server.brokerName,
      token: sessionOf(data, login) ?? old?.token ?? null,
    };
    const accounts = old
      ? user.accounts.map((each) => (each === old ? account : each))
      : [...user.accounts, account];
    this.store.save({ id: user.id, accounts, lastAccountId });
    return account;
  }

  #tokenCalls(): Record<string, Handler> {
    const refused = (error: unknown): Answer => {
      if (!(error instanceof Refusal)) throw error;
      return json({ isError: true, message: error.message });
    };

    /** For brokers whose login needs a code that the user types, the service logs in itself. */
    const withTypedCode =
      (broker: BrokersAlias): Handler =>
      (request) => {
        const user = this.#user(request);
        const [id, code] = request.parts;
        const account = user.accounts.find((each) => each.id === Number(id) && each.brokerName === broker);
        const client = account && this.#clientAt(broker, account);
        refuseUnless(client && isRightCode(client, code), 'Invalid credentials or one-time code', 401);
        this.saveAccount(user, account, { token_Data: openTokens(this.world, client) });
        return json({ brokercredentials: user.accounts });
      };

    return {
      'POST /create-zerodha': (request) => {
        const user = this.#user(request);
        const { request_token, checksum, ...account } = request.json();
        try {
          const { access_token, public_token } = openZerodhaSession(this.world, {
            api_key: String(account.InteractiveApiKey),
            request_token: String(request_token),
            checksum: String(checksum),
          });
          const interactive_token = `token ${account.InteractiveApiKey}:${access_token}`;
          this.#saveSent(user, account, { token_Data: { interactive_token, market_token: public_token } });
          return json({ data: user.accounts });
        } catch (error) {
          return refused(error);
        }
      },
      'POST /create-upstox': (request) => {
        const user = this.#user(request);
        const { access_token, ...account } = request.json();
        try {
          this.world.exchange.session('Upstox', String(access_token));
          const token_Data = { interactive_token: String(access_token) };
          this.#saveSent(user, { ...account, brokerServer: 'Upstox' }, { token_Data });
          return json({ data: user.accounts });
        } catch (error) {
          return refused(error);
        }
      },
      'POST /create-kotak': (request) => {
        const user = this.#user(request);
        const login = request.json() as Partial<LoginResult>;
        const { account: client } = this.world.exchange.session(
          'Kotak',
          login.token_Data?.interactive_token ?? '',
        );
        const account = user.accounts.find((each) => each.interactiveUserId === client.clientCode);
        refuseUnless(account, 'Broker account not found', 404);
        this.saveAccount(user, account, login);
        return json({ data: user.accounts });
      },
      'POST /generate-kotak-otp': (request) => {
        const user = this.#user(request);
        const body = request.json();
        checkFields(body, {
          clientId: isFilled,
          clientSecret: isFilled,
          password: isFilled,
          mobileNumber: isFilled,
        });
        const client = this.world.exchange.find('Kotak', {
          InteractiveApiKey: String(body.clientId),
          InteractiveSecretKey: String(body.clientSecret),
          password: String(body.password),
          marketUserId: String(body.mobileNumber),
        });
        refuseUnless(client, 'Invalid credentials', 401);
        this.send({ to: user.email, text: `Your Kotak code is ${oneTimeCode(client)}` });
        const { token } = this.world.exchange.openSession(client);
        return json({ data: { userId: client.clientCode, sid: kotakSessionId(token), Auth: token } });
      },
      'POST /validate-kotak-otp': (request) => {
        this.#user(request);
        const body = request.json();
        checkFields(body, {
          otp: isFilled,
          userId: isFilled,
          sid: isFilled,
          Auth: isFilled,
          Authorization: isFilled,
        });
        const { account: client, token } = this.world.exchange.session('Kotak', String(body.Auth));
        const isOwn = body.userId === client.clientCode && body.sid === kotakSessionId(token);
        refuseUnless(isOwn && isRightCode(client, body.otp), 'Invalid OTP', 401);
        return json({ data: openTokens(this.world, client) });
      },
      'GET /create-angle-one/*': withTypedCode('AngleOne'),
      'GET /create-nirmal-bang/*': withTypedCode('xts'),
      'GET /refresh': (request) => {
        const user = this.#user(request);
        for (const account of user.accounts) {
          const client = this.#clientAt(account.brokerName, account);
          if (client) this.saveAccount(user, account, { token_Data: openTokens(this.world, client) });
        }
        return json({ data: user.accounts });
      },
    };
  }

  /** The client whom a broker would let in with the credentials of an account. */
  #clientAt(broker: BrokersAlias, account: Partial<BrokerAccount>): TradingAccount | undefined {
    const names = [
      'InteractiveApiKey',
      'InteractiveSecretKey',
      'MarketApiKey',
      'MarketSecretKey',
      'password',
    ] as const;
    const known = names.filter((name) => account[name]).map((name) => [name, account[name]]);
    return known.length > 0
      ? this.world.exchange.find(broker, Object.fromEntries(known) as Partial<Credentials>)
      : undefined;
  }

  #paperCalls(): Record<string, Handler> {
    return {
      'GET /get': (request) => json({ data: this.#user(request).paperOrders }),
      'POST /create': (request) => {
        const user = this.#user(request);
        const { order_id, ...changes } = request.json();
        const old = user.paperOrders[Number(order_id) - 1];
        const order = { ...old, ...changes } as PaperOrder;
        checkPaperOrder(order);
        if (!old) this.#checkPaperContract(order);
        order.order_id = old?.order_id ?? user.paperOrders.length + 1;
        this.store.save({ id: user.id, paperOrder: order });
        return json({ data: order });
      },
    };
  }

  /** On paper there is no freeze quantity, and the id is that of the user's own broker, whichever it is. */
  #checkPaperContract({ instrument_token, exchange, tradingsymbol, quantity }: PaperOrder): void {
    const { ids, underlying } = contractBySymbol(this.world, 'PaperTrade', tradingsymbol, exchange);
    const isItsId = Object.values(ids).some((id) => String(id) === String(instrument_token));
    refuseUnless(isItsId, 'tradingsymbol and instrument_token differ');
    refuseUnless(
      Number(quantity) % underlying.lotSize === 0,
      `Quantity must be a multiple of the lot size ${underlying.lotSize}`,
    );
  }
}

const isMultiplier = (value: unknown): boolean => value === null || (isNumber(value) && Number(value) >= 0);

const multiplierFields = {
  id: isNumber,
  'multiplier?': isMultiplier,
  'nifty_multiplier?': isMultiplier,
  'sensex_multiplier?': isMultiplier,
};

const checkPaperOrder = (order: PaperOrder): void => {
  const { order_id, ...row } = order;
  checkFields(row, {
    instrument_token: isFilled,
    exchange: ['NSEFO', 'BSEFO'],
    transaction_type: ['BUY', 'SELL'],
    quantity: (quantity) => isNumberText(quantity) && Number(quantity) > 0,
    validity: ['DAY'],
    order_type: ['LIMIT', 'MARKET'],
    price: isNumberText,
    average_price: isNumberText,
    pending_quantity: [0],
    order_timestamp: (time) => !Number.isNaN(Date.parse(String(time))),
    product: isFilled,
    tag: isText,
    tradingsymbol: isFilled,
    status: ['New', 'Execute', 'Cancelled'],
  });
};

/** How a user names an account to its broker. */
const clientOf = (account: Partial<BrokerAccount>): string =>
  account.interactiveUserId || account.marketUserId || account.InteractiveApiKey || '';

/** Some brokers' logins tell more about the client. */
const clientFields = (data: Partial<BrokerAccount>, login?: Partial<LoginResult>): Partial<BrokerAccount> => {
  const { userID, clientCodes, isInvestorClient } = (login?.user_session?.result ?? {}) as {
    userID?: string;
    clientCodes?: string[];
    isInvestorClient?: boolean;
  };
  const interactiveUserId = userID ?? data.interactiveUserId ?? data.marketUserId;
  return {
    ...(interactiveUserId && { interactiveUserId }),
    ...(clientCodes && { client_code_list: clientCodes, client_code: data.client_code || clientCodes[0] }),
    ...(isInvestorClient !== undefined && { isInvestorClient: Number(isInvestorClient) }),
  };
};

/** The session to keep: from the program's login or, for Kambala's return page, from the broker's own reply. */
const sessionOf = (data: Partial<BrokerAccount>, login?: Partial<LoginResult>): TokenData | undefined => {
  const token = login?.token_Data;
  if (token && Object.keys(token).length > 0) {
    const { extra_data } = token;
    return typeof extra_data === 'object' ? { ...token, extra_data: JSON.stringify(extra_data) } : token;
  }
  const reply = data.token as (TokenData & { susertoken?: string; refresh_token?: string }) | undefined;
  if (!reply || reply.interactive_token) return reply ?? undefined;
  return {
    interactive_url: data.InteractiveUrl,
    interactive_token: reply.access_token ?? reply.susertoken,
    sid: reply.refresh_token,
  };
};
