import { useMutation } from '@tanstack/react-query';
import type { ModifyOrderRequest, OrderId } from '../gateway';
import type { BrokerAccount } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { askBroker } from '../shell/gateway/page';
import { cancelOrderMutationKey, modifyOrderMutationKey } from './keys';

export const modifyOrder = (broker: BrokerAccount, modifiedOrder: ModifyOrderRequest) =>
  askBroker('fetchXtsModifyOrder', { reqPayload: modifiedOrder, broker });

export const cancelOrder = (broker: BrokerAccount, orderId: OrderId) =>
  askBroker('fetchXtsCancelOrder', { reqPayload: orderId, broker });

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
    mutationFn: ({ appOrderID }: { appOrderID: OrderId }) => cancelOrder(positionBroker, appOrderID),
    retry: false,
  });
};
