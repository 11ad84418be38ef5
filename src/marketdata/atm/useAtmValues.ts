import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { type InstrumentId, perPage } from '../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../model/page';
import { atmValuesKey } from '../keys';
import type { AtmValues } from '../records';
import { usePriceLegs } from '../usePriceLegs';
import { AtmKeeper } from './atmKeeper';

const keeperOf = perPage((cache) => new AtmKeeper(cache));

/** Gives the function that takes in the prices of the underlyings themselves. */
export const useAtmUpdate = () => {
  const cache = useQueryClient();
  return useCallback(
    (underlying: string, tick: { instrumentId: InstrumentId; spotPrice: number }) =>
      keeperOf(cache).updateAtmValue(underlying, tick),
    [cache],
  );
};

/** The ATM picture of every underlying. */
export const useAtmValues = () =>
  useQuery({
    queryKey: atmValuesKey,
    queryFn: (): AtmValues => ({}),
    staleTime: Number.POSITIVE_INFINITY,
  });

/** Keeps the ATM picture current while the caller is mounted. One caller is enough for the whole page. */
export const useAtmKeeper = (): void => {
  const cache = useQueryClient();
  const { thirdPartyBroker: brokerKind } = useInstrumentStoreContext();
  const priceLegs = usePriceLegs();
  useEffect(
    () => keeperOf(cache).start({ brokerKind, getExchangeId, priceLegs }),
    [cache, brokerKind, priceLegs],
  );
};
