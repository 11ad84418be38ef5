import { useInstrumentStoreContext } from '../../model/page';
import type { PriceBatch } from '../records';
import { useWholeMoves } from '../wholeMoves';
import type { Line } from './openLine';
import type { Frame } from './socket';
import { type AccountLine, useLine } from './useLine';

interface FeedPlan extends Omit<AccountLine, 'account' | 'carries' | 'onFrame'> {
  pricesIn(frame: Frame, line: Line): PriceBatch;
}

/** Holds the primary's line for prices. */
export const useFeed = ({ pricesIn, ...plan }: FeedPlan): Line => {
  const { primaryBroker } = useInstrumentStoreContext();
  const takePrices = useWholeMoves();
  return useLine({
    ...plan,
    account: primaryBroker,
    carries: 'prices',
    onFrame: (frame, line) => {
      const prices = pricesIn(frame, line);
      if (prices.length === 0) return;
      line.pricesCame();
      takePrices(prices);
    },
  });
};
