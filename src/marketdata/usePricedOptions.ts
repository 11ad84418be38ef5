import { useMemo } from 'react';
import { useInstrumentStoreContext, usePositionStories } from '../model/page';
import { legsOfChain, legsOfCustomStrikes, legsOfPositions, type PricedLeg } from './pricedLegs';

/** The options that the primary's feed has to price. */
export interface PricedOptions {
  chain: PricedLeg[];
  custom: PricedLeg[];
  /** The primary's own. */
  positions: PricedLeg[];
  /** False until the primary's positions have been read. */
  hasStory: boolean;
}

/** A new record whenever the selection, one of the strike maps or the primary's story has changed. */
export const usePricedOptions = (): PricedOptions => {
  const { instrumentName, strikePriceMapper, customStrikePriceMapper, primaryBroker } =
    useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  return useMemo(
    () => ({
      chain: legsOfChain(instrumentName, strikePriceMapper),
      custom: legsOfCustomStrikes(customStrikePriceMapper),
      positions: legsOfPositions(story?.data ?? []),
      hasStory: story !== undefined,
    }),
    [instrumentName, strikePriceMapper, customStrikePriceMapper, story],
  );
};
