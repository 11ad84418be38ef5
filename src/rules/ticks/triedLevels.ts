import type { QueryClient } from '@tanstack/react-query';
import { outcomeOfExit, quantityOnItsWay, quantityResting, sideOrdersOf } from '../../execution/page';
import { createStandingNotice, isMarketOpen } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  type PositionsStoryRow,
  pause,
  perPage,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../model';
import { storyOf } from '../engines/heldPositions';
import { nextPause } from '../nextPause';
import { ordersCounted } from '../ordersCounted';
import { familyAccounts } from '../reconcile/family';
import { doesFamilyHold, watchFamily } from './familyExits';

const LOOK_AGAIN_MS = 500;
/** A level that is still passed is tried by then; otherwise the price has come back. */
const PASSED_MS = 5000;

/** A level of the trader's whose exit is being tried. */
export interface TriedLevel {
  cache: QueryClient;
  primary: BrokerAccount;
  /** What the trader calls it: "SL of NIFTY 11AUG2026 CE 24500". */
  level: string;
  /** The option that it closes; all when none is named. */
  tradingSymbol?: string;
  /** It closes a part only, or some positions: then it is spent when anything has closed. */
  isPart: boolean;
  /** The units of a part of the option that it names. */
  quantity?: number;
  /** The same as in the log context of its orders. */
  exitId: string;
  /** Brings the level back as it was, unless the trader has changed it meanwhile. */
  armAgain(): void;
  /** Has storage forget it as well, where it has not yet. */
  forget?(): void;
  isArmed(): boolean;
}

/** A level that stands though its exit was sent. */
interface Failure {
  notice: ReturnType<typeof createStandingNotice>;
  pause: number;
  /** On the page's clock. */
  triedAgainAt: number;
  isTriedNow: boolean;
  /** Its exit waits at the broker for its price, and no other may leave beside it. */
  rests(): boolean;
}

const failuresOf = perPage(() => new Map<string, Failure>());

/** Whether the level has been carried out before, but stands: then only its exit is repeated, and nothing opened. */
export const hasFailed = (cache: QueryClient, level: string): boolean => failuresOf(cache).has(level);

/** Whether a level that has failed waits before it is tried again. */
export const isPausing = (cache: QueryClient, level: string): boolean => {
  const failure = failuresOf(cache).get(level);
  const isDue = (at: number) => performance.now() >= at && isMarketOpen();
  return failure !== undefined && (!isDue(failure.triedAgainAt) || failure.rests());
};

const heldBy = ({ cache, primary, tradingSymbol }: TriedLevel): PositionsStoryRow[] =>
  (storyOf(cache, primary.id) ?? []).filter(
    (row) => row.netQuantity !== 0 && (!tradingSymbol || row.tradingSymbol === tradingSymbol),
  );

/** The exit's position as it is now; nothing once it has closed. What was ordered since is none of its business. */
const stillOpen = (tried: TriedLevel, before: PositionsStoryRow, since: number) => {
  const { cache, primary } = tried;
  const { tradingSymbol, netQuantity } = before;
  const row = heldBy(tried).find((position) => position.tradingSymbol === tradingSymbol);
  if (!row || row.netQuantity > 0 !== netQuantity > 0) return undefined;
  const entries = sideOrdersOf(cache, primary.id, tradingSymbol, netQuantity > 0 ? 'BUY' : 'SELL');
  return Math.abs(row.netQuantity) > entries.day.enteredSince(since) ? row : undefined;
};

/** Settles with the exit, or as soon as the primary has answered: the broker of a family account may be silent for long. */
const awaitAnswer = async (exit: Promise<unknown>, { cache, primary, exitId }: TriedLevel) => {
  const known = () => outcomeOfExit(cache, primary.id, exitId);
  const awaitPrimary = async () => {
    while (known().leaving > 0) await pause(LOOK_AGAIN_MS);
  };
  await ordersCounted(cache, exit);
  // The primary may have answered by now.
  if (Object.values(known()).some((units) => units > 0)) await Promise.race([exit, awaitPrimary()]);
  else await exit;
};

/** "grown": all is closed that stood when the exit left, but a fill that came late has added to the position. */
type Outcome = 'closed' | 'grown' | 'rests' | 'refused';

const hasGrown = (before: readonly PositionsStoryRow[], row: PositionsStoryRow): boolean => {
  const { netQuantity, ...then } = before.find(({ tradingSymbol }) => tradingSymbol === row.tradingSymbol)!;
  const traded = netQuantity < 0 ? 'closedBuyQuantity' : 'closedSellQuantity';
  return row[traded] - then[traded] >= Math.abs(netQuantity);
};

/** Whether exits are closing a position, whoever has sent them, or only wait at the broker for their price. */
const claimOf = ({ cache, primary }: TriedLevel, { tradingSymbol, netQuantity }: PositionsStoryRow) => {
  const side = netQuantity < 0 ? 'BUY' : 'SELL';
  const leaving = quantityOnItsWay(cache, primary.id, tradingSymbol, side);
  // A stop order gives way to an exit, and the broker may only have been slow to let go of it.
  const stops = sideOrdersOf(cache, primary.id, tradingSymbol, side).workingStops.units;
  const resting = quantityResting(cache, primary.id, tradingSymbol, side) - stops;
  if (leaving + resting < Math.abs(netQuantity)) return 'none';
  return leaving > 0 ? 'leaving' : 'resting';
};

/** What has become of an exit whose orders are answered, once that is known. */
const awaitOutcome = async (
  tried: TriedLevel,
  before: readonly PositionsStoryRow[],
  since: number,
): Promise<Outcome> => {
  const { cache, primary, isPart, exitId } = tried;
  for (;;) {
    const open = before.flatMap((row) => stillOpen(tried, row, since) ?? []);
    const { closed, leaving } = outcomeOfExit(cache, primary.id, exitId);
    if (open.length === 0 || (isPart && closed > 0)) return 'closed';
    const claims = open.map((row) => claimOf(tried, row));
    if (leaving === 0 && claims.includes('none'))
      return open.every((row) => hasGrown(before, row)) ? 'grown' : 'refused';
    if (leaving === 0 && !claims.includes('leaving')) return 'rests';
    await pause(LOOK_AGAIN_MS);
  }
};

/** The notice stands until the level has acted, the price has come back or the trader has taken the level away. */
const keepNotice = async (tried: TriedLevel, failure: Failure): Promise<void> => {
  const failures = failuresOf(tried.cache);
  const isPassed = () =>
    failure.rests() || !isMarketOpen() || performance.now() < failure.triedAgainAt + PASSED_MS;
  const stands = () => failure.isTriedNow || (tried.isArmed() && isPassed());
  while (failures.get(tried.level) === failure && stands() && heldBy(tried).length > 0)
    await pause(LOOK_AGAIN_MS);
  failure.notice.takeDown();
  if (failures.get(tried.level) === failure) failures.delete(tried.level);
};

const troubles = {
  refused:
    'its exit has failed. It is tried again while the level stands and the market is open. Check the order book, or press (Ctrl + R)',
  rests: 'its exit waits at the broker for its price. Change it in the order book',
};

const letStand = (tried: TriedLevel, outcome: keyof typeof troubles, last?: Failure): void => {
  const { cache, primary, level } = tried;
  // Levels are those of the primary, and the trader may have chosen another one meanwhile.
  if ((cache.getQueryData(primaryBrokerKey) ?? primary).id !== primary.id) return;
  const wait = nextPause(last?.pause);
  const failure = last ?? { notice: createStandingNotice() };
  const known = Object.assign(failure, {
    pause: wait,
    triedAgainAt: performance.now() + wait,
    isTriedNow: false,
    rests: () => outcome === 'rests' && heldBy(tried).every((row) => claimOf(tried, row) === 'resting'),
  });
  failuresOf(cache).set(level, known);
  tried.armAgain();
  known.notice.show(`${level} is passed, but ${troubles[outcome]}`, accountLabel(primary));
  if (!last) void keepNotice(tried, known);
};

/** Whether a level's record is still the one that was written. */
export const isEqual = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/** The levels that stand while their exit is under way. */
const actingOn = perPage(() => new Set<string>());

/** Whether a level that is reached has to be left alone: its exit is under way, or rests after a failure. */
export const isActing = (cache: QueryClient, level: string): boolean =>
  actingOn(cache).has(level) || isPausing(cache, level);

/**
 * Where the primary takes no orders, its positions tell nothing. One account that has closed its own is enough: the others
 * are followed one by one, and one of their brokers may be silent for long.
 */
const outcomeAtFamily = async (
  exit: Promise<unknown>,
  { cache, primary, exitId }: TriedLevel,
  before: readonly PositionsStoryRow[],
): Promise<Outcome> => {
  let answer: { result: unknown } | undefined;
  void exit.then((result) => {
    answer = { result };
  });
  const hasClosed = () =>
    familyAccounts(cache, primary.id).some(({ id }) => outcomeOfExit(cache, id, exitId).closed > 0);
  while (!answer && !hasClosed()) await pause(LOOK_AGAIN_MS);
  // Where the family is flat already, no order is sent.
  return answer?.result === 'refused' && doesFamilyHold(cache, before) ? 'refused' : 'closed';
};

/**
 * A level is spent when its exit has closed what it was to close, and this answers whether it has. Until then it stands
 * and is tried again, after pauses that double, and a notice says so.
 */
export const isSpentBy = async (exit: Promise<unknown>, tried: TriedLevel): Promise<boolean> => {
  const { cache, level, isPart, quantity = 0 } = tried;
  const since = performance.now();
  const before = heldBy(tried);
  const followFamily = watchFamily(cache, before, isPart ? quantity : undefined);
  const last = failuresOf(cache).get(level);
  if (last) last.isTriedNow = true;
  const result = exit.catch(() => 'refused');
  const isFamilyOnly = setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  if (!isFamilyOnly) await awaitAnswer(result, tried);
  const outcome = await (isFamilyOnly
    ? outcomeAtFamily(result, tried, before)
    : awaitOutcome(tried, before, since));
  const hasClosed = outcome === 'closed' || outcome === 'grown';
  followFamily(hasClosed);
  if (hasClosed) {
    last?.notice.takeDown();
    failuresOf(cache).delete(level);
    // The rest is closed at the next look.
    if (outcome === 'grown') tried.armAgain();
    else tried.forget?.();
    return outcome === 'closed';
  }
  if (last) last.isTriedNow = false;
  letStand(tried, outcome, last);
  return false;
};

/** The same for a level whose record stands meanwhile: a reload does not lose it. */
export const isSpentStanding = async (exit: Promise<unknown>, tried: TriedLevel): Promise<boolean> => {
  const acting = actingOn(tried.cache).add(tried.level);
  return isSpentBy(exit, tried).finally(() => acting.delete(tried.level));
};
