import { useMutation } from '@tanstack/react-query';
import type { EndedBy } from '../execution/underway';
import { type ModifyOrderRequest, type OrderId, xtsCancelAllPayloads } from '../gateway';
import { type BrokerAccount, BrokersAlias } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { askBroker } from '../shell/gateway/page';
import { cancelOrderMutationKey, modifyOrderMutationKey } from './keys';

export const modifyOrder = (broker: BrokerAccount, modifiedOrder: ModifyOrderRequest) =>
  askBroker('fetchXtsModifyOrder', { reqPayload: modifiedOrder, broker });

interface Cancellation {
  accountId: number;
  orderIds: string[];
  by: EndedBy;
}

const cancellations = new Set<Cancellation>();

/** An order open so long after its cancel still waits at the broker. Slow ones take seconds to answer and to tell. */
const CANCEL_DUE_MS = 10_000;
/** If a cancellation is refused, the order book needs this time to show which other orders were cancelled with it. */
const BOOK_DUE_MS = 2000;

const noteCancellation = <Answer>(
  { id: accountId }: BrokerAccount,
  orderIds: readonly OrderId[],
  by: EndedBy,
  request: Promise<Answer>,
): Promise<Answer> => {
  const cancellation = { accountId, orderIds: orderIds.map(String), by };
  const forget = () => cancellations.delete(cancellation);
  cancellations.add(cancellation);
  setTimeout(forget, CANCEL_DUE_MS);
  request.catch(() => setTimeout(forget, BOOK_DUE_MS));
  return request;
};

/** Who has cancelled an order in this program, while the books may still show it as open. Undefined if nobody has. */
export const cancelledBy = ({ id }: BrokerAccount, orderId: string): EndedBy | undefined =>
  [...cancellations].find(({ accountId, orderIds }) => accountId === id && orderIds.includes(orderId))?.by;

export const cancelOrder = (broker: BrokerAccount, orderId: OrderId, by: EndedBy) =>
  noteCancellation(broker, [orderId], by, askBroker('fetchXtsCancelOrder', { reqPayload: orderId, broker }));

/** XTS and Upstox cancel all that is open, the other brokers the listed orders. */
export const cancelOrders = (broker: BrokerAccount, order_ids: string[], by: EndedBy): Promise<unknown> => {
  const bodies = broker.brokerName === BrokersAlias.XTS ? xtsCancelAllPayloads : [null];
  const requests = bodies.map((reqPayload) =>
    askBroker('fetchXtsCancelAllOrder', { reqPayload, broker, order_ids }),
  );
  return noteCancellation(broker, order_ids, by, Promise.all(requests));
};

/** Changes an open order of the given account. */
export const useModifyOrder = (flag: boolean) =>
  useMutation({
    mutationKey: modifyOrderMutationKey(flag),
    mutationFn: ({ modifiedOrder, broker }: { modifiedOrder: ModifyOrderRequest; broker: BrokerAccount }) =>
      modifyOrder(broker, modifiedOrder),
    retry: false,
  });

/** Cancels an order of the account whose positions are shown. */
export const useCancelOrder = (flag: boolean) => {
  const { positionBroker } = useInstrumentStoreContext();
  return useMutation({
    mutationKey: cancelOrderMutationKey(flag),
    mutationFn: ({ appOrderID }: { appOrderID: OrderId }) =>
      cancelOrder(positionBroker, appOrderID, 'trader'),
    retry: false,
  });
};
