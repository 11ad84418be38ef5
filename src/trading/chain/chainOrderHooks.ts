import { useMutation, useQueryClient } from '@tanstack/react-query';
import { customOrderMutationKey } from '../../execution';
import { useOrderLatency } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { buyOrder, type ChainPage, sellOrder } from './chainOrders';

const useChainPage = (): ChainPage => {
  const cache = useQueryClient();
  const { setTimestamp } = useOrderLatency();
  return { ...useInstrumentStoreContext(), ...useOrderStoreContext(), cache, setTimestamp };
};

const useTwoLegOrder = (side: 'buy' | 'sell', ceStrike: number, peStrike: number) => {
  const page = useChainPage();
  const place = side === 'buy' ? buyOrder : sellOrder;
  return useMutation({
    mutationKey: customOrderMutationKey(side, `${peStrike} - ${ceStrike}`),
    mutationFn: (logContext: LogContext) => place({ ceStrike, peStrike, logContext }, page),
  });
};

/** Sells the call and the put of one row of the chain, with their hedges where hedging is on. */
export const useSellOrder = (ceStrike: number, peStrike: number) =>
  useTwoLegOrder('sell', ceStrike, peStrike);

/** Buys the call and the put of one row of the chain. */
export const useBuyOrder = (ceStrike: number, peStrike: number) => useTwoLegOrder('buy', ceStrike, peStrike);
