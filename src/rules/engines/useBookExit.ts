import { useQueryClient } from '@tanstack/react-query';
import { useUpsertSettings } from '../../shell/account/page';
import { hasClosedBook } from '../closedBook';
import { useExitFlag } from '../exitFlag';
import { endLevelsOfClosedBook, endRulesBesideExit } from '../resetRules';

/**
 * What goes with an exit of everything, whoever has placed it. The rules that open positions end at once; the stop
 * losses and the limits stand until the book is closed. Answers whether it is.
 */
export const useBookExit = () => {
  const cache = useQueryClient();
  const saving = useUpsertSettings();
  const flag = useExitFlag();
  return async (exit: Promise<unknown>, isClosed = hasClosedBook(cache, exit)): Promise<boolean> => {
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
