import { perPage } from '../../model';
import type { Debt, Left, OwedExit } from '../placement/owed/owedExits';
import type { createOptionNotice } from '../placement/tell/optionNotice';

/** What is known of the level or the rule that exits. */
export interface ExitWishes {
  /** Whether the trader still wants the exit. Nobody asks once the primary has paid. */
  isWanted: () => boolean;
  /** Whether the price of a target is still reached. Nobody asks once something has been closed. */
  isReached?: () => boolean;
}

/** How a debt ends: it is paid, the trader keeps the position, or a notice names it for as long as it is open. */
export type End = 'paid' | 'kept' | 'left';

/** What the trader is told of a debt that is open for long. */
export type Trouble = 'unknown' | 'resting' | 'following' | 'failed';

/** A debt that is being collected. */
export interface Claim {
  exit: OwedExit;
  debt: Debt;
  wishes?: ExitWishes;
  ended: (end: End) => void;
  /** On the page's clock. */
  begunAt: number;
  /** The day of the positions from which its figures come. */
  day: string;
  /** What was left to pay by the last figures. */
  left: Left;
  /** The exit is being sent, or the account's positions are being read. */
  isBusy?: boolean;
  triedAt?: number;
  /** Units that the last try was for. */
  tried?: number;
  wait: number;
  /** Set for an exit that nobody wants any more: whether orders that had left by then may still close. */
  mayFill?: () => boolean;
  trouble?: Trouble;
  say?: ReturnType<typeof createOptionNotice>;
}

export const claimsOn = perPage(() => ({ open: new Set<Claim>(), isLooking: false }));
