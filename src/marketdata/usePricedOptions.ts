import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useMemo } from 'react';
import { useInstrumentStoreContext, usePositionStories } from '../model/page';
import { debounce } from './debounce';
import { feedIndexIds, feedVixId } from './feedIds';
import { onSentAnew } from './line/priceLine';
import { legsOfChain, legsOfCustomStrikes, legsOfPositions, type PricedLeg } from './pricedLegs';
import { forgetUnsent } from './unsentQuotes';

/** The options that the primary's feed has to price. */
export interface PricedOptions {
  chain: PricedLeg[];
  custom: PricedLeg[];
  /** The options of the primary's own positions. */
  positions: PricedLeg[];
  /** False until the primary's positions have been read. */
  hasStory: boolean;
}

/** The last prices of what is no longer sent may still be on their way. */
const LAST_PRICES_MS = 1000;

/** Forgets what the feed no longer sends. */
const useUnsentQuotes = ({ chain, custom, positions }: PricedOptions): void => {
  const cache = useQueryClient();
  const { brokerName } = useInstrumentStoreContext().primaryBroker;
  const forget = useEffectEvent(() => {
    const options = [...chain, ...custom, ...positions].map(({ id }) => id);
    forgetUnsent(cache, [...options, ...Object.values(feedIndexIds(brokerName)), feedVixId(brokerName)]);
  });
  useEffect(() => {
    const forgetting = debounce(() => forget(), LAST_PRICES_MS);
    const stopListening = onSentAnew(forgetting.ask);
    // A line that also brings orders has opened before anybody asks it for prices, so its opening was missed.
    forgetting.ask();
    return () => {
      stopListening();
      forgetting.cancel();
    };
  }, []);
};

/** A new record whenever the selection, one of the strike maps or the primary's story has changed. */
export const usePricedOptions = (): PricedOptions => {
  const { instrumentName, strikePriceMapper, customStrikePriceMapper, primaryBroker } =
    useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const options = useMemo(
    () => ({
      chain: legsOfChain(instrumentName, strikePriceMapper),
      custom: legsOfCustomStrikes(customStrikePriceMapper),
      positions: legsOfPositions(story?.data ?? []),
      hasStory: story !== undefined,
    }),
    [instrumentName, strikePriceMapper, customStrikePriceMapper, story],
  );
  useUnsentQuotes(options);
  return options;
};
