import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useContractQuotes } from '../../marketdata/page';
import { type BrokersAlias, getInstrumentDetails, InstrumentIntervals } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';

/** The contract that the header shows, and what is needed to get the prices of its options. */
export interface SelectedContract {
  cache: QueryClient;
  underlying: string;
  /** As the contract table writes it; empty while unknown. */
  expiry: string;
  /** 0 while unknown, as the two below. */
  atmStrike: number;
  interval: number;
  lotSize: number;
  brokerKind: BrokersAlias;
  /** Asks the XTS server for a last price, which then stands in the quote cache. */
  fetchQuote: (instrumentId: number) => Promise<unknown>;
}

/** Whether the contract is known. In the first moments after a reload it is not. */
export const isKnown = ({ atmStrike, interval, expiry, lotSize }: SelectedContract): boolean =>
  Boolean(atmStrike && interval && expiry && lotSize);

export const useSelectedContract = (): SelectedContract => {
  const cache = useQueryClient();
  const store = useInstrumentStoreContext();
  const { mutateAsync: fetchQuote } = useContractQuotes();
  const { instrumentName: underlying, instrumentExpiry: expiry } = store;
  return {
    cache,
    underlying,
    expiry,
    atmStrike: store.atmPrice,
    interval: InstrumentIntervals[underlying] ?? 0,
    lotSize: getInstrumentDetails(store.indexContractExpirations, underlying, expiry).LotSize,
    brokerKind: store.thirdPartyBroker,
    fetchQuote,
  };
};
