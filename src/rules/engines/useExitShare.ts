import { useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { useBookExit } from './useBookExit';

interface ExitShare {
  logContext: LogContext;
  /** The fraction of each position. */
  exitQty: number;
  /** The only underlying that is exited. */
  onlyBuySell?: string;
}

/** Exits a share of every open position. */
export const useExitShare = () => {
  const { mutateAsync: exitAll } = useExitAllPositions();
  const followBookExit = useBookExit();
  return (share: ExitShare) => {
    const exit = exitAll(share);
    if (share.exitQty === 1 && !share.onlyBuySell) void followBookExit(exit);
    return exit;
  };
};
