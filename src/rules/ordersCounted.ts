import type { QueryClient } from '@tanstack/react-query';
import { decisionsMade } from '../execution/page';
import { pause, setting, userSettingsKey } from '../model';
import { isTradingOnPaper } from './reconcile/family';

/** Whether only the answers tell of orders: the primary takes none, or its book is on paper. */
export const isToldByAnswers = (cache: QueryClient): boolean =>
  isTradingOnPaper(cache) || setting(cache.getQueryData(userSettingsKey), 'disable_primary');

/** Settles when a flow that has just been started has decided on its orders. */
export const flowDecided = async (cache: QueryClient): Promise<void> => {
  // It begins its lookups a moment after it has been started.
  await pause(0);
  await decisionsMade(cache);
};

/** The same by its answer: its orders count as on their way at the primary then, or are answered. */
export const ordersCounted = async (cache: QueryClient, answer: Promise<unknown>): Promise<void> => {
  const answered = answer.then(
    () => {},
    () => {},
  );
  await (isToldByAnswers(cache) ? answered : Promise.race([answered, flowDecided(cache)]));
};
