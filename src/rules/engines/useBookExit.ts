import { useQueryClient } from '@tanstack/react-query';
import { useUpsertSettings } from '../../shell/account/page';
import { hasClosedBook } from '../closedBook';
import { useExitFlag } from '../exitFlag';
import { endLevelsOfClosedBook, endRulesBesideExit } from '../resetRules';

/**
 * Ends rules and levels together with an exit of everything, whoever has placed it. The rules that open positions end
 * at once; the stop losses and the limits stand until the book is closed. Answers whether it is.
 */
export const useBookExit = () => {
  const cache = useQueryClient();
  const saving = useUpsertSettings();
  const flag = useExitFlag();
  return async (exit: Promise<unknown>, isPaid?: Promise<boolean>, isResumed = false): Promise<boolean> => {
    // After a reload the rules stay: the last page has ended the old ones, and the trader may have set others since.
    if (!isResumed) {
      flag.raise();
      endRulesBesideExit(cache);
    }
    const isClosed = hasClosedBook(cache, exit);
    // Whatever is still open may be exited again at once, even while the last exit is still being tried.
    if (!(await isClosed)) flag.lower();
    if (!(await (isPaid ?? isClosed))) return false;
    await endLevelsOfClosedBook(cache, saving);
    return true;
  };
};
