import { useMemo } from 'react';
import { BrokersAlias, type InstrumentId } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { debounce } from './debounce';
import type { InstrumentToSubscribe } from './records';
import { useInstrumentTokenStoreContext } from './tokenStore';
import { useSubscribeInstrumentMultiple } from './xts/subscriptions';

const SUBSCRIPTION_DELAY = 200;

export type PriceLegs = (legs: InstrumentToSubscribe[]) => void;

/**
 * Has options priced by the feed of the primary account, whether the option chain shows them or not. Legs that come
 * one after the other are subscribed together; asking again for one costs nothing.
 */
export const usePriceLegs = (): PriceLegs => {
  const { thirdPartyBroker: brokerKind, setCustomStrikePriceMapper } = useInstrumentStoreContext();
  const { setInstrumentsToSubscribe, current } = useInstrumentTokenStoreContext();
  const { mutate: subscribeAtXts } = useSubscribeInstrumentMultiple();

  return useMemo(() => {
    const subscription = debounce(() => {
      const instruments = current().instrumentsToSubscribe;
      if (brokerKind === BrokersAlias.XTS) subscribeAtXts({ instruments, isTradingSymbol: true });
      else setCustomStrikePriceMapper((strikes) => addStrikes(strikes, instruments));
    }, SUBSCRIPTION_DELAY);
    return (legs) => {
      const before = current().instrumentsToSubscribe;
      setInstrumentsToSubscribe((list) => legs.reduce(addInstrument, list));
      if (current().instrumentsToSubscribe !== before) subscription.ask();
    };
  }, [brokerKind, setCustomStrikePriceMapper, setInstrumentsToSubscribe, current, subscribeAtXts]);
};

/** Adds a leg to the list, unless it is there already or the broker does not list it. */
const addInstrument = (
  list: InstrumentToSubscribe[],
  { instrumentId, tradingSymbol }: InstrumentToSubscribe,
) =>
  !instrumentId || list.some((known) => known.instrumentId === instrumentId)
    ? list
    : [...list, { instrumentId, tradingSymbol }];

const addStrikes = (strikes: Map<string, InstrumentId>, added: InstrumentToSubscribe[]) => {
  const fresh = added.filter(({ tradingSymbol }) => !strikes.has(tradingSymbol));
  if (fresh.length === 0) return strikes;
  return new Map([
    ...strikes,
    ...fresh.map(({ tradingSymbol, instrumentId }) => [tradingSymbol, instrumentId] as const),
  ]);
};
