import { useMemo } from 'react';
import { byExpiry, formatDate } from '../../model';
import { instrumentsOf, useInstrumentStoreContext, useInstruments } from '../../model/page';
import type { LegContract } from '../records';

/** The selected contract. All its parts change in one step, so that none of the former contract's is ever mixed in. */
export const useLegContract = (): LegContract => {
  const {
    instrumentName: underlying,
    instrumentExpiry,
    indexContractExpirations,
    thirdPartyBroker,
  } = useInstrumentStoreContext();
  const instruments = useInstruments();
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
