import type { QueryClient } from '@tanstack/react-query';
import { decisionsMade } from '../execution/page';
import { pause, setting, userSettingsKey } from '../model';
import { isTradingOnPaper } from './reconcile/family';

/** Whether the page hears of orders by their answers alone, because the primary takes none or trades on paper. */
export const isToldByAnswers = (cache: QueryClient): boolean =>
  isTradingOnPaper(cache) || setting(cache.getQueryData(userSettingsKey), 'disable_primary');

/** Settles when a flow that has just been started has decided on its orders. */
export const flowDecided = async (cache: QueryClient): Promise<void> => {
  // A flow begins its lookups a moment after it has been started.
  await pause(0);
  await decisionsMade(cache);
};

/** Settles when the orders of a flow count as on their way at the primary, or when the flow has answered. */
export const ordersCounted = async (cache: QueryClient, answer: Promise<unknown>): Promise<void> => {
  const answered = answer.then(
    () => {},
    () => {},
  );
  await (isToldByAnswers(cache) ? answered : Promise.race([answered, flowDecided(cache)]));
};
