import type { QueryClient } from '@tanstack/react-query';
import { isAllLeaving, isLeaving, quantityOnItsWay, quantityResting } from '../../execution/page';
import { createStandingNotice } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  type PositionsStoryRow,
  pause,
  setting,
  userSettingsKey,
} from '../../model';
import { storyOf } from '../engines/heldPositions';

const FIRST_PAUSE_MS = 2000;
const LONGEST_PAUSE_MS = 16_000;
const LOOK_AGAIN_MS = 500;

interface Failure {
  /** On the page's clock. */
  triedAgainAt: number;
  pause: number;
  notice: ReturnType<typeof createStandingNotice>;
  isTriedNow?: boolean;
}

const pages = new WeakMap<QueryClient, Map<string, Failure>>();

const failuresOf = (cache: QueryClient): Map<string, Failure> => {
  const failures = pages.get(cache) ?? new Map<string, Failure>();
  pages.set(cache, failures);
  return failures;
};

/** Whether a level whose exit has failed waits before it is tried again. */
export const isPausing = (cache: QueryClient, level: string): boolean =>
  performance.now() < (failuresOf(cache).get(level)?.triedAgainAt ?? 0);

interface TriedLevel {
  cache: QueryClient;
  primary: BrokerAccount;
  /** What the trader calls it: "SL of NIFTY 11AUG2026 CE 24500". */
  level: string;
  /** The options that it closes; all when none is named. */
  tradingSymbol?: string;
  /** Brings the level back as it was, unless the trader has changed it meanwhile. */
  armAgain(): void;
  isArmed(): boolean;
}

const heldBy = ({ cache, primary, tradingSymbol }: TriedLevel) =>
  (storyOf(cache, primary.id) ?? []).filter(
    (row) => row.netQuantity !== 0 && (!tradingSymbol || row.tradingSymbol === tradingSymbol),
  );

/** In units, what exits are closing of a position, or would close if their price came. */
const claimedOf = ({ cache, primary }: TriedLevel, { tradingSymbol, netQuantity }: PositionsStoryRow) => {
  const side = netQuantity < 0 ? 'BUY' : 'SELL';
  const resting = quantityResting(cache, primary.id, tradingSymbol, side);
  return { resting, all: resting + quantityOnItsWay(cache, primary.id, tradingSymbol, side) };
};

/**
 * Answers later whether the exit that is about to be placed has closed anything, or waits at the broker for its price.
 * What other exits had claimed before is not its doing.
 */
const watchTaking = (tried: TriedLevel): (() => boolean) => {
  const before = heldBy(tried).map((row) => ({ row, others: claimedOf(tried, row).all }));
  return () => {
    const present = new Map(heldBy(tried).map((row) => [row.tradingSymbol, Math.abs(row.netQuantity)]));
    return before.some(({ row, others }) => {
      const held = present.get(row.tradingSymbol) ?? 0;
      return held === 0 || Math.abs(row.netQuantity) - held + claimedOf(tried, row).resting > others;
    });
  };
};

/** Where the primary takes no orders, its positions tell nothing. */
const takesOrders = ({ cache }: TriedLevel) =>
  !setting(cache.getQueryData(userSettingsKey), 'disable_primary');

/** Until the position is closed: the trader may do so himself, or take the level away. */
const takeDownLater = async (tried: TriedLevel, { notice }: Failure): Promise<void> => {
  const failures = failuresOf(tried.cache);
  const stands = () => {
    const failure = failures.get(tried.level);
    const isMeant = failure?.notice === notice && (failure.isTriedNow || tried.isArmed());
    return isMeant && heldBy(tried).length > 0;
  };
  while (stands()) await pause(LOOK_AGAIN_MS);
  notice.takeDown();
  if (failures.get(tried.level)?.notice === notice) failures.delete(tried.level);
};

/**
 * A level is spent when its exit has closed something, and this answers whether it has. Until then it stands: it is
 * tried again after pauses that double, for a broker that refuses everything must not be flooded, and a notice says so.
 */
export const isSpentBy = async (exit: Promise<unknown>, tried: TriedLevel): Promise<boolean> => {
  const { cache, primary, level } = tried;
  const hadNothing = heldBy(tried).length === 0;
  const hasTaken = watchTaking(tried);
  const failures = failuresOf(cache);
  const last = failures.get(level);
  if (last) last.isTriedNow = true;
  const result = await exit.catch(() => 'refused');
  // Other exits may go on for long, and what they close is not this one's doing.
  const isRefused = () =>
    result === 'refused' && heldBy(tried).some((row) => !isAllLeaving(cache, primary.id, row));
  while (!isRefused() && heldBy(tried).some((row) => isLeaving(cache, primary.id, row)))
    await pause(LOOK_AGAIN_MS);
  const isTaken = takesOrders(tried) ? !isRefused() && hasTaken() : result !== 'refused';
  if (hadNothing || result === '' || isTaken) {
    failures.delete(level);
    return true;
  }
  const wait = Math.min(LONGEST_PAUSE_MS, last ? 2 * last.pause : FIRST_PAUSE_MS);
  const notice = last?.notice ?? createStandingNotice();
  const failure = { triedAgainAt: performance.now() + wait, pause: wait, notice };
  failures.set(level, failure);
  const label = accountLabel(primary);
  const text = `${label}: ${level} is passed, but its exit has failed. It is tried again. Check the order book, or press (Ctrl + R)`;
  notice.show(text, label);
  tried.armAgain();
  if (!last) void takeDownLater(tried, failure);
  return false;
};
