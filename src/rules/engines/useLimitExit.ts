import { useQueryClient } from '@tanstack/react-query';
import { useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { useInstrumentStoreContext } from '../../model/page';
import { generateId } from '../generateId';
import { hasFailed, isSpentStanding } from '../ticks/triedLevels';
import { useBookExit } from './useBookExit';

interface LimitExit {
  /** What the trader calls it: "the MTM SL". */
  level: string;
  logContext: LogContext;
  /** The fraction of each position. */
  exitQty: number;
  /** "B", "S", "L" or the only underlying that is exited. */
  onlyBuySell?: string;
  isArmed: () => boolean;
  /** Ends the limit at once when its exit has closed what it was to close. */
  end: () => unknown;
}

/** Exits by a limit on the whole book. Its record stands until the exit has closed what it was to close. */
export const useLimitExit = () => {
  const cache = useQueryClient();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const followBookExit = useBookExit();

  return ({ level, isArmed, end, logContext, exitQty, onlyBuySell }: LimitExit): void => {
    const exitId = generateId();
    const isPart = exitQty !== 1 || onlyBuySell !== undefined;
    const exit = exitAll({
      logContext: { ...logContext, exitId, isRepeat: hasFailed(cache, level) },
      exitQty,
      onlyBuySell,
    });
    const settle = async (): Promise<boolean> => {
      // The record has stood all the time, so there is nothing to arm again.
      const tried = { cache, primary, level, exitId, isPart, isArmed, armAgain: () => {} };
      const isSpent = await isSpentStanding(exit, tried);
      if (isSpent) void end();
      return isSpent;
    };
    const isSpent = settle();
    if (!isPart) void followBookExit(exit, isSpent);
  };
};
