import type { BrokerServerKey } from '../model';
import { reasonOf } from './brokerReplies';
import type { AccountToLogIn, LoginReply } from './brokers/adapter';
import { angelOneLogin, angelOneRefreshToken } from './brokers/angelOne';
import { greekLogin } from './brokers/greek';
import { kambalaLogin } from './brokers/kambala';
import { kotakLogin } from './brokers/kotak';
import { multiTradeLogin } from './brokers/multiTrade';
import {
  type HostLookupResult,
  verifyXtsCode,
  xtsHostLookup,
  xtsInteractiveLogin,
  xtsMarketLogin,
} from './brokers/xts';
import { zerodhaSessionToken } from './brokers/zerodha';
import { lackOfAnswer } from './loginCall';
import {
  checkGreekLoginError,
  checkLoginError,
  checkMultitradeLoginError,
  type ReplyChecker,
} from './loginChecks';
import { maskRepeated } from './maskSecrets';
import { oneTimeCode } from './oneTimeCode';
import type { LoginError, LoginResult } from './records';

/** How the accounts of one broker server log in. */
type LoginHandler = {
  /** Opens the session for prices, which the primary account alone needs. */
  market?: (account: AccountToLogIn) => Promise<LoginReply | undefined>;
  /** The user types a one-time code, which has to be verified first. */
  is_totp?: true;
  /** The program makes the one-time code from the account's secret, and has it verified first. */
  is_totp_secret?: true;
  check_error: ReplyChecker;
} & (
  | {
      is_host_lookup: true;
      interactive: (account: AccountToLogIn, lookup: HostLookupResult) => Promise<LoginReply>;
    }
  | { is_host_lookup: false; interactive: (account: AccountToLogIn) => Promise<LoginReply> }
);

const xts: LoginHandler = {
  market: xtsMarketLogin,
  interactive: xtsInteractiveLogin,
  is_host_lookup: true,
  check_error: checkLoginError,
};
const greek: LoginHandler = {
  interactive: greekLogin,
  is_host_lookup: false,
  check_error: checkGreekLoginError,
};

/** The servers at which the program logs in. Upstox is missing: its session comes when its login page returns. */
type LoginServer = Exclude<BrokerServerKey, 'Upstox'> | 'XTS-Symphony';

/** How accounts log in, by their `brokerServer`. */
const brokerLoginHandlers: Record<string, LoginHandler | undefined> = {
  'XTS-Symphony': xts,
  'XTS-JainamA': xts,
  'XTS-Jainam': xts,
  'XTS-JainamC': xts,
  'XTS-JainamD': xts,
  'XTS-JMFinance': xts,
  'XTS-Investeria': xts,
  'XTS-Ajmera': xts,
  'XTS-IBullsSecurities': xts,
  'XTS-Junomoneta': xts,
  'XTS-AcAgarwal': xts,
  'XTS-ChoiceIndia': xts,
  'XTS-Parasmani': xts,
  'XTS-PureBroking': xts,
  'XTS-IIFL': xts,
  'XTS-Morvel': xts,
  'XTS-ArhamShare': xts,
  'XTS-ShareIndia': xts,
  'XTS-Other': xts,
  'XTS-NirmalBang': { ...xts, is_totp: true },
  'XTS-OtherTOTP': { ...xts, is_totp_secret: true },
  'Multitrade-JainamC': {
    interactive: multiTradeLogin,
    is_host_lookup: false,
    check_error: checkMultitradeLoginError,
  },
  'Greek-Other': greek,
  'Morvel-Greek': greek,
  AngleOne: {
    interactive: (account) => (account.is_preload ? angelOneRefreshToken(account) : angelOneLogin(account)),
    is_host_lookup: false,
    check_error: checkLoginError,
  },
  Kotak: { interactive: kotakLogin, is_host_lookup: false, check_error: checkLoginError },
  Zerodha: { interactive: zerodhaSessionToken, is_host_lookup: false, check_error: checkLoginError },
  Kambala: { interactive: kambalaLogin, is_host_lookup: false, check_error: checkLoginError },
} satisfies Record<LoginServer, LoginHandler>;

/** Logs an account in at its broker. It never throws: a failure comes back with a text for the user. */
export const fetchInteractiveLogin = async (form: AccountToLogIn): Promise<LoginResult | LoginError> => {
  // The login adds the token for a one-time code. Saved with the form, it would replace the next day's code.
  const account = { ...form };
  const login = await logIn(account);
  if (!('isError' in login)) return login;
  const message = login.isUnanswered ? `The broker cannot be reached: ${login.message}` : login.message;
  return maskRepeated({ ...login, message }, account);
};

const logIn = async (account: AccountToLogIn): Promise<LoginResult | LoginError> => {
  const { brokerServer = '', copyTradeStatus, role } = account;
  const handler = brokerLoginHandlers[brokerServer];
  if (!handler) return { isError: true, message: `Handler for ${brokerServer} not found.` };
  if (copyTradeStatus === 0 && brokerServer.startsWith('XTS-') && !handler.is_totp) {
    return { user_session: {}, token_Data: {}, market_data: {} };
  }

  try {
    let market_data: LoginReply | undefined = {};
    // A starting page opens its price session by itself, so that exits do not have to wait for it.
    if (account.MarketUrl && handler.market && role === 'primary' && !account.is_preload) {
      market_data = await handler.market(account);
      const refused = handler.check_error(market_data);
      if (refused) return refused;
    }

    const user_session = await openTradingSession(account, handler);
    return (
      handler.check_error(user_session) ?? {
        user_session,
        token_Data: { ...market_data?.token_Data, ...user_session.token_Data },
        market_data,
      }
    );
  } catch (failure) {
    return {
      isError: true,
      message: wordsOf(failure),
      error: failure,
      ...lackOfAnswer(failure),
    };
  }
};

const openTradingSession = async (account: AccountToLogIn, handler: LoginHandler): Promise<LoginReply> => {
  if (!handler.is_host_lookup) return handler.interactive(account);

  const lookup = await xtsHostLookup(account);
  if (!account.accessToken) {
    const { totp, totp_secret } = account;
    const code =
      (handler.is_totp_secret && totp_secret && oneTimeCode(totp_secret)) || (handler.is_totp && totp);
    if (code) account.accessToken = await verifyXtsCode(account, code);
  }
  return handler.interactive(account, lookup);
};

/** The most telling words of a failure. */
const wordsOf = (failure: unknown): string => {
  if (failure instanceof Error) return failure.message;
  if (typeof failure !== 'string') return 'Frontend login failed';
  try {
    return reasonOf(JSON.parse(failure)) || failure;
  } catch {
    return failure;
  }
};
