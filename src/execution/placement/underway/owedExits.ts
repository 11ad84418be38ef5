import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  getInstrumentDetails,
  indexContractExpirationsKey,
  now,
  perPage,
  primaryBrokerKey,
  setting,
  userSettingsKey,
  utcDay,
} from '../../../model';
import { multiplierOf } from '../../accounts/copyTerms';
import { stories } from '../../accounts/stories';
import type { OrderTicket } from '../../records';
import { isByHand, upToLots } from '../../ticket';
import { type ExitedOption, entriesOf, figuresOf } from './exitedOption';
import { outcomeOfExit, quantityOnItsWay, sideOrdersOf } from './ordersOnTheirWay';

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
  /** Why the last try has failed, in the broker's words. */
  reason?: string;
  /** It is not sent for now, and holds nothing back. */
  isWaiting?: boolean;
  /** Of an earlier page, whose entries the positions may still lack. */
  isUnread?: boolean;
}

/** An exit that each account owes: what it was to close there. */
export interface OwedExit {
  /** The same as in the log context of its orders. */
  exitId: string;
  /** What the trader calls the level or the rule that exits. One by hand has no name, and is not repeated at the primary. */
  name?: string;
  /** Where the level stands, and how it was when it acted: the next page knows it by that. Others end with their page. */
  level?: object;
  debts: Set<Debt>;
  /** The options that the primary keeps after all: the family keeps its share as well. */
  kept: Set<string>;
  /** Its orders were decided, also where nothing was left to close. */
  isDecided?: boolean;
  /** It has closed some of what it was to close at the primary, or all of an option there. */
  hasBegun?: boolean;
  hasPaid?: boolean;
}

export const owedExits = perPage(() => new Map<string, OwedExit>());

type Payer = (exit: OwedExit, debt: Debt) => void;

/** Who sees to it that debts are paid, and those that were noted before he came. */
const payerOn = perPage((): { pay?: Payer; waiting: Parameters<Payer>[] } => ({ waiting: [] }));

export const registerPayer = (cache: QueryClient, pay: Payer): void => {
  const payer = payerOn(cache);
  payer.pay = pay;
  for (const noted of payer.waiting.splice(0)) pay(...noted);
};

const leaveToPayer = (cache: QueryClient, ...noted: Parameters<Payer>): void => {
  const { pay, waiting } = payerOn(cache);
  if (pay) pay(...noted);
  else waiting.push(noted);
};

/** Whether the positions tell what is owed. The first ones settle a debt whose goal was not known. */
export const isKnown = (cache: QueryClient, exitId: string, debt: Debt): boolean => {
  if (!stories.read(cache, debt.accountId)) return false;
  debt.isUnread &&= entriesOf(cache, debt).inFlight() > 0;
  if (debt.isUnread) return false;
  if (debt.untold === undefined) return true;
  const { closed, opened, held } = figuresOf(cache, debt);
  const closedSince =
    debt.heldBefore === undefined
      ? outcomeOfExit(cache, debt.accountId, exitId).closed
      : Math.max(0, debt.heldBefore - held);
  const goal = closed - closedSince + Math.min(debt.untold, Math.max(0, held) + closedSince);
  Object.assign(debt, { goal, opened, untold: undefined, heldBefore: undefined });
  return true;
};

/**
 * The primary is flat and has ordered nothing since. What the account has opened meanwhile it holds alone: the primary's
 * share of that was refused.
 */
const isAlone = (cache: QueryClient, { isPrimary, ofPrimary, side, since }: Debt): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (isPrimary || !primary || setting(cache.getQueryData(userSettingsKey), 'disable_primary')) return false;
  const option = { accountId: primary.id, tradingSymbol: ofPrimary, side };
  const { closed, held } = figuresOf(cache, option);
  const entries = entriesOf(cache, option);
  return closed > 0 && held === 0 && entries.inFlight() === 0 && entries.day.enteredSince(since) === 0;
};

/** What is left to pay: never more than the account still holds of what stood when the exit was decided. */
export const unitsOwed = (cache: QueryClient, debt: Debt): number => {
  const { closed, opened, held } = figuresOf(cache, debt);
  if (isAlone(cache, debt)) return Math.max(0, held);
  const more = Math.max(0, opened - debt.opened);
  const entered = entriesOf(cache, debt).day.enteredSince(debt.since);
  const newer = Math.max(more - debt.entering, Math.min(more, entered));
  return Math.max(0, Math.min(debt.goal - closed, held - newer));
};

/** Of what it is to close, a part may still be about to be opened. */
const isEntering = (cache: QueryClient, debt: Debt): boolean => {
  const isShort = isAlone(cache, debt) || (debt.entering > 0 && figuresOf(cache, debt).closed < debt.goal);
  return isShort && entriesOf(cache, debt).inFlight() > 0;
};

export const isPaid = (cache: QueryClient, debt: Debt): boolean =>
  unitsOwed(cache, debt) === 0 && !isEntering(cache, debt);

type IsMeant = (debt: Debt, exit: OwedExit) => boolean;

const debtsOf = (cache: QueryClient, accountId: number, tradingSymbol: string, isMeant: IsMeant): Debt[] =>
  [...owedExits(cache).values()].flatMap((exit) =>
    [...exit.debts].filter(
      (debt) => debt.accountId === accountId && debt.tradingSymbol === tradingSymbol && isMeant(debt, exit),
    ),
  );

const isRepeated: IsMeant = ({ isPrimary }, { name }) => !isPrimary || name !== undefined;
const isRepeatedNow: IsMeant = (debt, exit) => isRepeated(debt, exit) && !debt.isWaiting;
/** An exit by hand, or a copy, waits for nothing but the primary. */
const awaitsPrimary: IsMeant = ({ isPrimary, ofPrimary }, { name, debts }) =>
  !isPrimary &&
  (name === undefined ||
    [...debts].some((other) => other.isPrimary && other.ofPrimary === ofPrimary && !other.isWaiting));
/** Later ones come on top of these. */
const isStacked: IsMeant = (debt, exit) => isRepeatedNow(debt, exit) || awaitsPrimary(debt, exit);

/** Whether an account owes any exit of the option. */
export const isOwedAt = (cache: QueryClient, accountId: number, tradingSymbol: string): boolean =>
  debtsOf(cache, accountId, tradingSymbol, () => true).length > 0;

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

/** Whether a later exit pays this debt with its own. */
export const isPaidByLater = (cache: QueryClient, debt: Debt): boolean =>
  debtsOf(cache, debt.accountId, debt.tradingSymbol, isRepeatedNow).some(
    ({ goal, since }) => goal > debt.goal || (goal === debt.goal && since > debt.since),
  );

/** Whether another exit that is repeated closes as much, if need be with the copy of the primary's. */
export const isCovered = (cache: QueryClient, debt: Debt): boolean =>
  debtsOf(cache, debt.accountId, debt.tradingSymbol, isRepeated).some(
    (other) => other !== debt && other.goal >= debt.goal && (other.isCopied || !other.isWaiting),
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

/** What an account is to close by an exit, whether it can take the order now or not. */
export interface OwedShare {
  account: BrokerAccount;
  tradingSymbol: string;
  quantity: number;
  isPrimary: boolean;
  /** The primary's stream copies the exit to it when that has filled. */
  isCopied: boolean;
}

/**
 * What the primary is to hold in the end of an option of which an exit has failed there, or that it has exited outside the
 * program. What the trader closes himself pays what has failed; what a level closes comes on top.
 */
const keptByPrimary = (
  { queryClient: cache, tradingSymbol, orderSide: side, isThirdPartyOrder }: OrderTicket,
  { quantity, isByLevel }: { quantity: number; isByLevel: boolean },
): number | undefined => {
  const accountId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const ofPrimary = { accountId, tradingSymbol, side };
  const hasFailed = hasExitFailed(cache, ofPrimary);
  if (!hasFailed && !isThirdPartyOrder) return undefined;
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  // What has failed and is leaving again may be more than is still owed, and fail once more.
  const leaving = hasFailed ? exits.outsideInFlight : exits.inFlight();
  const others = Math.max(leaving, quantityOwed(cache, accountId, tradingSymbol));
  const closes = hasFailed && !isByLevel ? Math.max(others, quantity) : others + quantity;
  return figuresOf(cache, ofPrimary).held + entriesOf(cache, ofPrimary).inFlight() - closes;
};

/**
 * Whether an account owes an exit of which the primary's own orders have closed less than their part: what the primary
 * trades outside the program may have paid the rest.
 */
const mayBePaidOutside = (
  cache: QueryClient,
  { tradingSymbol: ofPrimary, side }: Omit<ExitedOption, 'accountId'>,
  { account, tradingSymbol }: OwedShare,
): boolean => {
  const accountId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const exits = sideOrdersOf(cache, accountId, ofPrimary, side);
  const hasFailed = hasExitFailed(cache, { accountId, tradingSymbol: ofPrimary, side });
  const isShort: IsMeant = ({ atPrimary }, { exitId, name }) => {
    const { closed, resting, leaving } = exits.outcomeOf(exitId);
    // One by hand is owed only where the primary has closed its part.
    return name !== undefined && closed + resting + (hasFailed ? 0 : leaving) < atPrimary;
  };
  return debtsOf(cache, account.id, tradingSymbol, isShort).length > 0;
};

/**
 * What an account is to close, with what it owes already, after an exit has failed at the primary, or of an exit outside the
 * program. It does not have to go below its share of what the primary keeps.
 */
const dueBeside = (
  {
    queryClient: cache,
    instrumentName,
    tradingSymbol,
    orderSide,
    orderQuantity,
    isThirdPartyOrder,
  }: OrderTicket,
  share: OwedShare,
  { others, most, kept }: { others: number; most: number; kept: number },
): number => {
  const { account, quantity, isPrimary } = share;
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { LotSize } = getInstrumentDetails(contracts, instrumentName, tradingSymbol.split(' ')[1]);
  const factor = isPrimary ? 1 : multiplierOf(account, instrumentName);
  const isOnTop = isThirdPartyOrder && !mayBePaidOutside(cache, { tradingSymbol, side: orderSide }, share);
  const added = isOnTop ? Math.floor((orderQuantity * factor) / LotSize) * LotSize : 0;
  const least = Math.max(quantity, others + Math.min(quantity, added));
  return Math.max(least, Math.min(others + quantity, most - upToLots(kept * factor, LotSize)));
};

/** Writes down what each account is to close by an exit, before any order of it leaves. */
export const noteDebts = (ticket: OrderTicket, owed: OwedShare[] | undefined): void => {
  const { queryClient: cache, orderSide: side, isSingleOrder, isThirdPartyOrder, logContext } = ticket;
  const isWrittenDown = isThirdPartyOrder && !ticket.isOutside;
  if (!ticket.isExit || !owed || isSingleOrder) return;
  let exit = owedExits(cache).get(logContext?.exitId ?? '');
  if (exit) exit.isDecided = true;
  else if (!isByHand(ticket)) return;
  const atPrimary = owed.find(({ isPrimary }) => isPrimary)?.quantity ?? 0;
  const isFollowed = isThirdPartyOrder || atPrimary > 0;
  const terms = { quantity: atPrimary, isByLevel: exit !== undefined };
  const kept = isFollowed ? keptByPrimary(ticket, terms) : undefined;
  for (const share of owed) {
    const { account, tradingSymbol, quantity, isPrimary, isCopied } = share;
    // The copy of an exit of the program's own pays what was written down as that left.
    if (isWrittenDown && debtsOf(cache, account.id, tradingSymbol, (debt) => debt.isCopied).length > 0)
      continue;
    const option = { accountId: account.id, tradingSymbol, side };
    const { closed, opened, held } = figuresOf(cache, option);
    const entering = entriesOf(cache, option).inFlight();
    const leaving = quantityOnItsWay(cache, account.id, tradingSymbol, side);
    const others = Math.max(leaving, quantityOwed(cache, account.id, tradingSymbol, isStacked));
    const [asked, most] = [others + quantity, Math.max(0, held) + entering];
    const due = Math.min(most, kept === undefined ? asked : dueBeside(ticket, share, { others, most, kept }));
    const isUntold = !stories.read(cache, account.id);
    if (due <= 0 && !isUntold) continue;
    exit ??= newExit(cache, logContext?.exitId ? { exitId: logContext.exitId } : {});
    leaveToPayer(cache, exit, {
      ...option,
      ofPrimary: ticket.tradingSymbol,
      isPrimary,
      isCopied,
      atPrimary,
      since: performance.now(),
      goal: closed + due,
      spare: asked - due,
      opened,
      entering,
      untold: isUntold ? quantity : undefined,
    });
  }
};

const isNetWise = (cache: QueryClient): boolean => setting(cache.getQueryData(userSettingsKey), 'isNetWise');

/** What is left of a debt, and what the account holds: that tells once its positions count from another start. */
interface Left {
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

export const keepExits = (cache: QueryClient): KeptExits => {
  const toDate = now() - performance.now();
  const exits = [...owedExits(cache).values()].flatMap(({ debts, kept, ...exit }) => {
    const due = [...debts].filter(({ ofPrimary }) => !kept.has(ofPrimary));
    const dated = due.map((debt) => ({ ...debt, since: debt.since + toDate, left: leftToPay(cache, debt) }));
    return dated.length > 0 ? { ...exit, debts: dated } : [];
  });
  return { day: utcDay(), isNetWise: isNetWise(cache), exits };
};

export const readKeptExits = (cache: QueryClient, last: KeptExits): OwedExit[] => {
  const toClock = performance.now() - now();
  return last.exits.map(({ debts, ...exit }) => {
    const taken = debts.map(({ left, ...kept }): Debt => {
      const debt = { ...kept, since: kept.since + toClock, isUnread: true };
      if (last.day !== utcDay() || last.isNetWise !== isNetWise(cache)) countAnew(debt, left);
      return debt;
    });
    return { ...exit, debts: new Set(taken), kept: new Set() };
  });
};
