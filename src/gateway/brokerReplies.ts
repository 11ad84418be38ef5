import type { ApiError } from '../gateway/records';
import { BrokersAlias } from '../model/records';

/** Where each broker's answer to a placed order holds the order's id; null where it holds none. */
const orderIdPaths: Record<BrokersAlias, string[] | null> = {
  [BrokersAlias.XTS]: ['result', 'AppOrderID'],
  [BrokersAlias.KOTAK]: ['nOrdNo'],
  [BrokersAlias.UPSTOX]: ['data', 'order_id'],
  [BrokersAlias.Zerodha]: ['data', 'order_id'],
  [BrokersAlias.MULTITRADE]: ['data', 'orderid'],
  [BrokersAlias.ANGLEONE]: ['data', 'orderid'],
  [BrokersAlias.KAMBALA]: ['norenordno'],
  [BrokersAlias.GREEK]: null,
  [BrokersAlias.PAPERTRADE]: null,
};

const fieldOf = (record: unknown, field: string): unknown =>
  (record as Record<string, unknown> | null | undefined)?.[field];

/** The broker's id of a placed order; empty when the answer holds none. */
export const getOrderId = (reply: { data: unknown } | null | undefined, brokerName: BrokersAlias): string => {
  const path = orderIdPaths[brokerName];
  return path ? String(path.reduce(fieldOf, reply?.data) || '') : '';
};

/**
 * The record that the failure of a broker or account-service call carries. A failure that crossed a channel has
 * a prefix before it. Any other failure gives the error of reading it, so there always is a `message`.
 */
export const catchErrors = (failure: unknown): Partial<ApiError> => {
  const text = String(failure instanceof Error ? failure.message : failure);
  try {
    const record: unknown = JSON.parse(text.slice(Math.max(text.indexOf('{'), 0)));
    if (record && typeof record === 'object') return record;
    throw new SyntaxError(`Not an error record: ${text}`);
  } catch (unreadable) {
    return unreadable as Error;
  }
};

/** Why a call has failed, in the other side's own words if it has said any. */
export const reasonOf = ({ errorData: said, message }: Partial<ApiError>): string | undefined =>
  said?.description || said?.message || said?.emsg || said?.errors?.[0]?.message || message;

/** The statuses for "too slow" and "asked too often". The same request may be accepted later. */
const PUT_OFF = [408, 429];

/** Whether the other side has refused the request, so that it would refuse the same one again. */
export const isRefusal = (failure: unknown): boolean => {
  const { statusCode = 0 } = catchErrors(failure);
  return statusCode >= 400 && statusCode < 500 && !PUT_OFF.includes(statusCode);
};
