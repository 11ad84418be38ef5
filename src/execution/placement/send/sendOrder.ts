import { type ApiReply, catchErrors, getOrderId, type LogContext, type OrderRequest } from '../../../gateway';
import { type BrokerAccount, BrokersAlias, now } from '../../../model';
import { askBroker } from '../../../shell/gateway/page';
import type { OrderResult } from '../../records';

/** Greek and the paper book answer without an order id, the others name the order that they have taken. */
const isConfirmed = (result: ApiReply, brokerAlias: BrokersAlias): boolean => {
  const hasNoId = brokerAlias === BrokersAlias.GREEK || brokerAlias === BrokersAlias.PAPERTRADE;
  return hasNoId ? result.data instanceof Object : getOrderId(result, brokerAlias) !== '';
};

/**
 * Sends one order. Any failure from here on, also one without a record of the call, may come after the broker
 * has taken the order; so may an answer that names no order.
 */
export const sendOrder = async (
  request: OrderRequest,
  account: BrokerAccount,
  brokerAlias: BrokersAlias,
  logContext?: LogContext,
): Promise<OrderResult> => {
  let result: ApiReply;
  try {
    result = await askBroker('fetchXtsOrder', { reqPayload: request, broker: account, logContext });
  } catch (failure) {
    const record = catchErrors(failure);
    throw { ...(record instanceof Error ? { message: String(failure) } : record), isError: true };
  }
  const arrivedAt = now();
  if (!isConfirmed(result, brokerAlias)) {
    throw { message: 'The broker did not confirm the order.', errorData: result.data, isError: true };
  }
  return { result, brokerAlias, arrivedAt };
};
