import { useEffect, useMemo, useState } from 'react';
import { byExpiry, formatDate, type InstrumentData } from '../../model';
import { getInstrumentData, instrumentsOf, useInstrumentStoreContext } from '../../model/page';
import type { LegContract } from '../records';

const useInstrumentData = (): InstrumentData | undefined => {
  const [instruments, setInstruments] = useState<InstrumentData>();
  useEffect(() => void getInstrumentData().then(setInstruments), []);
  return instruments;
};

/** The selected contract. All of it changes in one step: nothing of the former one is ever mixed in. */
export const useLegContract = (): LegContract => {
  const {
    instrumentName: underlying,
    instrumentExpiry,
    indexContractExpirations,
    thirdPartyBroker,
  } = useInstrumentStoreContext();
  const instruments = useInstrumentData();
  const contracts = indexContractExpirations[underlying];

  return useMemo(() => {
    const expiries = byExpiry(contracts).map(({ expiry }) => expiry);
    const expiry = instrumentExpiry || expiries[0] || '';
    // The XTS list names the strikes, whichever broker sends the prices.
    const strikesOf = (day: string) => {
      const options = instruments?.weeklyInstruments.ofContract(underlying, formatDate(day)) ?? [];
      return [...new Set(options.map(({ StrikePrice }) => Number(StrikePrice)))].sort(
        (one, other) => one - other,
      );
    };
    const feed = instruments && instrumentsOf(instruments, thirdPartyBroker);
    const idOf = (symbol: string) => {
      const option = feed?.bySymbol(symbol);
      return feed && option ? feed.idOf(option) : '';
    };
    return { underlying, expiry, expiries, strikes: strikesOf(expiry), strikesOf, idOf };
  }, [underlying, instrumentExpiry, contracts, instruments, thirdPartyBroker]);
};
