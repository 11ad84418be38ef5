import { getInstrumentDetails, type TradingSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { optionOf } from './positionLegs';

/** Looks up lot size and freeze quantity of an option's contract. */
export const useContractDetails = () => {
  const { indexContractExpirations } = useInstrumentStoreContext();
  return (tradingSymbol: TradingSymbol) => {
    const { underlying, expiry } = optionOf(tradingSymbol);
    return getInstrumentDetails(indexContractExpirations, underlying, expiry);
  };
};
