import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useLayoutEffect } from 'react';
import { useInstrumentStoreContext } from '../model/page';
import { quoteKey, syntheticFuturesPriceKey } from './keys';
import type { InstrumentId } from './records';

const REFRESH_INTERVAL = 1000;

/** The ATM strike plus its call less its put, as text; 0 while one of the two has no price. */
const syntheticFuturesPrice = (
  cache: QueryClient,
  atmPrice: number,
  strikes: ReadonlyMap<string, InstrumentId>,
): string | 0 => {
  const priceOf = (type: 'CE' | 'PE') => {
    const id = strikes.get(`${atmPrice}${type}`);
    return id ? cache.getQueryData(quoteKey(id)) : undefined;
  };
  const call = priceOf('CE');
  const put = priceOf('PE');
  return call && put ? (atmPrice + call - put).toFixed(2) : 0;
};

const useSyntheticFuture = (isFollowed: boolean) => {
  const cache = useQueryClient();
  const { atmPrice, strikePriceMapper } = useInstrumentStoreContext();
  const areLegsKnown = strikePriceMapper.has(`${atmPrice}CE`) && strikePriceMapper.has(`${atmPrice}PE`);

  const { data } = useQuery({
    queryKey: syntheticFuturesPriceKey,
    queryFn: () => syntheticFuturesPrice(cache, atmPrice, strikePriceMapper),
    refetchInterval: areLegsKnown ? REFRESH_INTERVAL : false,
    refetchIntervalInBackground: true,
    notifyOnChangeProps: isFollowed ? ['data'] : [],
  });
  const refetch = useCallback(() => {
    const price = syntheticFuturesPrice(cache, atmPrice, strikePriceMapper);
    if (price !== cache.getQueryData(syntheticFuturesPriceKey))
      cache.setQueryData(syntheticFuturesPriceKey, price);
  }, [cache, atmPrice, strikePriceMapper]);
  return { data, refetch };
};

/** The synthetic future of the selected underlying, renewed every second and whenever a feed asks for it. */
export const useSyntheticFuturesPrice = () => ({ data: useSyntheticFuture(true).data });

/** Gives the function that renews the synthetic future at once. The caller is not drawn again when it changes. */
export const useSyntheticFutureRefresh = () => {
  const { refetch } = useSyntheticFuture(false);
  // That of the contract before must not pass for that of the selected one until the next price comes.
  useLayoutEffect(refetch, [refetch]);
  return refetch;
};
