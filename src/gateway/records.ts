import type { BrokersAlias, InstrumentId, ProxyConfig, Side, TokenData } from '../model/records';

/** A successful broker login. */
export interface LoginResult {
  /** The broker's own reply. */
  user_session: Record<string, unknown>;
  token_Data: TokenData;
  /** The reply of the market-data login: empty if there was no such login, absent if it failed. */
  market_data?: Record<string, unknown>;
}

/** A failed broker login, with a text for the user. */
export interface LoginError {
  isError: true;
  message: string;
  /** The broker's reply or the failure as it came. */
  error?: unknown;
  /** No whole reply came. The broker may still have opened a session, and thereby ended the earlier one. */
  isUnanswered?: boolean;
  /** Nor has the login reached the broker: it was not sent, or a server in front of his own has said that it is away. */
  isAway?: boolean;
}

/** An order in words that every broker's adapter understands. */
export interface OrderRequest {
  exchangeSegment: 'NSEFO' | 'BSEFO';
  /** The contract's id at the account's broker. */
  exchangeInstrumentID: InstrumentId;
  /** The contract's name at the account's broker. It begins with the underlying. */
  tradingSymbol: string;
  orderSide: Side;
  /** In units, not lots. */
  orderQuantity: number;
  /** Units in a lot of this contract. */
  lotSize: number;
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

/** A broker's id of an order. An id with too many digits for a number is always text. */
export type OrderId = number | string;

/** A change of an order that stands at a broker. Most fields are copied from its order-book row. */
export interface ModifyOrderRequest {
  appOrderID: OrderId;
  modifiedOrderType: string;
  /** 0 for a market order. */
  modifiedLimitPrice: number;
  modifiedOrderQuantity: number;
  /** Units in a lot of the order's contract. Only Greek counts in lots. */
  lotSize?: number;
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
  /** What went wrong, if something other than the call itself has failed. */
  error?: unknown;
  isError: true;
  /**
   * The request has certainly not reached the other side, so it can be sent again. A plain browser cannot
   * tell and never says so.
   */
  notSent?: true;
}

interface ApiErrorData {
  message?: string;
  description?: string;
  /** Kambala's message. */
  emsg?: string;
  /** Upstox's message. */
  errors?: { message?: string }[];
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
  /** The account's label, for the log. */
  account?: string;
  /** The call fills this record in place. */
  logContext?: LogContext;
  proxyConfig?: ProxyConfig | null;
  /** In milliseconds; no limit when absent or 0. */
  timeout?: number;
  /** False: a success writes no log line. Default: true. */
  needLog?: boolean;
}

export interface HttpRequest {
  method: HttpMethod;
  url: string;
  /** A header without a value is not sent. */
  headers: Record<string, string | undefined>;
  body?: string;
  /** In milliseconds; no limit when absent or 0. */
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
  /** A client that sends through the given proxy. Absent where requests cannot choose their proxy. */
  through?(proxy: ProxyConfig): HttpClient;
}

/** What the gateway gets from the process in which it runs. */
export interface GatewaySurroundings {
  http: HttpClient;
  log(level: 'info' | 'error', message: string, data: Record<string, unknown>): void;
  /** Called when the XTS account can subscribe only a few further instruments, with their number. */
  reportSubscriptionLimit(remaining: number): void;
}

/** One of the broker servers that an account can be at. */
export interface BrokerServer {
  /** The name that the user sees. */
  text: string;
  isIncludesPath: true;
  /** Accounts at this server have separate credentials for market data. */
  isMarket: boolean;
  /** Makes the path of the Socket.IO order stream from the path of the session's trading address. */
  socketPath: (path: string) => string;
  /** Default addresses; empty where the user or the broker's login gives them. */
  marketUrl: string;
  interactiveUrl: string;
  brokerName: BrokersAlias;
}
