import { useQueryClient } from '@tanstack/react-query';
import { useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { useUpsertSettings } from '../../shell/account/page';
import { useRaiseExitFlag } from '../exitFlag';
import { endRulesOfClosedBook } from '../resetRules';

interface ExitShare {
  logContext: LogContext;
  /** The fraction of each position. */
  exitQty: number;
  /** The only underlying that is exited. */
  onlyBuySell?: string;
}

/** Exits a share of every open position. An exit of everything ends all rules, too, and raises the exit flag. */
export const useExitShare = () => {
  const cache = useQueryClient();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const raiseExitFlag = useRaiseExitFlag();
  const saving = useUpsertSettings();
  return (exit: ExitShare) => {
    if (exit.exitQty === 1 && !exit.onlyBuySell) {
      raiseExitFlag();
      void endRulesOfClosedBook(cache, saving);
    }
    return exitAll(exit);
  };
};
