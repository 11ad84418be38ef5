import { useQueryClient } from '@tanstack/react-query';
import { useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { useUpsertSettings } from '../../shell/account/page';
import { useRaiseExitFlag } from '../exitFlag';
import { handleResetActiveRules } from '../resetRules';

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
  const { mutateAsync: saveSettings, isPending: isSaving } = useUpsertSettings();
  return (exit: ExitShare) => {
    if (exit.exitQty === 1 && !exit.onlyBuySell) {
      raiseExitFlag();
      void handleResetActiveRules(cache, isSaving, saveSettings, true);
    }
    return exitAll(exit);
  };
};
