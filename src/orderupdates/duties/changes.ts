import type { QueryClient } from '@tanstack/react-query';
import type { ModifyOrderRequest } from '../../gateway';
import { type BrokerAccount, streamAccountLabel } from '../../model';
import { logError } from '../../shell/logging/page';
import { cancelOrder, modifyOrder } from '../orderChanges';
import type { ReportedOrder, StreamFormat } from './format';

/** One account's orders, and how its broker writes them. */
export interface OrderDesk {
  cache: QueryClient;
  account: BrokerAccount;
  format: StreamFormat;
}

/** A change that fails is not repeated here: the next look at the order book decides anew. */
const send = (account: BrokerAccount, request: Promise<unknown>): void => {
  request.catch((failure) =>
    logError('An order could not be changed', { account: streamAccountLabel(account), failure }),
  );
};

export const changeOrder = (
  { account, format }: OrderDesk,
  order: ReportedOrder,
  change: Partial<ModifyOrderRequest>,
): void => send(account, modifyOrder(account, { ...format.changeOf(order), ...change }));

export const withdrawOrder = ({ account }: OrderDesk, order: ReportedOrder): void =>
  send(account, cancelOrder(account, order.id));

export const readOrders = (format: StreamFormat, orderBook: unknown): ReportedOrder[] =>
  (format.orderBook.rowsOf(orderBook) ?? []).map(format.readOrder);
