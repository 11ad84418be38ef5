import { QueryObserver, useQueryClient } from '@tanstack/react-query';
import { useCallback, useSyncExternalStore } from 'react';
import { useCacheEntry } from '../model/page';
import { equilibriumPriceKey, openInterestKey, quoteKey } from './keys';
import { readQuote } from './quotes';
import type { InstrumentId } from './records';

/** The last price. */
export const useContractQuote = (instrumentId: InstrumentId) => useCacheEntry(quoteKey(instrumentId));

/** A value derived from last prices. The caller is drawn again only when it changes, not with every price. */
export const useOfQuotes = <Value extends number | undefined>(
  ids: readonly InstrumentId[],
  derive: (...prices: (number | undefined)[]) => Value,
): Value => {
  const cache = useQueryClient();
  const list = JSON.stringify(ids);
  const subscribe = useCallback(
    (listener: () => void) => {
      const followed: InstrumentId[] = JSON.parse(list);
      const ends = followed.map((id) =>
        new QueryObserver(cache, {
          queryKey: quoteKey(id),
          enabled: false,
          notifyOnChangeProps: ['data'],
        }).subscribe(listener),
      );
      return () => {
        for (const end of ends) end();
      };
    },
    [cache, list],
  );
  return useSyncExternalStore(subscribe, () => derive(...ids.map((id) => readQuote(cache, id))));
};

/** Open interest, by the option's trading symbol. */
export const useContractOI = (tradingSymbol: string) => useCacheEntry(openInterestKey(tradingSymbol));

/** The equilibrium price of the closing session, by underlying. */
export const useContractIEP = (underlying: string) => useCacheEntry(equilibriumPriceKey(underlying));
