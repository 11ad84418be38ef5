import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { primaryBrokerKey } from '../../model';
import { useUpsertSettings } from '../../shell/account/page';
import { hasClosedBook } from '../closedBook';
import { useExitFlag } from '../exitFlag';
import { endLevelsOfClosedBook, endRulesBesideExit } from '../resetRules';
import { watchFamily } from '../ticks/familyExits';
import { storyOf } from './heldPositions';

/** A limit follows the family by itself; an exit by hand or by the clock has nobody else who repeats it there. */
const closeWithFamily = async (cache: QueryClient, exit: Promise<unknown>): Promise<boolean> => {
  const held = storyOf(cache, cache.getQueryData(primaryBrokerKey)?.id ?? 0) ?? [];
  const followFamily = watchFamily(
    cache,
    held.filter(({ netQuantity }) => netQuantity !== 0),
  );
  const isClosed = await hasClosedBook(cache, exit);
  // What the primary has kept, or has opened since, the family keeps as well.
  followFamily(true);
  return isClosed;
};

/**
 * What goes with an exit of everything, whoever has placed it. The rules that open positions end at once; the stop
 * losses and the limits stand until the book is closed. Answers whether it is.
 */
export const useBookExit = () => {
  const cache = useQueryClient();
  const saving = useUpsertSettings();
  const flag = useExitFlag();
  return async (exit: Promise<unknown>, isClosed = closeWithFamily(cache, exit)): Promise<boolean> => {
    flag.raise();
    endRulesBesideExit(cache);
    if (await isClosed) {
      await endLevelsOfClosedBook(cache, saving);
      return true;
    }
    // What is still open may be exited again at once.
    flag.lower();
    return false;
  };
};
