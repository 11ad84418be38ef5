import type { QueryClient } from '@tanstack/react-query';
import { pause, perPage, setting, userSettingsKey } from '../../model';
import type { End, ExitWishes } from '../debts/claims';
import { isFamilyAlone, isLeading } from '../debts/debtFacts';
import { nextPause } from '../nextPause';
import { registerPayer } from '../placement/owed/noteDebts';
import {
  type Debt,
  keepExits,
  newExit,
  type OwedExit,
  owedExits,
  readKeptExits,
} from '../placement/owed/owedExits';
import { openLedger } from '../placement/underway/ledger';
import { keptExits, keptPaperExits } from '../storedKeys';
import { decisionsMade } from './decisions';
import { claimDebt } from './payExits';

/** A level, or a rule, whose exit is decided. Its record stands until the exit is paid. */
export interface ActingLevel extends ExitWishes {
  /**
   * Called once the primary owes the exit, or any account where the primary takes no orders: from then on another level
   * may protect what the exit leaves. Answers whether another level has taken the place of this one, and acts by
   * itself.
   */
  whenOwed?: (isResumed: boolean) => boolean;
  /** Ends the level, or arms it again, once it is known whether the primary has paid. */
  settle: (isPaid: Promise<boolean>, isResumed?: boolean) => unknown;
}

interface Acting {
  level: ActingLevel;
  /** How those debts end by which the level is judged. */
  ends: Promise<End>[];
  isSettled?: boolean;
}

/** The exits of levels whose orders are not all answered yet, or not all paid, by their ids. */
const actingOn = perPage(() => new Map<string, Acting>());

/** Whether a level that is reached has to be left alone: its exit is decided, and not paid yet. */
export const isActing = (cache: QueryClient, name: string): boolean => {
  // Asked with every price.
  for (const [exitId, { isSettled, level }] of actingOn(cache)) {
    const isMeant = !isSettled && owedExits(cache).get(exitId)?.name === name;
    // A level that the trader has moved acts anew, whatever becomes of its last exit.
    if (isMeant && level.isWanted()) return true;
  }
  return false;
};

const forgetIfOver = (cache: QueryClient, { exitId, debts }: OwedExit): void => {
  if (debts.size === 0 && !actingOn(cache).has(exitId)) owedExits(cache).delete(exitId);
};

const pay = (cache: QueryClient, exit: OwedExit, debt: Debt): void => {
  const acting = actingOn(cache).get(exit.exitId);
  const ended = claimDebt(cache, exit, debt, acting?.level);
  if (isLeading(cache, debt)) acting?.ends.push(ended);
  void ended.then(() => forgetIfOver(cache, exit));
};

const seeToPayment = (cache: QueryClient): void =>
  registerPayer(cache, (exit, debt) => pay(cache, exit, debt));

const isAnyPaid = (ends: Promise<End>[]): Promise<boolean> => {
  const paid = ends.map(async (end) => (await end) === 'paid' || Promise.reject());
  return Promise.any(paid).catch(() => false);
};

/** More debts may be added while the first ones are awaited. */
const areAllPaid = async (ends: Promise<End>[]): Promise<boolean> => {
  let known: End[] = [];
  while (known.length < ends.length) known = await Promise.all(ends);
  return known.every((end) => end === 'paid');
};

/** Whether an account that decides on the level owes the exit. Answers once the exit's orders are decided. */
const isOwedBy = async (
  cache: QueryClient,
  ends: Promise<End>[],
  answer: Promise<unknown>,
): Promise<boolean> => {
  await pause(0);
  await Promise.race([answer, decisionsMade(cache)]);
  // Where the position is only about to be opened, its exit is decided later.
  if (ends.length === 0) await answer;
  return ends.length > 0;
};

/** Answers whether the primary has paid; where it takes no orders, whether one account has. */
const isPaidBy = async (
  cache: QueryClient,
  exit: OwedExit,
  ends: Promise<End>[],
  isOwed: Promise<boolean>,
  answer: Promise<unknown>,
): Promise<boolean> => {
  if (await isOwed) return isFamilyAlone(cache) ? isAnyPaid(ends) : areAllPaid(ends);
  return exit.isDecided === true || (await answer) !== 'refused';
};

const act = async (
  cache: QueryClient,
  exit: OwedExit,
  level: ActingLevel,
  flow: Promise<unknown>,
  isResumed = false,
): Promise<void> => {
  const acting = actingOn(cache).get(exit.exitId)!;
  const answer = flow.catch(() => 'refused');
  const isOwed = isOwedBy(cache, acting.ends, answer);
  const isPaid = isPaidBy(cache, exit, acting.ends, isOwed, answer);
  void level.settle(isPaid, isResumed);
  if (await isOwed) acting.isSettled = level.whenOwed?.(isResumed);
  // Nothing was decided for anybody: the level is tried again in a while.
  if (!(await isPaid) && acting.ends.length === 0) await pause(nextPause());
  acting.isSettled = true;
  await answer;
  actingOn(cache).delete(exit.exitId);
  forgetIfOver(cache, exit);
};

/**
 * Has a level close more once it is known how much, unless the trader has taken the level away by then. Until then the
 * level is not spent.
 */
export const closeMoreLater = (
  cache: QueryClient,
  exitId: string,
  units: Promise<number>,
  close: (units: number) => unknown,
): void => {
  const acting = actingOn(cache).get(exitId);
  if (!acting) return;
  const decide = async (): Promise<End> => {
    const more = await units;
    if (more > 0 && acting.level.isWanted()) {
      void close(more);
      await pause(0);
      await decisionsMade(cache);
    }
    return 'paid';
  };
  acting.ends.push(decide());
};

/**
 * Carries out the exit of a level, and sees to it that each account pays it. `send` places the orders, under this id.
 */
export const exitByLevel = <Result>(
  cache: QueryClient,
  terms: Pick<OwedExit, 'level' | 'rule'> & { name: string },
  level: ActingLevel,
  send: (exitId: string) => Promise<Result>,
): Promise<Result> => {
  seeToPayment(cache);
  const exit = newExit(cache, terms);
  actingOn(cache).set(exit.exitId, { level, ends: [] });
  const flow = send(exit.exitId);
  void act(cache, exit, level, flow);
  return flow;
};

/**
 * Goes on with the exits of the last page. Until that is done their levels would act once more. If a level has ended
 * with its page, by a sign-out or a switch to paper trading, its exit counts as one by hand.
 */
export const takeUpExits = (cache: QueryClient, levelAt: (place: object) => ActingLevel): void => {
  seeToPayment(cache);
  const part = setting(cache.getQueryData(userSettingsKey), 'isPaperMode') ? keptPaperExits : keptExits;
  const kept = openLedger(cache, part, () => keepExits(cache));
  const exits = kept ? readKeptExits(cache, kept) : [];
  for (const exit of exits) owedExits(cache).set(exit.exitId, exit);
  for (const exit of exits) {
    const debts = [...exit.debts];
    const isLed = debts.some((debt) => isLeading(cache, debt));
    const found = isLed && exit.level ? levelAt(exit.level) : undefined;
    const level = found?.isWanted() ? found : undefined;
    if (level) actingOn(cache).set(exit.exitId, { level, ends: [] });
    else Object.assign(exit, { name: undefined, level: undefined });
    exit.debts.clear();
    for (const debt of debts) pay(cache, exit, debt);
    if (level) void act(cache, exit, level, Promise.resolve(), true);
  }
};
