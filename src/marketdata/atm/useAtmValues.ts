import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { BrokersAlias, type InstrumentId } from '../../model';
import { getExchangeId, useInstrumentStoreContext } from '../../model/page';
import { atmValuesKey } from '../keys';
import type { AtmValues, InstrumentToSubscribe } from '../records';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { useSubscribeInstrumentMultiple } from '../xts/subscriptions';
import { AtmKeeper } from './atmKeeper';

const keepers = new WeakMap<QueryClient, AtmKeeper>();

const keeperOf = (cache: QueryClient): AtmKeeper => {
  const keeper = keepers.get(cache) ?? new AtmKeeper(cache);
  keepers.set(cache, keeper);
  return keeper;
};

/** The ATM picture of every underlying, and the way in for the prices of the underlyings themselves. */
export const useAtmValues = () => {
  const cache = useQueryClient();
  const { data } = useQuery({
    queryKey: atmValuesKey,
    queryFn: (): AtmValues => ({}),
    staleTime: Number.POSITIVE_INFINITY,
  });
  const updateAtmValue = useCallback(
    (underlying: string, tick: { instrumentId: InstrumentId; spotPrice: number }) =>
      keeperOf(cache).updateAtmValue(underlying, tick),
    [cache],
  );
  return { data, updateAtmValue };
};

/** Keeps the ATM picture current while the caller is mounted. One caller is enough for the whole page. */
export const useAtmKeeper = (): void => {
  const cache = useQueryClient();
  const { thirdPartyBroker: brokerKind, setCustomStrikePriceMapper } = useInstrumentStoreContext();
  const { setInstrumentsToSubscribe, current } = useInstrumentTokenStoreContext();
  const { mutate: subscribeAtXts } = useSubscribeInstrumentMultiple();

  useEffect(
    () =>
      keeperOf(cache).start({
        brokerKind,
        getExchangeId,
        remember: (legs) => {
          const before = current().instrumentsToSubscribe;
          setInstrumentsToSubscribe((list) => addInstruments(list, legs));
          const list = current().instrumentsToSubscribe;
          return list === before ? undefined : list;
        },
        subscribe: (instruments) => {
          if (brokerKind === BrokersAlias.XTS) subscribeAtXts({ instruments, isTradingSymbol: true });
          else setCustomStrikePriceMapper((strikes) => addStrikes(strikes, instruments));
        },
      }),
    [cache, brokerKind, setCustomStrikePriceMapper, setInstrumentsToSubscribe, current, subscribeAtXts],
  );
};

/** The list itself when nothing is new. */
const addInstruments = (list: InstrumentToSubscribe[], added: InstrumentToSubscribe[]) => {
  const fresh = added.filter(
    ({ instrumentId }) => !list.some((known) => known.instrumentId === instrumentId),
  );
  return fresh.length > 0 ? [...list, ...fresh] : list;
};

const addStrikes = (strikes: Map<string, InstrumentId>, added: InstrumentToSubscribe[]) => {
  const fresh = added.filter(({ tradingSymbol }) => !strikes.has(tradingSymbol));
  if (fresh.length === 0) return strikes;
  return new Map([
    ...strikes,
    ...fresh.map(({ tradingSymbol, instrumentId }) => [tradingSymbol, instrumentId] as const),
  ]);
};
