import type { BrokerAccount, TokenData } from '../../model';
import type { ApiRequestOptions, ModifyOrderRequest, OrderId, OrderRequest } from '../records';

/** One request to a broker, before its body is wrapped and the account's credential is added. */
export interface BrokerCall
  extends Pick<ApiRequestOptions, 'method' | 'url' | 'authToken' | 'isBearer' | 'sid'> {
  body?: object;
  /** The broker's reason, if a reply of status 200 is a refusal. The text is empty when the broker gives none. */
  refusal?: (reply: unknown) => string | undefined;
}

/**
 * How one broker wants to be asked. Every broker's file fills this record, in this order, and ends with the
 * broker's login. What a broker does not offer, or the program does not ask of it, is left out.
 */
export interface BrokerAdapter {
  /** The form in which the broker takes a body, where it is not the record itself. */
  wrapBody?: (body: object, account: BrokerAccount) => object | string;
  /** Undoes what the broker does to its replies. */
  readReply?: (reply: unknown, account: BrokerAccount) => unknown;

  orderBody: (order: OrderRequest, account: BrokerAccount) => object;
  placeOrder: (account: BrokerAccount) => BrokerCall;
  modifyBody?: (change: ModifyOrderRequest, account: BrokerAccount) => object;
  modifyOrder?: (account: BrokerAccount, change: ModifyOrderRequest) => BrokerCall;
  cancelOrder: (account: BrokerAccount, orderId: OrderId) => BrokerCall;
  /** Cancels one order of a list, where that takes a slightly different request than a single order. */
  cancelListedOrder?: (account: BrokerAccount, orderId: OrderId) => BrokerCall;
  /** All orders in one request; brokers without it cancel a list one by one. */
  cancelAllOrders?: (account: BrokerAccount, body: object | null) => BrokerCall;

  positions?: (account: BrokerAccount, query: PositionsQuery) => BrokerCall;
  orderBook: (account: BrokerAccount, query: ClientQuery) => BrokerCall;
  tradeBook?: (account: BrokerAccount, query: ClientQuery) => BrokerCall;
  balance?: (account: BrokerAccount, query: BalanceQuery) => BrokerCall;
}

export interface ClientQuery {
  clientId?: string;
}

export interface PositionsQuery extends ClientQuery {
  isNetWise?: unknown;
}

export interface BalanceQuery {
  userId?: string;
}

/** An account as its form has it, perhaps not saved yet. */
export type AccountToLogIn = Partial<BrokerAccount>;

/** A broker's reply to a login, to which the login adds the session that it has read from it. */
export type LoginReply = Record<string, unknown> & { token_Data?: TokenData };
