import { accountLabel, type BrokerAccount } from '../model';
import { now } from '../model/clock';
import { BrokersAlias } from '../model/records';
import { apiErrorText, refusalText } from './apiError';
import type { BalanceQuery, BrokerAdapter, BrokerCall, ClientQuery, PositionsQuery } from './brokers/adapter';
import { brokerAdapters } from './brokers/table';
import type { XtsCancelAllBody } from './channels';
import { maskRepeated } from './maskSecrets';
import type {
  ApiReply,
  ApiRequestOptions,
  LogContext,
  ModifyOrderRequest,
  OrderId,
  OrderRequest,
} from './records';
import { callAPI } from './requestCore';

/*
 * What the program asks of an account's broker, whatever its kind. Every function answers the broker's own reply
 * as `data` and fails with the text of an `ApiError`.
 */

/** Places one order. */
export const fetchXtsOrder = async (
  order: OrderRequest,
  account: BrokerAccount,
  logContext?: LogContext,
): Promise<ApiReply> => {
  if (logContext) logContext.latency = now();
  const call = adapterOf(account).placeOrder(account);
  const body = build(call, () => buildBrokerOrderPayload(order, account));
  return ask(account, { ...call, body }, { logContext });
};

const buildBrokerOrderPayload = (order: OrderRequest, account: BrokerAccount): object => {
  if (order.orderType === 'StopLimit' && account.brokerName !== BrokersAlias.XTS) {
    throw new Error(`Stop-loss orders cannot be placed at ${account.brokerName}.`);
  }
  return adapterOf(account).orderBody(order, account);
};

/** Changes one open order. */
export const fetchXtsModifyOrder = async (
  change: ModifyOrderRequest,
  account: BrokerAccount,
): Promise<ApiReply> => {
  const { modifyOrder } = adapterOf(account);
  if (!modifyOrder) throw unsupported(account);
  const call = modifyOrder(account, change);
  const body = build(call, () => buildBrokerModifyPayload(change, account));
  return ask(account, { ...call, body });
};

const buildBrokerModifyPayload = (change: ModifyOrderRequest, account: BrokerAccount): object => {
  const { modifyBody } = adapterOf(account);
  if (!modifyBody) throw unsupported(account);
  return modifyBody(change, account);
};

export const fetchXtsCancelOrder = async (orderId: OrderId, account: BrokerAccount): Promise<ApiReply> =>
  ask(account, adapterOf(account).cancelOrder(account, orderId));

/** Cancels all open orders in one request where the broker offers that, else each of the listed ones, all at once. */
export const fetchXtsCancelAllOrder = async (
  body: XtsCancelAllBody | null,
  account: BrokerAccount,
  orderIds: OrderId[],
): Promise<ApiReply> => {
  const { cancelAllOrders, cancelListedOrder, cancelOrder } = adapterOf(account);
  if (cancelAllOrders) return ask(account, cancelAllOrders(account, body));
  const cancel = cancelListedOrder ?? cancelOrder;
  const replies = await Promise.all(orderIds.map((orderId) => ask(account, cancel(account, orderId))));
  return { data: replies.map((reply) => reply.data) };
};

/** Bodies that together cancel every open order of an XTS account. */
export const xtsCancelAllPayloads: XtsCancelAllBody[] = [
  { exchangeSegment: 'NSEFO', exchangeInstrumentID: 0 },
  { exchangeSegment: 'BSEFO', exchangeInstrumentID: 0 },
];

export const fetchXtsPositions = (query: PositionsQuery, account: BrokerAccount): Promise<ApiReply> =>
  read(account, 'positions', query);

export const fetchXtsOrderBook = (query: ClientQuery, account: BrokerAccount): Promise<ApiReply> =>
  read(account, 'orderBook', query);

export const fetchXtsTradeBook = (query: ClientQuery, account: BrokerAccount): Promise<ApiReply> =>
  read(account, 'tradeBook', query);

export const fetchXtsBalance = (query: BalanceQuery, account: BrokerAccount): Promise<ApiReply> =>
  read(account, 'balance', query);

const read = async (
  account: BrokerAccount,
  what: 'positions' | 'orderBook' | 'tradeBook' | 'balance',
  query: PositionsQuery & BalanceQuery,
): Promise<ApiReply> => {
  const call = adapterOf(account)[what];
  if (!call) throw unsupported(account);
  return ask(account, call(account, query), { needLog: false, timeout: 0 });
};

const adapterOf = (account: BrokerAccount): BrokerAdapter => {
  const adapter = brokerAdapters[account.brokerName];
  if (!adapter) throw unsupported(account);
  return adapter;
};

const unsupported = ({ brokerName }: BrokerAccount): string => {
  const message = `Unsupported broker: ${brokerName}`;
  console.error(message);
  return refusalText(undefined, message);
};

/** Makes the body of a call. If that would take guessing, the call is refused and nothing is sent. */
const build = ({ url }: BrokerCall, body: () => object): object => {
  try {
    return body();
  } catch (failure) {
    throw failure instanceof Error ? refusalText(url, failure.message) : failure;
  }
};

/**
 * Milliseconds after which an order without an answer counts as unclear: the broker may have taken it. Brokers
 * answer far earlier or not at all, and on a dead connection the account's next orders would wait behind this one.
 */
const ORDER_TIMEOUT = 30_000;

const ask = async (
  account: BrokerAccount,
  { body, refusal, ...call }: BrokerCall,
  options?: Pick<ApiRequestOptions, 'logContext' | 'needLog' | 'timeout'>,
): Promise<ApiReply> => {
  // An account gets its trading address with its session.
  if (!/^https?:/.test(call.url)) throw refusalText(call.url, 'The account is not logged in at its broker.');
  const { wrapBody, readReply } = adapterOf(account);
  const reply = await callAPI({
    account: accountLabel(account),
    timeout: ORDER_TIMEOUT,
    authToken: account.token?.interactive_token,
    sid: account.token?.sid,
    brokerName: account.brokerName,
    proxyConfig: account.proxyConfig,
    data: body && wrapBody ? wrapBody(body, account) : body,
    ...call,
    ...options,
  });
  const data = readReply ? readReply(reply, account) : reply;
  const reason = refusal?.(data);
  if (reason !== undefined) {
    const refused = { url: call.url, message: reason, statusCode: 400, errorData: data };
    throw apiErrorText(maskRepeated(refused, account.token));
  }
  return { data };
};
