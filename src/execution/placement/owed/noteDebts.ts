import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  getInstrumentDetails,
  indexContractExpirationsKey,
  perPage,
  primaryBrokerKey,
  readSymbol,
} from '../../../model';
import { copiesItsFills } from '../../accounts/copiesItsFills';
import { multiplierOf, shiftedSymbol } from '../../accounts/copyTerms';
import { stories } from '../../accounts/stories';
import type { OrderTicket } from '../../records';
import { isByHand, openingSide, upToLots } from '../../ticket';
import { type ExitedOption, entriesOf, exitsOf, figuresOf } from '../underway/exitedOption';
import { quantityOnItsWay } from '../underway/ordersOnTheirWay';
import {
  type Debt,
  debtsOf,
  hasExitFailed,
  type IsMeant,
  isPaperUnanswered,
  isRepeatedNow,
  newExit,
  type OwedExit,
  owedExits,
  quantityOwed,
  unitsOwed,
} from './owedExits';

type Payer = (exit: OwedExit, debt: Debt) => void;

/** The function that collects the debts, and the debts that were noted before it was registered. */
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

const awaitsPrimary: IsMeant = ({ isPrimary, ofPrimary }, { debts }) =>
  !isPrimary &&
  [...debts].some((other) => other.isPrimary && other.ofPrimary === ofPrimary && !other.waitsFor);
/** Whether later debts come on top of this one: also where an exit by hand waits for the primary, or rests there. */
const isStacked: IsMeant = (debt, exit) =>
  isRepeatedNow(debt, exit) ||
  exit.name === undefined ||
  debt.waitsFor === 'fills' ||
  awaitsPrimary(debt, exit);

/** What an account is to close by an exit, whether it can take the order now or not. */
export interface OwedShare {
  account: BrokerAccount;
  tradingSymbol: string;
  quantity: number;
  /** Units that stay in any case, where the account's positions have never been read. */
  keeps?: number;
  isPrimary: boolean;
  /** The primary's stream copies the exit to the account when the primary's own has filled. */
  isCopied: boolean;
}

/**
 * What the primary will hold of an option in the end, where an exit has failed there, or where the primary has exited
 * outside the program. What the trader closes himself pays for the failed exit; what a level closes comes on top.
 */
const keptByPrimary = (
  { queryClient: cache, tradingSymbol, orderSide: side, isThirdPartyOrder }: OrderTicket,
  { quantity, isByLevel }: { quantity: number; isByLevel: boolean },
): number | undefined => {
  const accountId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const ofPrimary = { accountId, tradingSymbol, side };
  const hasFailed = hasExitFailed(cache, ofPrimary);
  if (!hasFailed && !isThirdPartyOrder) return undefined;
  const exits = exitsOf(cache, ofPrimary);
  // What is sent again after a failure may be more than is still owed, and may fail once more.
  const leaving = hasFailed ? exits.tradedBeside : exits.inFlight();
  const others = Math.max(leaving, quantityOwed(cache, accountId, tradingSymbol));
  // What has filled already has not failed, though the positions may lack it.
  const traded = isThirdPartyOrder ? 0 : exits.tradedInFlight;
  const closes = hasFailed && !isByLevel ? traded + Math.max(others - traded, quantity) : others + quantity;
  return figuresOf(cache, ofPrimary).held + entriesOf(cache, ofPrimary).inFlight() - closes;
};

/**
 * Whether an account owes an exit of which the primary's own orders have closed less than their part. Then the
 * primary's trades outside the program may have paid the rest.
 */
const mayBePaidOutside = (
  cache: QueryClient,
  { tradingSymbol: ofPrimary, side }: Omit<ExitedOption, 'accountId'>,
  { account, tradingSymbol }: OwedShare,
): boolean => {
  const accountId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const option = { accountId, tradingSymbol: ofPrimary, side };
  const exits = exitsOf(cache, option);
  const hasFailed = hasExitFailed(cache, option);
  const isShort: IsMeant = ({ atPrimary }, { exitId, name }) => {
    const { closed, resting, leaving } = exits.outcomeOf(exitId);
    // An exit by hand is owed only where the primary has closed its part.
    return name !== undefined && closed + resting + (hasFailed ? 0 : leaving) < atPrimary;
  };
  return debtsOf(cache, account.id, tradingSymbol, isShort).length > 0;
};

/** An account's share of so many units of the primary's option, rounded up to whole lots. */
export const shareUpToLots = (
  cache: QueryClient,
  account: BrokerAccount,
  ofPrimary: string,
  units: number,
): number => {
  const { underlying, expiry } = readSymbol(ofPrimary);
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { LotSize } = getInstrumentDetails(contracts, underlying, expiry);
  return upToLots(units * multiplierOf(account, underlying), LotSize);
};

/**
 * How much an account has to close, with what it owes already, when an exit has failed at the primary or was made
 * outside the program. The account does not have to go below its share of what the primary keeps.
 */
const dueBeside = (
  { queryClient: cache, tradingSymbol, orderSide, orderQuantity, isThirdPartyOrder }: OrderTicket,
  share: OwedShare,
  { others, most, kept }: { others: number; most: number; kept: number },
): number => {
  const { account, quantity, isPrimary } = share;
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const { underlying, expiry } = readSymbol(tradingSymbol);
  const { LotSize } = getInstrumentDetails(contracts, underlying, expiry);
  const factor = isPrimary ? 1 : multiplierOf(account, underlying);
  const isOnTop = isThirdPartyOrder && !mayBePaidOutside(cache, { tradingSymbol, side: orderSide }, share);
  const added = isOnTop ? Math.floor((orderQuantity * factor) / LotSize) * LotSize : 0;
  const least = Math.max(quantity, others + Math.min(quantity, added));
  return Math.max(least, Math.min(others + quantity, most - upToLots(kept * factor, LotSize)));
};

/** What the earlier part of an exit was to close. The `exitId` does not tell the orders of its two parts apart. */
const ownBefore = (cache: QueryClient, exit: OwedExit, option: ExitedOption): number => {
  const { closed, resting, leaving } = exitsOf(cache, option).outcomeOf(exit.exitId);
  const owed = debtsOf(cache, option.accountId, option.tradingSymbol, (_, earlier) => earlier === exit);
  return Math.max(closed + resting + leaving, ...owed.map(({ own = 0 }) => own));
};

/** What earlier exits of the rule have failed to close: only their own parts, as a debt contains those of others. */
const inVainBefore = (cache: QueryClient, { rule }: OwedExit, option: ExitedOption): number => {
  const isOfRule: IsMeant = (_, earlier) => rule !== undefined && earlier.rule === rule;
  const earlier = debtsOf(cache, option.accountId, option.tradingSymbol, isOfRule);
  return Math.max(0, ...earlier.map((debt) => Math.min(debt.own ?? 0, unitsOwed(cache, debt))));
};

/** What other exits are closing of an option, or owe. A new exit comes on top of that. */
const closedByOthers = (cache: QueryClient, option: ExitedOption): number => {
  const { accountId, tradingSymbol, side } = option;
  // Announced copies do not count: each is written down when it is placed, and then comes on top of this exit.
  const leaving =
    quantityOnItsWay(cache, accountId, tradingSymbol, side) - exitsOf(cache, option).announcedInFlight;
  return Math.max(leaving, quantityOwed(cache, accountId, tradingSymbol, isStacked));
};

/** An account's share of an exit as a debt; nothing where it has nothing to close. */
const debtOf = (
  ticket: OrderTicket,
  share: OwedShare,
  { atPrimary, kept, isByLevel }: { atPrimary: number; kept: number | undefined; isByLevel: boolean },
): Debt | undefined => {
  const { queryClient: cache, orderSide: side } = ticket;
  const { account, tradingSymbol, quantity, keeps, isPrimary, isCopied } = share;
  const option = { accountId: account.id, tradingSymbol, side };
  const { closed, opened, held } = figuresOf(cache, option);
  const entering = entriesOf(cache, option).inFlight();
  const others = closedByOthers(cache, option);
  const [asked, most] = [others + quantity, Math.max(0, held) + entering];
  const due = Math.min(most, kept === undefined ? asked : dueBeside(ticket, share, { others, most, kept }));
  // What the trader closes himself pays for a failed exit, which may be on its way once more.
  const isUnanswered = !isByLevel && isPaperUnanswered(cache, option);
  const hasStory = stories.read(cache, account.id) !== undefined;
  const isUntold = !hasStory || isUnanswered;
  // A trader who closes all that is shown also means what only passes for closed.
  const isOfAll = hasStory && isUnanswered && quantity >= held;
  if (due <= 0 && !isUntold) return undefined;
  return {
    ...option,
    ofPrimary: ticket.tradingSymbol,
    isPrimary,
    isCopied,
    atPrimary,
    since: performance.now(),
    goal: isOfAll ? opened : closed + due,
    spare: asked - due,
    opened,
    entering,
    untold: isUntold && !isOfAll ? quantity : undefined,
    keeps,
  };
};

/** Writes down what each account is to close by an exit, before any order of it leaves. */
export const noteDebts = (ticket: OrderTicket, owed: OwedShare[] | undefined): void => {
  const { queryClient: cache, isSingleOrder, isThirdPartyOrder, exitId } = ticket;
  if (!ticket.isExit || !owed || isSingleOrder) return;
  let exit = owedExits(cache).get(exitId ?? '');
  if (exit) exit.isDecided = true;
  else if (!isByHand(ticket)) return;
  const atPrimary = owed.find(({ isPrimary }) => isPrimary)?.quantity ?? 0;
  const isFollowed = isThirdPartyOrder || atPrimary > 0;
  const isByLevel = exit !== undefined;
  const kept = isFollowed ? keptByPrimary(ticket, { quantity: atPrimary, isByLevel }) : undefined;
  // The copy of one of the program's own exits pays the debt that was written down when that exit left.
  const isWrittenDown = ({ account, tradingSymbol }: OwedShare) =>
    isThirdPartyOrder === true &&
    !ticket.isOutside &&
    debtsOf(cache, account.id, tradingSymbol, ({ isCopied }) => isCopied).length > 0;
  for (const share of owed) {
    const debt = isWrittenDown(share) ? undefined : debtOf(ticket, share, { atPrimary, kept, isByLevel });
    if (!debt) continue;
    exit ??= newExit(cache, exitId ? { exitId } : {});
    const before = Math.max(ownBefore(cache, exit, debt), inVainBefore(cache, exit, debt));
    leaveToPayer(cache, exit, { ...debt, own: share.quantity + before });
  }
};

/**
 * To be called once a correction counts as on its way. It may open again what a target has closed at the account, but
 * not at the primary, before the price went back. The account owes its share again then, so that it closes with the
 * primary if the target is reached after all.
 */
export const noteOwedAgain = (ticket: OrderTicket): void => {
  const { queryClient: cache, positionBroker: account, tradingSymbol } = ticket;
  if (!ticket.corrects || ticket.isExit || !account) return;
  const option: ExitedOption = { accountId: account.id, tradingSymbol, side: openingSide(ticket) };
  const { closed, opened, held } = figuresOf(cache, option);
  const entering = entriesOf(cache, option).inFlight();
  const isMissed = ({ isPrimary, waitsFor, side, ofPrimary }: Debt) =>
    isPrimary && waitsFor && side === option.side && shiftedSymbol(account, ofPrimary) === tradingSymbol;
  for (const exit of owedExits(cache).values())
    for (const missed of [...exit.debts].filter(isMissed)) {
      const { ofPrimary, atPrimary } = missed;
      const share = shareUpToLots(cache, account, ofPrimary, unitsOwed(cache, missed));
      const due = Math.min(Math.max(0, held) + entering, share);
      const isCopied = copiesItsFills(cache.getQueryData(primaryBrokerKey));
      const terms = { ofPrimary, atPrimary, isPrimary: false, isCopied, since: performance.now(), spare: 0 };
      if (due > 0) leaveToPayer(cache, exit, { ...option, ...terms, goal: closed + due, opened, entering });
    }
};
