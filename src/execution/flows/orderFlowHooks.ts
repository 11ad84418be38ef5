import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { BrokerAccount } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { customOrderMutationKey, exitMultiplePositionsMutationKey } from '../keys';
import type { OrderLeg, OrderTicket } from '../records';
import {
  type CustomSell,
  type NamedOption,
  type OrderSurroundings,
  placeCustomBuy,
  placeCustomSell,
} from './customOrders';
import { exitMultiplePositions } from './exitMultiplePositions';
import { useOrderLatency } from './orderLatency';

/** What the screens and rules hand over; numbers may still be the text of a field. */
type CustomOrderInput = NamedOption &
  Pick<OrderTicket, 'smallestLegLots' | 'orderType' | 'logContext' | 'exitId' | 'priceRule'> & {
    limitPrice?: number | string;
    /** Paper order that this one replaces. */
    order_id?: number | string;
    /** Meant to close or reduce a position; a hedge never is. */
    isExit?: boolean;
  };

/** The quantity is in units, also of an order that exits nothing. */
export type CustomBuyInput = CustomOrderInput & { exitQty: number };

export type CustomSellInput = CustomOrderInput &
  Pick<CustomSell, 'isForeseen' | 'multipliers'> & {
    orderQuantity: number;
    isHedge?: boolean;
    /** Place on `interactiveBroker` alone. */
    isSingleOrder?: boolean;
    interactiveBroker?: BrokerAccount;
    isSellFirstCheck?: boolean;
  };

export interface LegsInput extends Pick<OrderTicket, 'logContext' | 'exitId'> {
  orders?: OrderLeg[];
  /** On each account the sells wait for all its buys, and are not sent without them. */
  isRoll?: boolean;
  /** The roll of a stop loss or a target: it closes, whatever becomes of the new strike. */
  isLevel?: boolean;
  /** The sells may go first, if the user has set it so. */
  isSellFirstCheck?: boolean;
}

const asNumbers = ({ limitPrice, order_id }: CustomOrderInput) => ({
  limitPrice: limitPrice === undefined ? undefined : Number(limitPrice),
  order_id: order_id === undefined ? undefined : Number(order_id),
});

const useSurroundings = (): OrderSurroundings => {
  const cache = useQueryClient();
  const { setTimestamp } = useOrderLatency();
  const store = useInstrumentStoreContext();
  return { ...store, cache, setTimestamp };
};

/** `key` tells the callers apart, such as the rows of the option chain. */
export const useCustomBuy = (key: unknown) => {
  const page = useSurroundings();
  return useMutation({
    mutationKey: customOrderMutationKey('buy', key),
    mutationFn: (order: CustomBuyInput) =>
      placeCustomBuy({ ...order, ...asNumbers(order), quantity: order.exitQty }, page),
  });
};

export const useCustomSell = (key: unknown) => {
  const page = useSurroundings();
  const { hedgeDistance } = useOrderStoreContext();
  return useMutation({
    mutationKey: customOrderMutationKey('sell', key),
    mutationFn: ({ interactiveBroker, ...order }: CustomSellInput) => {
      const positionBroker = (order.isSingleOrder && interactiveBroker) || page.positionBroker;
      return placeCustomSell(
        { ...order, ...asNumbers(order), quantity: order.orderQuantity, hedgeDistance },
        { ...page, positionBroker },
      );
    },
  });
};

export const useExitMultiplePositions = () => {
  const { cache, setTimestamp } = useSurroundings();
  const { primaryBroker } = useInstrumentStoreContext();
  return useMutation({
    mutationKey: exitMultiplePositionsMutationKey,
    mutationFn: ({ orders = [], exitId, ...input }: LegsInput) =>
      exitMultiplePositions({ ...input, exitId, legs: orders, cache, setTimestamp, primaryBroker }),
  });
};
