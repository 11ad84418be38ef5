import { useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { useBookExit } from './useBookExit';

export interface ExitShare {
  logContext: LogContext;
  /** The fraction of each position. */
  exitQty: number;
}

/** Exits a share of every open position. */
export const useExitShare = () => {
  const { mutateAsync: exitAll } = useExitAllPositions();
  const followBookExit = useBookExit();
  return (share: ExitShare) => {
    const exit = exitAll(share);
    if (share.exitQty === 1) void followBookExit(exit);
    return exit;
  };
};
