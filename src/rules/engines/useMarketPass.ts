import { useAtmValues } from '../../marketdata/page';
import { useInstrumentStoreContext, usePositionStories, useWhenChanged } from '../../model/page';
import type { TickPage } from '../ticks/tickPage';
import { useTickPage } from '../ticks/useTickPage';
import { mayRulesAct } from './mayRulesAct';

interface Occasions {
  /** What else the engine watches. */
  watched?: readonly unknown[];
  /** Whether the engine may act now: a level from the opening on, a rule once the day's first prices are there. */
  mayAct?: () => boolean;
}

/**
 * Runs an engine's pass when the ATM picture, the primary's positions or what else it watches has changed. A failure
 * ends that pass alone, with the complaint on the console.
 */
export const useMarketPass = (
  complaint: string,
  pass: (page: TickPage) => void | Promise<void>,
  { watched = [], mayAct = mayRulesAct }: Occasions = {},
): void => {
  const pageNow = useTickPage();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data: atmValues } = useAtmValues();
  const run = async () => pass(pageNow());
  useWhenChanged([atmValues, story, primaryBroker, ...watched], () => {
    if (mayAct()) run().catch((failure) => console.error(complaint, failure));
  });
};
