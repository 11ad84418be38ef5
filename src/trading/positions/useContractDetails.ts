import { getInstrumentDetails, readSymbol, type TradingSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';

/** Looks up lot size and freeze quantity of an option's contract. */
export const useContractDetails = () => {
  const { indexContractExpirations } = useInstrumentStoreContext();
  return (tradingSymbol: TradingSymbol) => {
    const { underlying, expiry } = readSymbol(tradingSymbol);
    return getInstrumentDetails(indexContractExpirations, underlying, expiry);
  };
};
