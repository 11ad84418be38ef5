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
  /** Units that the account will have traded on that side today once the debt is paid, whoever trades them. */
  goal: number;
  /** Units that the exit's own orders were to close, with those that earlier exits of the same rule still owe. */
  own?: number;
  /** Units that the exit's own orders have closed on earlier pages. */
  closedBefore?: number;
  /** Units asked for beyond all that was there. So much of earlier debts may be forgiven without lowering the goal. */
  spare: number;
  /** When the exit was decided, on the page's clock; what had been opened by then, and what was about to be. */
  since: number;
  opened: number;
  entering: number;
  /**
   * Units to close where the goal is not known: the positions have never been read, or count from another start now.
   * In the second case `heldBefore` tells what the account held.
   */
  untold?: number;
  heldBefore?: number;
  /** Units that the account keeps in any case, because an exit has failed at the primary. */
  keeps?: number;
  /** Why the last try has failed, in the broker's words. */
  reason?: string;
  /**
   * What the debt waits for, so that it is not sent now: the primary's own exit, its price, or the fills of orders that
   * had left before the trader took the level away. Meanwhile it holds nothing else back.
   */
  waitsFor?: 'primary' | 'price' | 'fills';
  /** The account closes no more than the primary, where other orders have paid for the exit while it rested. */
  isHeldToPrimary?: boolean;
  /** A debt of an earlier page, whose entries the positions may still lack. */
  isUnread?: boolean;
  /** On paper: an exit of the option had no answer when its page ended, and may be carried out yet. */
  isUnanswered?: boolean;
}

/** An exit of which each account owes its share. */
export interface OwedExit {
  /** Also stands in the log context of the exit's orders. */
  exitId: string;
  /** The trader's name for the level or the rule. An exit by hand has none, and is not repeated at the primary. */
  name?: string;
  /**
   * Where the level stands, and how it was as it acted, so that the next page finds it. An exit without this counts as
   * one by hand on the next page.
   */
  level?: object;
  /** The rule that exits. Its next exit also closes what this one has failed to close. */
  rule?: string;
  debts: Set<Debt>;
  /** The options that the primary keeps after all: the family keeps its share as well. */
  kept: Set<string>;
  /** The trader has cancelled the primary's exit order himself. */
  isTakenBack?: boolean;
  /** The exit's orders were decided, also where nothing was left to close. */
  isDecided?: boolean;
  /** The exit's orders have closed something: at the primary or, where that takes no orders, at any account. */
  hasBegun?: boolean;
  hasPaid?: boolean;
}

export const owedExits = perPage(() => new Map<string, OwedExit>());

/** Units closed by the exit's own orders. The first ones of an exit by hand have no `exitId`: their time tells. */
const closedByOwnOrders = (cache: QueryClient, exitId: string, debt: Debt): number => {
  const { closed } = outcomeOfExit(cache, debt.accountId, exitId);
  return closed + exitsOf(cache, debt).closedByHandSince(debt.since);
};

/** Whether the positions tell what is owed. Where the goal of a debt was not known, the first positions settle it. */
export const isKnown = (cache: QueryClient, exitId: string, debt: Debt): boolean => {
  if (!stories.read(cache, debt.accountId)) return false;
  debt.isUnread &&= entriesOf(cache, debt).inFlight() > 0;
  if (debt.isUnread) return false;
  if (debt.untold === undefined) return true;
  const { heldBefore, keeps = 0 } = debt;
  const { closed, opened, held } = figuresOf(cache, debt);
  const isFirst = heldBefore === undefined;
  // The first positions may lack what was closed before this exit. Once they show that, it pays nothing of this exit.
  const unshown = isFirst ? exitsOf(cache, debt).unshownBefore(debt.since) : 0;
  const closedSince = isFirst ? closedByOwnOrders(cache, exitId, debt) : Math.max(0, heldBefore - held);
  const before = closed + unshown - closedSince;
  const most = Math.max(0, Math.max(0, held - unshown) + closedSince - keeps);
  const goal = before + Math.min(debt.untold, most);
  Object.assign(debt, { goal, opened, untold: undefined, heldBefore: undefined, keeps: undefined });
  return true;
};

/**
 * Whether the account alone holds what it has opened since the exit was decided. The primary is flat and has ordered
 * nothing since, so its share of that was refused.
 */
export const isAlone = (cache: QueryClient, { isPrimary, ofPrimary, side, since }: Debt): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (isPrimary || !primary || setting(cache.getQueryData(userSettingsKey), 'disable_primary')) return false;
  const option = { accountId: primary.id, tradingSymbol: ofPrimary, side };
  const { closed, held } = figuresOf(cache, option);
  const entries = entriesOf(cache, option);
  return closed > 0 && held === 0 && entries.inFlight() === 0 && entries.day.enteredSince(since) === 0;
};

/** Units left to pay: never more than the account still holds of what stood when the exit was decided. */
export const unitsOwed = (cache: QueryClient, debt: Debt): number => {
  const figures = figuresOf(cache, debt);
  const { closed, held } = figures;
  if (isAlone(cache, debt)) return Math.max(0, held);
  return Math.max(0, Math.min(debt.goal - closed, held - openedLater(cache, debt, debt, figures)));
};

/** Whether a part of what the exit is meant to close is still about to be opened. */
const isEntering = (cache: QueryClient, debt: Debt): boolean => {
  const isShort = isAlone(cache, debt) || (debt.entering > 0 && figuresOf(cache, debt).closed < debt.goal);
  return isShort && entriesOf(cache, debt).inFlight() > 0;
};

export const isPaid = (cache: QueryClient, debt: Debt): boolean =>
  unitsOwed(cache, debt) === 0 && !isEntering(cache, debt);

export type IsMeant = (debt: Debt, exit: OwedExit) => boolean;

/** An account's debts of an option, each with its exit. */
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

/** Whether the account owes an exit of the option that is repeated until it has closed its share. */
export const isInsistedOn = (cache: QueryClient, accountId: number, tradingSymbol: string): boolean =>
  debtsOf(cache, accountId, tradingSymbol, isRepeated).length > 0;

/** Units that an account owes to all exits of an option: the largest debt, as each later one contains the earlier. */
export const quantityOwed = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  isMeant = isRepeatedNow,
): number =>
  Math.max(0, ...debtsOf(cache, accountId, tradingSymbol, isMeant).map((debt) => unitsOwed(cache, debt)));

/** Units on their way of exits that nobody wants any more. They may fill all the same. */
export const quantityUnwanted = (cache: QueryClient, accountId: number, tradingSymbol: string): number =>
  sumOfDebts(cache, accountId, tradingSymbol, ({ waitsFor, side }, { exitId }) =>
    waitsFor ? sideOrdersOf(cache, accountId, tradingSymbol, side).outcomeOf(exitId).leaving : 0,
  );

/** Units owed of an option and not sent yet, or not again. Resting stop orders do not count, as they give way. */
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

/** Whether another repeated exit closes as much, if need be as a copy of the primary's. */
export const isCovered = (cache: QueryClient, debt: Debt): boolean =>
  debtsOf(cache, debt.accountId, debt.tradingSymbol, isRepeated).some(
    (other) => other !== debt && other.goal >= debt.goal && (other.isCopied || !other.waitsFor),
  );

/** Takes a debt that ends unpaid off the goals of the later ones, which stood on top of it. */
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
 * The exit's own orders have closed its part, while the earlier debts that it stood on still wait at the broker. From
 * now on these stand on top of it, and may be taken back.
 */
export const payFirst = (cache: QueryClient, debt: Debt): void => {
  const isBelow: IsMeant = (other) => other !== debt && other.goal < debt.goal;
  for (const earlier of debtsOf(cache, debt.accountId, debt.tradingSymbol, isBelow))
    earlier.goal = Math.min(debt.goal, earlier.goal + (debt.own ?? 0));
};

/** Has the notice about an option's debts say why an exit has failed. Answers whether there are such debts. */
export const noteReason = (
  cache: QueryClient,
  accountId: number,
  tradingSymbol: string,
  reason: string | undefined,
): boolean => {
  const debts = debtsOf(cache, accountId, tradingSymbol, isRepeated);
  // An exit that the trader may have cancelled has no reason.
  if (reason) for (const debt of debts) debt.reason = reason;
  return debts.length > 0;
};

/** Whether an exit has failed at the account, and nothing has made up for it. An exit that rests may still fill. */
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

/** What is left of a debt, and what the account holds. Both are needed once its positions count from another start. */
export interface Left {
  owed: number;
  held?: number;
}

export const leftToPay = (cache: QueryClient, debt: Debt): Left =>
  debt.untold === undefined
    ? { owed: unitsOwed(cache, debt), held: figuresOf(cache, debt).held }
    : { owed: debt.untold, held: debt.heldBefore };

/** Keeps what is left of a debt when positions count from another start: on another day, or shown in another way. */
export const countAnew = (debt: Debt, { owed, held }: Left): void =>
  void Object.assign(debt, { goal: 0, opened: 0, entering: 0, untold: owed, heldBefore: held });

/** The exits as the next page takes them up. The moments are milliseconds since 1970. */
export interface KeptExits {
  day: string;
  isNetWise: boolean;
  exits: (Omit<OwedExit, 'debts' | 'kept'> & { debts: (Debt & { left: Left })[] })[];
}

/** Whether a paper exit has no answer yet. Until then the positions show it as executed, though it may be refused. */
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
