import { useQueryClient } from '@tanstack/react-query';
import { findNearestMultiple, type TradingSymbol } from '../../model';
import { useOrderStoreContext } from '../../model/page';
import { useContractDetails } from './useContractDetails';

/** The order quantity in whole lots of this option: the selected contract, for which it is set, may have other lots. */
export const useOrderQuantityFor = (tradingSymbol: TradingSymbol): number => {
  const cache = useQueryClient();
  const { orderQuantity } = useOrderStoreContext();
  const { LotSize } = useContractDetails()(tradingSymbol);
  return orderQuantity && (findNearestMultiple(cache, orderQuantity, LotSize) || orderQuantity);
};
