import type { BrokersAlias, InstrumentId } from '../model/records';

/** The HTTP proxy of an account; without a host the account has none. */
export interface ProxyConfig {
  host: string;
  port: number | string;
  username: string;
  password: string;
}

/** Session record of a Greek login. */
export interface GreekExtraData {
  sessionId?: string;
  /** The Greek user id. */
  gscid?: string;
  /** The client's id, which orders and funds name. */
  gcid?: string;
  /** Port of the price stream. */
  Apollo_Port?: number | string;
  /** Port of the order stream. */
  Iris_Port?: number | string;
  cCategory?: string;
}

/** The session of one account at its broker. */
export interface TokenData {
  /** Base address of the trading API for this session. */
  interactive_url?: string;
  /** The credential of every trading call. */
  interactive_token?: string;
  /** The credential of the market-data feed. */
  market_token?: string;
  /**
   * The second session value: XTS access token, AngelOne and Kambala refresh token, Kotak session id.
   */
  sid?: string;
  /** Which order-update server serves a Kotak account. */
  hsServerId?: string;
  /** A record as the login gives it, JSON text as the account service keeps it. */
  extra_data?: GreekExtraData | string;
  /** The user's own token at the account service; paper trading only. */
  access_token?: string;
  serverId?: string;
}

/** A flag that the account service keeps as 0 or 1. */
export type Flag = number | boolean | null;

/** One account at a broker, as the account service keeps it. */
export interface BrokerAccount {
  /** -1 for paper trading. */
  id: number;
  /** Key of `BrokerServerMapper`. */
  brokerServer: string;
  brokerName: BrokersAlias;
  /** "primary" on the primary account. */
  role?: string;
  /** The user's own name for the account. */
  tag?: string | null;
  /** The present session; absent without one. */
  token?: TokenData | null;

  interactiveUserId?: string;
  /** Kotak: the mobile number. */
  marketUserId?: string;
  client_code?: string;
  /** The client codes that `client_code` can be chosen from. */
  client_code_list?: string[];

  InteractiveUrl?: string;
  InteractiveApiKey?: string;
  InteractiveSecretKey?: string;
  /** Kambala: the page on which the user allows the login. */
  MarketUrl?: string;
  MarketApiKey?: string;
  MarketSecretKey?: string;
  proxyConfig?: ProxyConfig | null;

  isDealer?: Flag;
  isClient?: Flag;
  /** Direct market access: the broker knows the client by the session. */
  isDealerClient?: Flag;
  /** 0: modifying and cancelling have to name the client. */
  isInvestorClient?: Flag;
  /** The funds are asked for `client_code` instead of the user. */
  isBalanceForClient?: Flag;
  /** The price packets follow record layout 4. */
  isBinaryV4?: Flag;
  /** The price packets of the older layout carry 64-bit quantities. */
  isBinaryUpdated?: Flag;

  /** 1: a family account that is enabled. */
  copyTradeStatus?: Flag;
  /** The program's own orders are copied from the primary's trade updates, too. */
  isDirectCopy?: Flag;
  /** Copies whose quantity comes out below one lot are placed all the same. */
  thirdPartyLowerCopy?: Flag;
  /** How much of the primary's quantity is copied. */
  multiplier?: number | null;
  /** In place of `multiplier` for NIFTY; nothing or 0: `multiplier` holds. */
  nifty_multiplier?: number | null;
  /** In place of `multiplier` for SENSEX; nothing or 0: `multiplier` holds. */
  sensex_multiplier?: number | null;
  /** By how many strikes copied orders are shifted. */
  copy_to?: number | null;
  /** Most orders in one second; nothing or 0: no limit. */
  rate_limit?: number | null;
  /** Loss and profit, in rupees, at which the account leaves all positions. */
  sl?: number | null;
  target?: number | null;

  isPaperTrade?: boolean;
  /** "PaperTrade" while a real account stands in for paper trading. */
  tempName?: string;
  /** The account's own id, kept while `id` is that of paper trading. */
  masterId?: number;

  /** What only a login reads. */
  password?: string;
  /** The code that the user typed. */
  totp?: string;
  /** The secret from which codes are made. */
  totp_secret?: string;
  /** An XTS access token that a one-time code has earned. */
  accessToken?: string;
  /** AngelOne: the kept session is renewed, without password and code. */
  is_preload?: boolean;
  request_token?: string;
  checksum?: string;
  /** Kambala: what its login page came back with. */
  payload?: { code: string; checksum: string };
}

/** A successful broker login. */
export interface LoginResult {
  /** The broker's own reply. */
  user_session: Record<string, unknown>;
  token_Data: TokenData;
  /** The reply of the market-data login: empty without one, absent when it failed. */
  market_data?: Record<string, unknown>;
}

/** A failed broker login, with a text for the user. */
export interface LoginError {
  isError: true;
  message: string;
  /** The broker's reply or the failure as it came. */
  error?: unknown;
}

/** An order in words that every broker's adapter understands. */
export interface OrderRequest {
  exchangeSegment: 'NSEFO' | 'BSEFO';
  /** The contract's id at the account's broker. */
  exchangeInstrumentID: InstrumentId;
  /** As the account's broker writes it; it begins with the underlying. */
  tradingSymbol: string;
  orderSide: 'BUY' | 'SELL';
  /** In units, not lots. */
  orderQuantity: number;
  orderType: 'LIMIT' | 'MARKET' | 'StopLimit';
  /** 0 for a market order. */
  limitPrice: number;
  /** Trigger of a "StopLimit" order, else 0. */
  stopPrice: number;
  productType: string;
  timeInForce: string;
  disclosedQuantity: number;
  clientID: string;
  /** The order tag. */
  orderUniqueIdentifier: string;
  /** The paper order that this one replaces. */
  order_id?: number | string;
}

/** A broker's id of an order. One that a number would round is always text. */
export type OrderId = number | string;

/** A change of an order that stands at a broker. Most fields are copied from its order-book row. */
export interface ModifyOrderRequest {
  appOrderID: OrderId;
  modifiedOrderType: string;
  /** 0 for a market order. */
  modifiedLimitPrice: number;
  modifiedOrderQuantity: number;
  modifiedStopPrice: number;
  modifiedProductType: string;
  modifiedTimeInForce: string;
  modifiedDisclosedQuantity: number;
  /** The order tag. */
  orderUniqueIdentifier?: string;
  instrument_token?: InstrumentId;
  tradingSymbol?: string;
  /** In the broker's own word: "BUY" or "B", "SELL" or "S". */
  transactionType?: string;
  /** In the broker's own word: "NSEFO", "NFO", "nse_fo" and the like. */
  exchangeSegment?: string;
}

/** What is known about the user action behind an order. It goes into the log lines as it is. */
export interface LogContext {
  /** When the action began, in milliseconds since 1970. */
  executedAt?: number;
  /** The user action. */
  message?: string;
  /** Milliseconds between request and reply. */
  latency?: number;
  /** Milliseconds between the action and the request. */
  executionTime?: number;
  /** The body that was sent, as JSON text without its secrets. */
  reqPayload?: string;
  [mark: string]: unknown;
}

/** Every failed call ends as the JSON text of this record. */
export interface ApiError {
  url?: string;
  message: string;
  /** Absent when no reply came. */
  statusCode?: number;
  /** The reply's body. */
  errorData?: ApiErrorData;
  /** What went wrong, where it was not the call itself. */
  error?: unknown;
  isError: true;
  /**
   * The request has certainly not reached the other side, so it can be sent again. A plain browser cannot
   * tell and never says so.
   */
  notSent?: true;
}

export interface ApiErrorData {
  message?: string;
  description?: string;
  [field: string]: unknown;
}

/** What a call answers: the other side's reply as it came. */
export interface ApiReply<Body = unknown> {
  data: Body;
}

export type HttpMethod = 'get' | 'post' | 'put' | 'delete';

/** One call of the request core. */
export interface ApiRequestOptions {
  /** Default: post. */
  method?: HttpMethod;
  url: string;
  /** A text goes out unchanged, a record in the form that the broker takes. */
  data?: object | string;
  authToken?: string;
  isBearer?: boolean;
  /** Decides on the headers. */
  brokerName?: BrokersAlias;
  /** Kotak: the session id. AngelOne: the API key. */
  sid?: string;
  /** Filled in place. */
  logContext?: LogContext;
  proxyConfig?: ProxyConfig | null;
  /** In milliseconds; none when absent or 0. */
  timeout?: number;
  /** False: a success writes no log line. Default: true. */
  needLog?: boolean;
}

export interface HttpRequest {
  method: HttpMethod;
  url: string;
  /** One without a value is not sent. */
  headers: Record<string, string | undefined>;
  body?: string;
  /** In milliseconds; none when absent or 0. */
  timeout?: number;
  /** The request gets a connection of its own, which closes after it. */
  newConnection?: boolean;
}

export interface HttpReply {
  status: number;
  body: string;
}

/** How a process reaches the outside. It never retries and follows no redirect. */
export interface HttpClient {
  /** Resolves with any whole reply, whatever its status; fails with an `HttpFailure` when none came. */
  send(request: HttpRequest): Promise<HttpReply>;
  /** The same client by way of a proxy. Absent where requests cannot choose their proxy. */
  through?(proxy: ProxyConfig): HttpClient;
}

/** What the process that the gateway runs in hands to it. */
export interface GatewaySurroundings {
  http: HttpClient;
  log(level: 'info' | 'error', message: string, data: Record<string, unknown>): void;
  /** The XTS account may subscribe only this many further instruments. */
  reportSubscriptionLimit(remaining: number): void;
}

/** One of the broker servers that an account can be at. */
export interface BrokerServer {
  /** Its name for the user. */
  text: string;
  isIncludesPath: true;
  /** Its accounts have credentials of their own for market data. */
  isMarket: boolean;
  /** Path of the Socket.IO order stream, from the path of the session's trading address. */
  socketPath: (path: string) => string;
  /** Default addresses; empty where the user or the broker's login gives them. */
  marketUrl: string;
  interactiveUrl: string;
  brokerName: BrokersAlias;
}

export type BrokerServerKey =
  | 'XTS-Morvel'
  | 'XTS-JainamA'
  | 'XTS-Jainam'
  | 'XTS-JainamC'
  | 'XTS-JainamD'
  | 'XTS-Other'
  | 'XTS-OtherTOTP'
  | 'Multitrade-JainamC'
  | 'XTS-AcAgarwal'
  | 'XTS-JMFinance'
  | 'XTS-NirmalBang'
  | 'XTS-Ajmera'
  | 'XTS-Investeria'
  | 'XTS-Junomoneta'
  | 'XTS-IBullsSecurities'
  | 'XTS-ChoiceIndia'
  | 'XTS-Parasmani'
  | 'XTS-PureBroking'
  | 'XTS-IIFL'
  | 'XTS-ArhamShare'
  | 'XTS-ShareIndia'
  | 'Morvel-Greek'
  | 'Greek-Other'
  | 'Upstox'
  | 'Kotak'
  | 'AngleOne'
  | 'Zerodha'
  | 'Kambala';
