import { useAtmValues } from '../../marketdata/page';
import { useInstrumentStoreContext, usePositionStories, useWhenChanged } from '../../model/page';
import type { TickPage } from '../ticks/followPositions';
import { useTickPage } from '../ticks/useTickPage';

/**
 * Runs an engine's pass when the ATM picture, the primary's positions or what else it watches has changed. A failure
 * ends that pass alone, with the complaint on the console.
 */
export const useMarketPass = (
  complaint: string,
  pass: (page: TickPage) => void | Promise<void>,
  watched: readonly unknown[] = [],
): void => {
  const pageNow = useTickPage();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data: atmValues } = useAtmValues();
  const run = async () => pass(pageNow());
  useWhenChanged([atmValues, story, primaryBroker, ...watched], () => {
    run().catch((failure) => console.error(complaint, failure));
  });
};
