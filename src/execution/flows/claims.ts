import { perPage } from '../../model';
import type { Debt, Left, OwedExit } from '../placement/owed/owedExits';
import type { createOptionNotice } from '../placement/tell/optionNotice';

/** What somebody knows of the level or the rule that exits. */
export interface ExitWishes {
  /** Whether the trader still wants it. Nobody asks once the primary has paid. */
  isWanted: () => boolean;
  /** Of a target: whether it is still reached. Once some of it is closed, nobody asks. */
  isReached?: () => boolean;
}

/** How a debt ends: where it is not paid the trader keeps the position, or it is named for as long as it is open. */
export type End = 'paid' | 'kept' | 'left';

/** What the trader is told of a debt that is open for long. */
export type Trouble = 'unknown' | 'resting' | 'following' | 'failed';

/** A debt on its way to its end. */
export interface Claim {
  exit: OwedExit;
  debt: Debt;
  wishes?: ExitWishes;
  ended: (end: End) => void;
  /** On the page's clock. */
  begunAt: number;
  /** Of whose positions its figures are. */
  day: string;
  /** What was left to pay by the last of them. */
  left: Left;
  /** It is being sent, or its account read. */
  isBusy?: boolean;
  triedAt?: number;
  /** The units that it was sent for then. */
  tried?: number;
  wait: number;
  /** Of an exit that nobody wants any more: whether what had been sent by then may still close. */
  mayFill?: () => boolean;
  trouble?: Trouble;
  say?: ReturnType<typeof createOptionNotice>;
}

export const claimsOn = perPage(() => ({ open: new Set<Claim>(), isLooking: false }));
