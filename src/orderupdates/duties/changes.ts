import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { mayHaveArrived } from '../../execution/reports';
import type { EndedBy } from '../../execution/underway';
import type { ModifyOrderRequest } from '../../gateway';
import { accountLabel, type BrokerAccount, BrokersAlias, streamAccountLabel } from '../../model';
import { loadedInstruments } from '../../model/page';
import { logError } from '../../shell/logging/page';
import type { BrokerRow } from '../brokerRows';
import { cancelOrder, modifyOrder } from '../orderChanges';
import type { ReportedOrder, StreamFormat } from './format';

/** One account's orders, and how its broker writes them. */
export interface OrderDesk {
  cache: QueryClient;
  account: BrokerAccount;
  format: StreamFormat;
}

/** Files a stream's notice under its account. Only at XTS the notice may name the market user in its place. */
export const errorNoticeOf = ({ account }: OrderDesk) => ({
  variant: 'error' as const,
  brokerId: account.brokerName === BrokersAlias.XTS ? streamAccountLabel(account) : accountLabel(account),
});

/** Other accounts may show the same text. Without a key for each account, only the first notice would appear. */
export const tellRefusal = (desk: OrderDesk, text: string): void =>
  void enqueueSnackbar(text, { ...errorNoticeOf(desk), key: `${desk.account.id} ${text}` });

/** "BUY 130 NIFTY 18AUG2026 CE 24500" */
export const orderText = ({
  side,
  quantity,
  tradingSymbol,
  shownSymbol,
}: Pick<ReportedOrder, 'side' | 'quantity' | 'tradingSymbol' | 'shownSymbol'>): string =>
  `${side} ${quantity} ${tradingSymbol || shownSymbol}`;

/** Answers whether the broker may have done it. A failure is not repeated: the next look at the order book decides. */
const send = async (account: BrokerAccount, request: Promise<unknown>): Promise<boolean> => {
  try {
    await request;
    return true;
  } catch (failure) {
    logError('An order could not be changed', { account: streamAccountLabel(account), failure });
    return mayHaveArrived(failure);
  }
};

export const changeOrder = (
  { account, format }: OrderDesk,
  order: ReportedOrder,
  change: Partial<ModifyOrderRequest>,
): Promise<boolean> => send(account, modifyOrder(account, { ...format.changeOf(order), ...change }));

export const withdrawOrder = (
  { account }: OrderDesk,
  order: ReportedOrder,
  by: EndedBy = 'program',
): Promise<boolean> => send(account, cancelOrder(account, order.changeId, by));

/** The order that each row was read as, and the instrument lists that were used. */
const knownOrders = new WeakMap<BrokerRow, { order: ReportedOrder; instruments: unknown }>();

/** A message changes one row of hundreds, and only that one is read again. */
export const readOrders = (format: StreamFormat, orderBook: unknown): ReportedOrder[] =>
  readRows(format, format.orderBook.rowsOf(orderBook) ?? []);

/** Reads rows of the order book or the trade book. A trade is read as the order that it belongs to. */
export const readRows = (format: StreamFormat, rows: BrokerRow[]): ReportedOrder[] => {
  const instruments = loadedInstruments();
  return rows.map((row) => {
    const known = knownOrders.get(row);
    if (known && known.instruments === instruments) return known.order;
    const order = format.readOrder(row);
    knownOrders.set(row, { order, instruments });
    return order;
  });
};
