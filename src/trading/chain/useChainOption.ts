import { type InstrumentId, type OptionType, optionSymbol, type TradingSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';

/** One option of the selected contract: under its id the feed keeps its price, under its symbol the open interest. */
export const useChainOption = (
  type: OptionType,
  strike: number,
): { instrumentId: InstrumentId | undefined; tradingSymbol: TradingSymbol } => {
  const { strikePriceMapper, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  return {
    instrumentId: strikePriceMapper.get(`${strike}${type}`),
    tradingSymbol: optionSymbol({ underlying: instrumentName, expiry: instrumentExpiry }, type, strike),
  };
};
