import { type BrokerAccount, setting } from '../../../model';
import type { OrderTicket } from '../../records';
import { copiedSymbol, isBelowMinimum, isOwed, isPricedByTrader, openingSide, upToLots } from '../../ticket';
import type { Newer } from '../underway/ordersOnTheirWay';
import { netQuantity, type Sizes } from './orderLimits';
import type { OrderSnapshot } from './snapshot';

/** What a part of an exit waits for. Afterwards it is planned anew, from what the books show then. */
export type Occasion =
  /** An entry on its way, which this part is to close. It may be rejected, be dropped or rest. */
  | 'entry'
  /** Other orders that are closing the position. They may come to nothing. */
  | 'exits'
  /** The broker withdraws the exits that rest there. */
  | 'withdrawal'
  /** The broker withdraws the stop orders alone: enough is left to close beside the other exits that rest. */
  | 'stops'
  /** The broker says what the account holds: its story, which has none of the option, may be stale. */
  | 'reading'
  /** The account's first story. */
  | 'story'
  /** The broker lists the position again. His last answer lacks it, as he may have squared it off himself. */
  | 'listing'
  /** The primary's exit, which rests at its broker, has filled. What an account holds beyond its copy follows then. */
  | 'primary';

export interface ExitPart {
  quantity: number;
  /** Absent for a part that leaves at once. */
  after?: Occasion;
  /** The exit is to leave nothing. An account that stands on the other side, where it closes nothing, is named. */
  isLast?: boolean;
  /** Units that leave if the account's story does not come in time: only that shows what rounding has left there. */
  unseen?: number;
  /** Units that stay in the account: an exit that has failed at the primary may have closed a part here already. */
  keeps?: number;
}

/** What one account gets of an exit, and when. */
export interface ExitPlan {
  parts: ExitPart[];
  /**
   * Units that the account owes beside these parts: what exits that are leaving already close of its share, should they
   * fail. What earlier exits owe is taken off.
   */
  owesBeside?: number;
  /** What the account is meant to hold of the option afterwards. Without it there is nothing to watch. */
  aim?: 'flat' | 'rest';
  /** Only the books tell the outcome: the exit asked for more than the story shows, or there is no story. */
  isInDoubt?: boolean;
}

/** An option of an account as an exit sees it, in units: what it would close counts above 0. */
interface Standing {
  held: number;
  /** Units on their way: those that open more, and those that close already. */
  entering: number;
  leaving: number;
  /** Units of leaving exits that still wait for their occasion, and so take nothing of what is held yet. */
  waiting: number;
  /** Exits of the program that wait at the broker for their price. */
  resting: number;
  /** Units of resting stop orders. Their stop loss places them again. */
  stops: number;
  /** The broker's last answer lacks the position. */
  isUnlisted: boolean;
}

/** Nothing while the account's positions have never been read. */
const standingOf = (
  ticket: OrderTicket,
  market: OrderSnapshot,
  accountId: number,
  tradingSymbol: string,
): Standing | undefined => {
  if (!market.hasStory(accountId)) return undefined;
  const leaving = market.onItsWay(accountId, tradingSymbol, ticket.orderSide);
  const resting = market.resting(accountId, tradingSymbol, ticket.orderSide);
  const entering = market.onItsWay(accountId, tradingSymbol, openingSide(ticket));
  // An entry that has filled can be closed, though the positions may lack it for a while.
  const entered = entering && market.tradedOnItsWay(accountId, tradingSymbol, openingSide(ticket));
  const net = ticket.isSingleOrder
    ? market.shown(accountId, tradingSymbol)
    : netQuantity(market, accountId, tradingSymbol);
  const standing = {
    held: net * (ticket.orderSide === 'BUY' ? -1 : 1) + entered,
    entering: entering - entered,
    waiting: leaving && market.waiting(accountId, tradingSymbol, ticket.orderSide),
    stops: resting && market.restingStops(accountId, tradingSymbol, ticket.orderSide),
    isUnlisted: market.isUnlisted(accountId, tradingSymbol),
  };
  // An exit at the trader's own price would only rest as well, so it does not replace one that rests.
  return isPricedByTrader(ticket)
    ? { ...standing, leaving: leaving + resting, resting: 0 }
    : { ...standing, leaving, resting };
};

/** Units left to close once all orders have filled, below 0 where they open the other side. Stop orders give way. */
const leftToClose = ({ held, entering, leaving, resting, stops }: Standing): number =>
  held + entering - leaving - (resting - stops);

/** What an exit does at the primary, for the accounts that follow it. In units. */
export interface ExitOfPrimary {
  /**
   * The primary holds none of the option afterwards, so that no later exit will close what rounding has left at the
   * family. A primary that takes no orders tells nothing of that.
   */
  isLast: boolean;
  /**
   * The most units that the exit can close at the primary itself. An account whose positions have never been read
   * closes no more than its share of them.
   */
  quantity: number;
  /** The primary's exit waits at its broker, and may never fill. */
  isResting?: boolean;
  /** What the primary keeps, and the family its share of. Absent if unknown, or if the family alone held the option. */
  rest?: number;
  /** An exit has failed there that others may have carried out: no copy takes them below their share of this. */
  keeps?: number;
}

/** Whether an exit is the last one at the primary. Each line takes for granted that none above it applies. */
const isLastExit = (
  { isWhole = false, isThirdPartyOrder, orderQuantity }: OrderTicket,
  market: OrderSnapshot,
  left: number | undefined,
): boolean => {
  if (left === undefined) return isWhole;
  // A primary that has been turned round since tells nothing of what the exit was to leave.
  if (isThirdPartyOrder) return isWhole || left === 0;
  if (setting(market.settings, 'disable_primary')) return isWhole || (left > 0 && left <= orderQuantity);
  return left <= orderQuantity;
};

/**
 * Units that are closed at a primary where an exit has failed. What is leaving there may make up for that, or fail as
 * well. Each line takes for granted that none above it applies.
 */
const surelyClosed = (ticket: OrderTicket, market: OrderSnapshot, leaving: number, asked: number): number => {
  const { tradingSymbol, orderSide, exitId, isThirdPartyOrder } = ticket;
  const id = market.primary?.id ?? 0;
  const owed = exitId ? market.owed(id, tradingSymbol) : 0;
  const outside = market.outsideOnItsWay(id, tradingSymbol, orderSide);
  const traded = market.tradedOnItsWay(id, tradingSymbol, orderSide);
  const wanted = leaving - market.unwanted(id, tradingSymbol);
  // What a level closes comes on top of what is owed.
  if (owed > 0) return Math.max(owed, outside) + asked;
  if (isThirdPartyOrder) return outside;
  // The trader may exit himself what a stop loss is sent again for. Then the larger of the two is all that is closed.
  return Math.min(Math.max(leaving, traded + asked), wanted + asked);
};

export const exitOfPrimary = (ticket: OrderTicket, market: OrderSnapshot): ExitOfPrimary => {
  const { isSingleOrder, isThirdPartyOrder: isCopy, orderQuantity, tradingSymbol, orderSide } = ticket;
  // A single order does not concern the primary, and a copy follows what the primary has done already.
  if (isSingleOrder) return { isLast: false, quantity: orderQuantity };
  const id = market.primary?.id ?? 0;
  const standing = standingOf(ticket, market, id, tradingSymbol);
  // Orders at the primary that are not marked as exits are copied by themselves, whatever they close.
  const copiedApart = isCopy ? market.entriesOnItsWay(id, tradingSymbol, orderSide) : 0;
  const left = standing && leftToClose(standing) + copiedApart;
  const isLast = isLastExit(ticket, market, left);
  const isIdle = setting(market.settings, 'disable_primary');
  const quantity = isCopy || isIdle ? orderQuantity : Math.max(0, left ?? orderQuantity);
  const held = standing ? standing.held + standing.entering : Infinity;
  const hasHeld = isCopy || held > 0;
  // The last exit leaves nothing, also where nobody knows what the primary keeps.
  const rest = hasHeld && isLast ? 0 : undefined;
  if (!standing || isIdle) return { isLast, quantity, rest };
  const { leaving, resting, stops } = standing;
  const isBehind =
    ticket.isLate === true ||
    market.unwanted(id, tradingSymbol) > 0 ||
    market.hasExitFailed(id, tradingSymbol, orderSide);
  const asked = isCopy ? 0 : orderQuantity;
  const closed = isBehind ? surelyClosed(ticket, market, leaving, asked) : leaving + asked;
  const kept = Math.max(0, held - closed);
  const keeps = isBehind ? kept : undefined;
  const isResting = isPricedByTrader(ticket) || resting > stops;
  return { isLast, quantity, isResting, rest: hasHeld && !isResting ? kept : rest, keeps };
};

/** Splits an exit of so many units into parts, by how its account stands. */
const partsOf = (standing: Standing, wanted: number, lotSize: number): ExitPart[] => {
  const { held, entering, leaving, waiting, resting, stops, isUnlisted } = standing;
  if (isUnlisted && wanted > 0) return [{ quantity: wanted, after: 'listing' }];
  const upTo = (most: number) => Math.floor(Math.max(0, Math.min(wanted, most)) / lotSize) * lotSize;
  const now = upTo(held - (leaving - waiting) - resting);
  const afterEntry = Math.max(0, upTo(held + entering - leaving - resting) - now);
  const rest = wanted - now - afterEntry;
  const parts: ExitPart[] = [{ quantity: now }, { quantity: afterEntry, after: 'entry' }];
  if (resting > 0 && rest <= stops) parts.push({ quantity: rest, after: 'stops' });
  // All exits that rest are withdrawn and sent anew with this one, also where this one asks for less.
  else if (resting > 0) parts.push({ quantity: Math.max(rest, resting), after: 'withdrawal' });
  else if (leaving > 0) parts.push({ quantity: Math.min(rest, leaving), after: 'exits' });
  else if (held <= 0 && entering === 0) parts.push({ quantity: rest, after: 'reading' });
  return parts.filter(({ quantity }) => quantity > 0);
};

/**
 * What an exit that has waited to be sent still finds to close: meanwhile somebody else may have closed some of it.
 * Where other exits are closing it, the rest waits for them and stands in if they fail.
 */
export const stillToClose = (
  ticket: OrderTicket,
  { accountId, tradingSymbol, quantity, newer }: WaitingPart,
  market: OrderSnapshot,
  lotSize: number,
): { now: number; afterExits: number } => {
  const standing = standingOf(ticket, market, accountId, tradingSymbol);
  if (!standing) return { now: quantity, afterExits: 0 };
  // This exit is itself among those that are leaving.
  const others = Math.max(0, standing.leaving - standing.waiting - quantity) + standing.resting;
  const closable = Math.min(quantity, standing.held - newer - others);
  const now = Math.floor(Math.max(0, closable) / lotSize) * lotSize;
  return { now, afterExits: standing.held > 0 ? Math.min(quantity - now, others) : 0 };
};

interface WaitingPart extends Pick<Newer, 'newer'>, Pick<ExitPart, 'quantity' | 'unseen' | 'keeps'> {
  accountId: number;
  tradingSymbol: string;
}

/** Plans a part that has waited, by how its account stands now. */
export const planPart = (
  ticket: OrderTicket,
  { accountId, tradingSymbol, quantity, unseen = quantity, keeps = 0, newer, unsent }: WaitingPart & Newer,
  market: OrderSnapshot,
  lotSize: number,
): ExitPart[] => {
  const standing = standingOf(ticket, market, accountId, tradingSymbol);
  if (!standing) return unseen > 0 ? [{ quantity: unseen }] : [];
  const [held, entering] = [standing.held - (newer - unsent), standing.entering - unsent];
  // Other exits that wait are cut themselves when their turn comes.
  const leaving = standing.leaving - standing.waiting;
  const most = keeps > 0 ? leftToClose({ ...standing, held, entering, leaving }) - keeps : quantity;
  return partsOf({ ...standing, held, entering }, Math.max(0, Math.min(quantity, most)), lotSize);
};

/** An account's share of a ticket. */
export interface Copy {
  account: BrokerAccount;
  /** How much of the ticket's quantity the account takes; 0 for none. */
  factor: number;
  /** What the limits leave of that, in units. */
  quantity: number;
}

/**
 * How much an exit closes at an account, of what is left there. Copies are rounded one by one and multipliers change,
 * so nobody can tell later what the account holds beyond its copies. Each line takes for granted that none above it
 * applies.
 */
const unitsToClose = (
  left: number,
  { copy, copyUp, rest, isLast }: { copy: number; copyUp: number; rest?: number; isLast: boolean },
): number => {
  if (rest === undefined) return copy;
  if (rest === 0 && isLast) return Math.max(copy, left);
  // The copy goes up to whole lots, until the account holds its share of what the primary keeps.
  return Math.max(copy, Math.min(copyUp, left - rest));
};

/** What an exit gets on one account, and when. It never gets more than is left to close there. */
export const planExit = (
  ticket: OrderTicket,
  { account, factor, quantity }: Copy,
  atPrimary: ExitOfPrimary,
  market: OrderSnapshot,
  { lotSize }: Pick<Sizes, 'lotSize'>,
): ExitPlan => {
  const { isLast } = atPrimary;
  const tradingSymbol = copiedSymbol(ticket, account, market);
  const standing = standingOf(ticket, market, account.id, tradingSymbol);
  const follows = factor > 0 && account.id !== market.primary?.id;
  const shareOf = (units: number | undefined) => units && upToLots(units * factor, lotSize);
  // Where nothing has to stay, exits that rest here are withdrawn for this one.
  const keeps = (follows && shareOf(atPrimary.keeps)) || undefined;
  const asked = standing ? quantity : Math.min(quantity, atPrimary.quantity * factor);
  const isCopied = asked > 0 && !isBelowMinimum(ticket, account, asked, lotSize);
  const rounded = isCopied ? market.toWholeLots(asked, lotSize) : 0;
  const copyUp = upToLots(asked, lotSize);
  if (!standing) {
    // Only the positions tell what is left to close beside what has to stay: until they come, the account owes the
    // exit. But if the exit has failed at this account as well, all of it is left.
    const isUnclear = keeps && isOwed(ticket) && !market.owedOnLastPage(account.id, tradingSymbol);
    const unseen = isUnclear ? 0 : rounded;
    const part = { quantity: isLast ? copyUp : rounded, unseen, keeps, after: 'story' as const, isLast };
    return { parts: part.quantity > 0 ? [part] : [], aim: isLast ? 'flat' : 'rest', isInDoubt: true };
  }
  const left = leftToClose(standing);
  const shown = standing.held + standing.entering;
  // The last exit goes up to whole lots, even if the copy is below the account's minimum, as nothing has to stay.
  const copy = isLast && shown > 0 ? copyUp : rounded;
  const share = { copy, copyUp, rest: follows ? shareOf(atPrimary.rest) : undefined, isLast };
  const all = unitsToClose(left, share);
  const now = atPrimary.isResting ? copy : all;
  // The account's share of what the primary keeps in any case stays.
  const beyondOwn = (most: number) => (keeps === undefined ? now : Math.max(0, Math.min(now, most - keeps)));
  const wanted = beyondOwn(left);
  const parts = partsOf(standing, wanted, lotSize);
  if (all > now) parts.push({ quantity: all - now, after: 'primary' });
  if (shown <= 0)
    return { parts: parts.map((part) => ({ ...part, isLast: isLast && atPrimary.quantity > 0 })) };
  if (isPricedByTrader(ticket)) return { parts };
  const unsent = all > copy ? market.unsent(account.id, tradingSymbol, ticket.orderSide) : 0;
  const caughtUp = all - unitsToClose(left - unsent, share);
  const owesBeside = beyondOwn(shown - standing.resting + standing.stops) - wanted - caughtUp;
  if (quantity - lotSize >= shown) return { parts, owesBeside, aim: 'flat', isInDoubt: true };
  // What the family alone holds may be closed in parts.
  const isPart = atPrimary.rest === undefined && !ticket.isWhole && ticket.orderQuantity < left;
  return { parts, owesBeside, aim: (isLast && !isPart) || wanted >= left ? 'flat' : 'rest' };
};
