import { useQueryClient } from '@tanstack/react-query';
import { exitByLevel, isActing, useExitAllPositions } from '../../execution/page';
import { useBookExit } from './useBookExit';
import type { ExitShare } from './useExitShare';

interface ScheduledExit extends ExitShare {
  /** The name of the exit in notices. */
  name: string;
  /** Whether its schedule still stands. */
  isWanted: () => boolean;
  /** Ends the schedule. Until then its exit may be asked for again and again. */
  end: () => void;
}

/**
 * Exits a share of every open position when the trader's schedule says so. Nobody may be there to press again, so the
 * exit is tried until it is paid. Answers whether it has begun; an exit that is still being tried does not begin anew.
 */
export const useScheduledExit = () => {
  const cache = useQueryClient();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const followBookExit = useBookExit();
  return ({ name, isWanted, end, ...share }: ScheduledExit): boolean => {
    if (isActing(cache, name)) return false;
    let isOwed = false;
    const whenOwed = () => {
      isOwed = true;
      return false;
    };
    const settle = async (isPaid: Promise<boolean>) => {
      if (share.exitQty === 1) void followBookExit(isPaid, isPaid);
      // The schedule also ends if its exit is given up: a notice then names what is still open. Only if no account was
      // asked to exit does the schedule try anew.
      if ((await isPaid) || isOwed) end();
    };
    const level = { isWanted, whenOwed, settle };
    void exitByLevel(cache, { name }, level, (exitId) => exitAll({ ...share, exitId }));
    return true;
  };
};
