import { BrokersAlias, brokerInstrumentMappings } from '../model';
import { useContractQuote } from './priceHooks';
import { useFetchedInstrumentQuote } from './xts/quotes';

interface IndexQuote {
  instrumentQuote: number | undefined;
  isInstrumentQuoteLoading: boolean;
}

/** The last price of an underlying itself, from the feed of a broker kind. */
export const useMultiBrokerInstrumentQuote = (brokerKind: string, underlying: string): IndexQuote => {
  const id = brokerInstrumentMappings[brokerKind as BrokersAlias]?.[underlying];
  const isXts = brokerKind === BrokersAlias.XTS;
  const followed = useContractQuote(id ?? '');
  // An XTS server is asked for the first price, the others send it by themselves.
  const asked = useFetchedInstrumentQuote(isXts ? Number(id) : undefined, underlying);
  if (id === undefined) return { instrumentQuote: undefined, isInstrumentQuoteLoading: false };
  return {
    instrumentQuote: followed.data,
    isInstrumentQuoteLoading: isXts ? asked.isLoading : followed.isLoading,
  };
};
