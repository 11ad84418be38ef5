import type { QueryClient } from '@tanstack/react-query';
import {
  isDayWise,
  now,
  PAPER_ACCOUNT_ID,
  perPage,
  primaryBrokerKey,
  setting,
  userSettingsKey,
  utcDay,
} from '../../../model';
import { stories } from '../../accounts/stories';
import { sideOrdersOf } from '../underway/accountOrders';
import { type ExitedOption, entriesOf, exitsOf, figuresOf, openedLater } from '../underway/exitedOption';
import { outcomeOfExit, quantityOnItsWay, quantityResting } from '../underway/ordersOnTheirWay';

/** What one account owes an exit of one option. Quantities are in units. */
export interface Debt extends ExitedOption {
  /** The option as the primary trades it. */
  ofPrimary: string;
  isPrimary: boolean;
  /** The primary's stream copies its fills to the account. */
  isCopied: boolean;
  /** What the primary was to close by the same exit, in its own units. */
  atPrimary: number;
  /** What the account has traded on that side today once the debt is paid, whoever has done it. */
  goal: number;
  /** What its own orders were to close, with what earlier exits of the same rule still owe. */
  own?: number;
  /** What these have closed of it on earlier pages. */
  closedBefore?: number;
  /** What it asked for beyond all that was there: that much of the earlier debts may be forgiven without lowering the goal. */
  spare: number;
  /** When the exit was decided, on the page's clock, what had been opened by then, and what was about to be. */
  since: number;
  opened: number;
  entering: number;
  /**
   * The units that it was to close, where the goal is not known: the positions have never been read, or count from another
   * day. Then `heldBefore` tells what the account held.
   */
  untold?: number;
  heldBefore?: number;
  /** Of these: what the account is to keep in any case, for an exit has failed at the primary. */
  keeps?: number;
  /** Why the last try has failed, in the broker's words. */
  reason?: string;
  /**
   * Why it is not sent for now; it holds nothing back then. It waits for the primary's own exit, for its price, or for the
   * fills of what was sent before the trader has taken the level away.
   */
  waitsFor?: 'primary' | 'price' | 'fills';
  /** It was owed while an exit waited at the primary that is paid there by others: the account closes no more than the primary. */
  isHeldToPrimary?: boolean;
  /** Of an earlier page, whose entries the positions may still lack. */
  isUnread?: boolean;
  /** On paper: an exit of the option had no answer when its page ended, and may be carried out yet. */
  isUnanswered?: boolean;
}

/** An exit that each account owes: what it was to close there. */
export interface OwedExit {
  /** The same as in the log context of its orders. */
  exitId: string;
  /** What the trader calls the level or the rule that exits. One by hand has no name, and is not repeated at the primary. */
  name?: string;
  /** Where the level stands, and how it was when it acted: the next page knows it by that. Others end with their page. */
  level?: object;
  /** The rule that exits: what it has closed in vain before, its next exit closes as well. */
  rule?: string;
  debts: Set<Debt>;
  /** The options that the primary keeps after all: the family keeps its share as well. */
  kept: Set<string>;
  /** He has cancelled that of the primary himself. */
  isTakenBack?: boolean;
  /** Its orders were decided, also where nothing was left to close. */
  isDecided?: boolean;
  /** Its orders have closed some of what they were to close: at the primary or, where that takes none, at any account. */
  hasBegun?: boolean;
  hasPaid?: boolean;
}

export const owedExits = perPage(() => new Map<string, OwedExit>());

/** The orders of an exit by hand bear no name: they are those that were decided with it. */
const closedByOwnOrders = (cache: QueryClient, exitId: string, debt: Debt): number => {
  const { closed } = outcomeOfExit(cache, debt.accountId, exitId);
  return closed + exitsOf(cache, debt).closedByHandSince(debt.since);
};

/** Whether the positions tell what is owed. The first ones settle a debt whose goal was not known. */
export const isKnown = (cache: QueryClient, exitId: string, debt: Debt): boolean => {
  if (!stories.read(cache, debt.accountId)) return false;
  debt.isUnread &&= entriesOf(cache, debt).inFlight() > 0;
  if (debt.isUnread) return false;
  if (debt.untold === undefined) return true;
  const { heldBefore, keeps = 0 } = debt;
  const { closed, opened, held } = figuresOf(cache, debt);
  const isFirst = heldBefore === undefined;
  // What was closed before may be missing in them: it pays nothing of this exit once they show it.
  const unshown = isFirst ? exitsOf(cache, debt).unshownBefore(debt.since) : 0;
  const closedSince = isFirst ? closedByOwnOrders(cache, exitId, debt) : Math.max(0, heldBefore - held);
  const before = closed + unshown - closedSince;
  const most = Math.max(0, Math.max(0, held - unshown) + closedSince - keeps);
  const goal = before + Math.min(debt.untold, most);
  Object.assign(debt, { goal, opened, untold: undefined, heldBefore: undefined, keeps: undefined });
  return true;
};

/**
 * The primary is flat and has ordered nothing since. What the account has opened meanwhile it holds alone: the primary's
 * share of that was refused.
 */
export const isAlone = (cache: QueryClient, { isPrimary, ofPrimary, side, since }: Debt): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (isPrimary || !primary || setting(cache.getQueryData(userSettingsKey), 'disable_primary')) return false;
  const option = { accountId: primary.id, tradingSymbol: ofPrimary, side };
  const { closed, held } = figuresOf(cache, option);
  const entries = entriesOf(cache, option);
  return closed > 0 && held === 0 && entries.inFlight() === 0 && entries.day.enteredSince(since) === 0;
};

/** What is left to pay: never more than the account still holds of what stood when the exit was decided. */
export const unitsOwed = (cache: QueryClient, debt: Debt): number => {
  const figures = figuresOf(cache, debt);
  const { closed, held } = figures;
  if (isAlone(cache, debt)) return Math.max(0, held);
  return Math.max(0, Math.min(debt.goal - closed, held - openedLater(cache, debt, debt, figures)));
};

/** Of what it is to close, a part may still be about to be opened. */
const isEntering = (cache: QueryClient, debt: Debt): boolean => {
  const isShort = isAlone(cache, debt) || (debt.entering > 0 && figuresOf(cache, debt).closed < debt.goal);
  return isShort && entriesOf(cache, debt).inFlight() > 0;
};

export const isPaid = (cache: QueryClient, debt: Debt): boolean =>
  unitsOwed(cache, debt) === 0 && !isEntering(cache, debt);

export type IsMeant = (debt: Debt, exit: OwedExit) => boolean;

/** What an account owes of an option, each with the exit that it owes. */
export const owedOf = (cache: QueryClient, accountId: number, tradingSymbol: string): [Debt, OwedExit][] =>
  [...owedExits(cache).values()].flatMap((exit) =>
    [...exit.debts].flatMap((debt): [Debt, OwedExit][] =>
      debt.accountId === accountId && debt.tradingSymbol === tradingSymbol ? [[debt, exit]] : [],
    ),
  );

export const debtsOf = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  isMeant: IsMeant,
): Debt[] =>
  owedOf(cache, accountId, tradingSymbol).flatMap(([debt, exit]) => (isMeant(debt, exit) ? [debt] : []));

const isRepeated: IsMeant = ({ isPrimary }, { name }) => !isPrimary || name !== undefined;
export const isRepeatedNow: IsMeant = (debt, exit) => isRepeated(debt, exit) && !debt.waitsFor;

export const sumOfDebts = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  unitsOf: (debt: Debt, exit: OwedExit) => number,
): number =>
  owedOf(cache, accountId, tradingSymbol).reduce((sum, [debt, exit]) => sum + unitsOf(debt, exit), 0);

/** Whether an account owes any exit of the option. */
export const isOwedAt = (cache: QueryClient, accountId: number, tradingSymbol: string): boolean =>
  debtsOf(cache, accountId, tradingSymbol, () => true).length > 0;

/** Whether the account owes any exit at all: then it holds something. */
export const isAnyOwedAt = (cache: QueryClient, accountId: number): boolean =>
  [...owedExits(cache).values()].some(({ debts }) => [...debts].some((debt) => debt.accountId === accountId));

/** Whether exits are closing the option at the account that are repeated until they have. */
export const isInsistedOn = (cache: QueryClient, accountId: number, tradingSymbol: string): boolean =>
  debtsOf(cache, accountId, tradingSymbol, isRepeated).length > 0;

/** What an account owes of an option to all exits together: a later debt comes on top of the earlier ones. */
export const quantityOwed = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  isMeant = isRepeatedNow,
): number =>
  Math.max(0, ...debtsOf(cache, accountId, tradingSymbol, isMeant).map((debt) => unitsOwed(cache, debt)));

/** What is on its way of exits that nobody wants any more. It may fill all the same. */
export const quantityUnwanted = (cache: QueryClient, accountId: number, tradingSymbol: string): number =>
  sumOfDebts(cache, accountId, tradingSymbol, ({ waitsFor, side }, { exitId }) =>
    waitsFor ? sideOrdersOf(cache, accountId, tradingSymbol, side).outcomeOf(exitId).leaving : 0,
  );

/** What an account owes of an option and has not sent yet, or not again. Stop orders give way to an exit. */
export const quantityUnsent = (
  cache: QueryClient,
  { accountId, tradingSymbol, side }: ExitedOption,
): number => {
  const debts = debtsOf(cache, accountId, tradingSymbol, isRepeated);
  const owed = Math.max(0, ...debts.map((debt) => leftToPay(cache, debt).owed));
  const stops = sideOrdersOf(cache, accountId, tradingSymbol, side).restingStops.units;
  const resting = quantityResting(cache, accountId, tradingSymbol, side) - stops;
  return Math.max(0, owed - quantityOnItsWay(cache, accountId, tradingSymbol, side) - resting);
};

/** Whether a later exit pays this debt with its own. */
export const isPaidByLater = (cache: QueryClient, debt: Debt): boolean =>
  debtsOf(cache, debt.accountId, debt.tradingSymbol, isRepeatedNow).some(
    ({ goal, since }) => goal > debt.goal || (goal === debt.goal && since > debt.since),
  );

/** Whether another exit that is repeated closes as much, if need be with the copy of the primary's. */
export const isCovered = (cache: QueryClient, debt: Debt): boolean =>
  debtsOf(cache, debt.accountId, debt.tradingSymbol, isRepeated).some(
    (other) => other !== debt && other.goal >= debt.goal && (other.isCopied || !other.waitsFor),
  );

/** The debt ends unpaid. The later ones stood on top of it. */
export const forgive = (cache: QueryClient, debt: Debt): void => {
  const owed = unitsOwed(cache, debt);
  const isOnTop: IsMeant = ({ goal, since }) =>
    since > debt.since ? goal >= debt.goal : since === debt.since && goal > debt.goal;
  for (const later of debtsOf(cache, debt.accountId, debt.tradingSymbol, isOnTop)) {
    const spared = Math.min(owed, later.spare);
    later.spare -= spared;
    later.goal -= owed - spared;
  }
};

/**
 * The orders of an exit have closed its part, and what it stood on still waits at the broker: from now on that stands on top,
 * and may be taken back.
 */
export const payFirst = (cache: QueryClient, debt: Debt): void => {
  const isBelow: IsMeant = (other) => other !== debt && other.goal < debt.goal;
  for (const earlier of debtsOf(cache, debt.accountId, debt.tradingSymbol, isBelow))
    earlier.goal = Math.min(debt.goal, earlier.goal + (debt.own ?? 0));
};

/** Has the notice of what is owed say why an exit has failed. Answers whether there is one. */
export const noteReason = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  reason: string | undefined,
): boolean => {
  const debts = debtsOf(cache, accountId, tradingSymbol, isRepeated);
  // One that has filled has none.
  if (reason) for (const debt of debts) debt.reason = reason;
  return debts.length > 0;
};

/** Whether an exit of the option has failed at the account, and nothing has made up for it. One that rests may fill yet. */
export const hasExitFailed = (
  cache: QueryClient,
  { accountId, tradingSymbol, side }: ExitedOption,
): boolean => {
  const isFailed: IsMeant = (debt) => debt.side === side && debt.reason !== undefined;
  if (debtsOf(cache, accountId, tradingSymbol, isFailed).length > 0) return true;
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  return exits.inFlight() === 0 && exits.goal.missing > exits.restingExits;
};

let exits = 0;

export const newExit = (cache: QueryClient, terms: Partial<OwedExit> = {}): OwedExit => {
  const exit = { exitId: `${now()}-${++exits}`, debts: new Set<Debt>(), kept: new Set<string>(), ...terms };
  owedExits(cache).set(exit.exitId, exit);
  return exit;
};

/** What is left of a debt, and what the account holds: that tells once its positions count from another start. */
export interface Left {
  owed: number;
  held?: number;
}

export const leftToPay = (cache: QueryClient, debt: Debt): Left =>
  debt.untold === undefined
    ? { owed: unitsOwed(cache, debt), held: figuresOf(cache, debt).held }
    : { owed: debt.untold, held: debt.heldBefore };

/** They do by now: on another day, and where they are shown in another way. */
export const countAnew = (debt: Debt, { owed, held }: Left): void =>
  void Object.assign(debt, { goal: 0, opened: 0, entering: 0, untold: owed, heldBefore: held });

/** The exits as the next page takes them up. The moments are milliseconds since 1970. */
export interface KeptExits {
  day: string;
  isNetWise: boolean;
  exits: (Omit<OwedExit, 'debts' | 'kept'> & { debts: (Debt & { left: Left })[] })[];
}

/** On paper an exit passes for executed until it is answered: the positions may show it as closed for nothing. */
export const isPaperUnanswered = (cache: QueryClient, option: ExitedOption): boolean =>
  option.accountId === PAPER_ACCOUNT_ID &&
  exitsOf(cache, option).day.newestFirst.some(({ isExit, id }) => isExit && id === undefined);

export const keepExits = (cache: QueryClient): KeptExits => {
  const toDate = now() - performance.now();
  const exits = [...owedExits(cache).values()].flatMap(({ debts, kept, ...exit }) => {
    const due = [...debts].filter(({ ofPrimary }) => !kept.has(ofPrimary));
    const dated = due.map((debt) => {
      const { since, closedBefore = 0 } = debt;
      const outcome = exitsOf(cache, debt).outcomeOf(exit.exitId);
      const hasNoAnswer = isPaperUnanswered(cache, debt);
      const closed = hasNoAnswer ? 0 : outcome.closed;
      return {
        ...debt,
        since: since + toDate,
        closedBefore: closedBefore + closed,
        isUnanswered: debt.isUnanswered || hasNoAnswer,
        left: leftToPay(cache, debt),
      };
    });
    return dated.length > 0 ? { ...exit, debts: dated } : [];
  });
  return { day: utcDay(), isNetWise: !isDayWise(cache), exits };
};

export const readKeptExits = (cache: QueryClient, last: KeptExits): OwedExit[] => {
  const toClock = performance.now() - now();
  return last.exits.map(({ debts, ...exit }) => {
    const taken = debts.map(({ left, ...kept }): Debt => {
      const debt = { ...kept, since: kept.since + toClock, isUnread: true };
      if (last.day !== utcDay() || last.isNetWise === isDayWise(cache)) countAnew(debt, left);
      else entriesOf(cache, debt).handover.expectShown(debt.opened);
      return debt;
    });
    return { ...exit, debts: new Set(taken), kept: new Set() };
  });
};
