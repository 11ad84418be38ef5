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
  /** The same of the stop orders alone: beside the other exits that rest there is enough left to close. */
  | 'stops'
  /** The broker says what the account holds: its story, which has none of the option, may be stale. */
  | 'reading'
  /** The account's first story. */
  | 'story'
  /** Its broker lists the position again, which his last answer lacks: he may have squared it off himself. */
  | 'listing'
  /** The primary's exit rests at its broker: what an account holds beyond its copy follows when that has filled. */
  | 'primary';

export interface ExitPart {
  quantity: number;
  /** Without it the part leaves at once. */
  after?: Occasion;
  /** It is to leave nothing. An account that stands on the other side, where it closes nothing, is named. */
  isLast?: boolean;
  /** What leaves of it where the account's story does not come in time: only that shows what rounding has left there. */
  unseen?: number;
  /** What is to stay in the account, for an exit has failed at the primary that may have closed a part here already. */
  keeps?: number;
}

/** What one account gets of an exit, and when. */
export interface ExitPlan {
  parts: ExitPart[];
  /** What exits that are leaving already close of its share, in units: should they fail, it owes that all the same. */
  covered?: number;
  /** What it closes of the share that earlier exits owe already. */
  caughtUp?: number;
  /** What the account is meant to hold of the option afterwards. Without it there is nothing to watch. */
  aim?: 'flat' | 'rest';
  /** Its books have to be read to know: the exit asked for more than the story shows, or there is no story. */
  isInDoubt?: boolean;
}

/** An option of an account as an exit sees it, in units: what it would close counts above 0. */
interface Standing {
  held: number;
  /** On its way: what opens more, and what closes already. */
  entering: number;
  leaving: number;
  /** Of what is leaving: exits that still wait for their occasion, and so take nothing of what is held yet. */
  waiting: number;
  /** Exits of the program that wait at the broker for their price. */
  resting: number;
  /** Of what rests: stop orders. Their stop loss places them again. */
  stops: number;
  /** Its broker's last answer lacks the position. */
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
  const standing = {
    held: netQuantity(market, accountId, tradingSymbol) * (ticket.orderSide === 'BUY' ? -1 : 1) + entered,
    entering: entering - entered,
    waiting: leaving && market.waiting(accountId, tradingSymbol, ticket.orderSide),
    stops: resting && market.restingStops(accountId, tradingSymbol, ticket.orderSide),
    isUnlisted: market.isUnlisted(accountId, tradingSymbol),
  };
  // An exit at the trader's own price would only rest in place of the other.
  return isPricedByTrader(ticket)
    ? { ...standing, leaving: leaving + resting, resting: 0 }
    : { ...standing, leaving, resting };
};

/** What is left to close once all orders have filled. A stop order gives way to an exit. */
const leftToClose = ({ held, entering, leaving, resting, stops }: Standing): number =>
  Math.max(0, held + entering - leaving - (resting - stops));

/** What an exit does at the primary, for the accounts that follow it. */
export interface ExitOfPrimary {
  /**
   * The primary holds none of the option afterwards, so that no later exit will close what rounding has left at the
   * family. A primary that takes no orders tells nothing of that.
   */
  isLast: boolean;
  /** In units, what its own cut leaves of the exit: for an account whose positions have never been read. */
  quantity: number;
  /** What it holds afterwards, should its exits that rest never fill; nothing where that is not known. */
  keeps?: number;
  /** It held some of the option until now: then the last exit leaves nothing of it to the family either. */
  hasHeld: boolean;
  /** What it has ordered to close the option waits at its broker, and may never fill. */
  isResting: boolean;
  /** An exit has failed there that others may have carried out: no copy takes them below their share of what it keeps. */
  isBehind?: boolean;
}

export const exitOfPrimary = (ticket: OrderTicket, market: OrderSnapshot): ExitOfPrimary => {
  const { isSingleOrder, isThirdPartyOrder, orderQuantity, exitId } = ticket;
  // A single order does not concern the primary, and a copy follows what the primary has done already.
  if (isSingleOrder) return { isLast: false, quantity: orderQuantity, hasHeld: false, isResting: false };
  const standing = market.primary && standingOf(ticket, market, market.primary.id, ticket.tradingSymbol);
  const left = standing && leftToClose(standing);
  const surelyLeft = standing && leftToClose({ ...standing, resting: 0, stops: 0 });
  const isUnknown = surelyLeft === undefined || setting(market.settings, 'disable_primary');
  const { resting = 0, stops = 0, leaving = 0 } = standing ?? {};
  const unwanted = leaving && market.unwanted(market.primary!.id, ticket.tradingSymbol);
  const isBehind =
    !isUnknown &&
    (ticket.isLate === true ||
      unwanted > 0 ||
      market.hasExitFailed(market.primary!.id, ticket.tradingSymbol, ticket.orderSide));
  const closes = isThirdPartyOrder ? 0 : orderQuantity;
  const outside =
    leaving && market.outsideOnItsWay(market.primary!.id, ticket.tradingSymbol, ticket.orderSide);
  const traded = leaving && market.tradedOnItsWay(market.primary!.id, ticket.tradingSymbol, ticket.orderSide);
  // What has failed there and is leaving again may fail once more: the larger of the two may be all that is closed.
  const again = isThirdPartyOrder ? leaving - outside : Math.min(leaving - traded, closes);
  // But what a level closes comes on top of what is owed there.
  const owed = isBehind && exitId ? market.owed(market.primary!.id, ticket.tradingSymbol) : 0;
  const doubtful = owed > 0 ? leaving - Math.max(outside, owed) : Math.max(unwanted, again);
  return {
    keeps: isUnknown ? undefined : Math.max(0, surelyLeft + (isBehind ? doubtful : 0) - closes),
    hasHeld: isThirdPartyOrder || !standing || standing.held + standing.entering > 0,
    isResting: !isUnknown && (isPricedByTrader(ticket) || resting > stops),
    isBehind,
    isLast: isLastExit(ticket, market, left),
    quantity: isThirdPartyOrder ? orderQuantity : Math.min(orderQuantity, left ?? orderQuantity),
  };
};

const isLastExit = (
  { isWhole = false, isThirdPartyOrder, orderQuantity }: OrderTicket,
  market: OrderSnapshot,
  left: number | undefined,
): boolean => {
  if (left === undefined) return isWhole;
  if (isThirdPartyOrder) return isWhole || left === 0;
  if (setting(market.settings, 'disable_primary')) return isWhole || (left > 0 && left <= orderQuantity);
  return left <= orderQuantity;
};

/** How an exit of so many units is carried out on an account that stands so. */
const partsOf = (standing: Standing, wanted: number, lotSize: number): ExitPart[] => {
  const { held, entering, leaving, waiting, resting, stops, isUnlisted } = standing;
  if (isUnlisted && wanted > 0) return [{ quantity: wanted, after: 'listing' }];
  const upTo = (most: number) => Math.floor(Math.max(0, Math.min(wanted, most)) / lotSize) * lotSize;
  const now = upTo(held - (leaving - waiting) - resting);
  const afterEntry = Math.max(0, upTo(held + entering - leaving - resting) - now);
  const rest = wanted - now - afterEntry;
  const parts: ExitPart[] = [{ quantity: now }, { quantity: afterEntry, after: 'entry' }];
  if (resting > 0 && rest <= stops) parts.push({ quantity: rest, after: 'stops' });
  // What other exits have asked for is withdrawn with the rest and sent anew, also where this one asks for less.
  else if (resting > 0) parts.push({ quantity: Math.max(rest, resting), after: 'withdrawal' });
  else if (leaving > 0) parts.push({ quantity: Math.min(rest, leaving), after: 'exits' });
  else if (held <= 0 && entering === 0) parts.push({ quantity: rest, after: 'reading' });
  return parts.filter(({ quantity }) => quantity > 0);
};

/**
 * What an exit that has waited to be sent still finds to close: meanwhile somebody else may have closed it. Where other
 * exits are closing it, the rest stands in for them.
 */
export const stillToClose = (
  ticket: OrderTicket,
  { accountId, tradingSymbol, quantity, newer }: WaitingPart,
  market: OrderSnapshot,
  lotSize: number,
): { now: number; afterExits: number } => {
  const standing = standingOf(ticket, market, accountId, tradingSymbol);
  if (!standing) return { now: quantity, afterExits: 0 };
  // It is among those that are leaving.
  const others = Math.max(0, standing.leaving - standing.waiting - quantity) + standing.resting;
  const closable = Math.min(quantity, standing.held - newer - others);
  const now = Math.floor(Math.max(0, closable) / lotSize) * lotSize;
  return { now, afterExits: standing.held > 0 ? Math.min(quantity - now, others) : 0 };
};

interface WaitingPart extends Pick<Newer, 'newer'>, Pick<ExitPart, 'quantity' | 'unseen' | 'keeps'> {
  accountId: number;
  tradingSymbol: string;
}

/** The same for a part that has waited. */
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
 * What an account that follows the primary holds beyond the copy of an exit, in units, and is to close with it. Copies are
 * rounded one by one and multipliers change, so nobody can tell later what of it was the trader's own: all of it goes
 * with the last exit. Before that the copy goes up to whole lots, until the account holds its share of what the primary
 * keeps.
 */
const beyondCopy = (
  { factor, quantity }: Copy,
  copy: number,
  left: number,
  { isLast, hasHeld, keeps, isResting }: ExitOfPrimary,
  lotSize: number,
): number => {
  if (!hasHeld) return 0;
  if (isLast && (!keeps || isResting)) return Math.max(0, left - copy);
  // After an exit that rests the primary may keep more.
  if (keeps === undefined || isResting) return 0;
  const surplus = left - upToLots(keeps * factor, lotSize);
  return Math.max(0, Math.min(surplus, upToLots(quantity, lotSize)) - copy);
};

/**
 * What an exit gets on one account, and when. It never gets more than is left to close there. The last exit of an
 * option has no lower bound and goes up to whole lots, where the story shows the position.
 */
export const planExit = (
  ticket: OrderTicket,
  share: Copy,
  atPrimary: ExitOfPrimary,
  market: OrderSnapshot,
  { lotSize }: Pick<Sizes, 'lotSize'>,
): ExitPlan => {
  const { account, factor, quantity } = share;
  const copyOf = (units: number) =>
    units > 0 && !isBelowMinimum(ticket, account, units, lotSize) ? market.toWholeLots(units, lotSize) : 0;
  const { isLast, isResting, isBehind, keeps } = atPrimary;
  const tradingSymbol = copiedSymbol(ticket, account, market);
  const standing = standingOf(ticket, market, account.id, tradingSymbol);
  const follows = factor > 0 && !ticket.isSingleOrder;
  const isKeeping = isBehind && follows && account.id !== market.primary?.id;
  const own = isKeeping ? upToLots((keeps ?? 0) * factor, lotSize) : 0;
  if (!standing) {
    const most = Math.min(quantity, atPrimary.quantity * factor);
    const copy = copyOf(most);
    const whole = isLast ? upToLots(most, lotSize) : copy;
    // Only the positions tell what is left to close beside what is to stay: until they come the account owes it. But where the
    // exit has failed there as well, all of it is left.
    const isUnclear = own > 0 && isOwed(ticket) && !market.owedOnLastPage(account.id, tradingSymbol);
    const unseen = isUnclear ? 0 : copy;
    const part = { quantity: whole, unseen, keeps: own, after: 'story' as const, isLast };
    return { parts: whole > 0 ? [part] : [], aim: isLast ? 'flat' : 'rest', isInDoubt: true };
  }
  const shown = Math.max(0, standing.held + standing.entering);
  const copy = Math.max(copyOf(quantity), isLast && shown > 0 ? upToLots(quantity, lotSize) : 0);
  const beyondOf = (left: number) => (follows ? beyondCopy(share, copy, left, atPrimary, lotSize) : 0);
  const beyond = beyondOf(leftToClose(standing));
  const asked = isResting ? copy : copy + beyond;
  const unsent = beyond && market.unsent(account.id, tradingSymbol, ticket.orderSide);
  const caughtUp = beyond - beyondOf(Math.max(0, leftToClose(standing) - unsent));
  const beyondOwn = (from: Standing) => Math.max(0, Math.min(asked, leftToClose(from) - own));
  const wanted = isKeeping ? beyondOwn(standing) : asked;
  const covered = isKeeping ? beyondOwn({ ...standing, leaving: 0 }) - wanted : undefined;
  const parts = partsOf(standing, wanted, lotSize);
  if (isResting && beyond > 0) parts.push({ quantity: beyond, after: 'primary' });
  if (shown === 0)
    return { parts: parts.map((part) => ({ ...part, isLast: isLast && atPrimary.quantity > 0 })) };
  if (isPricedByTrader(ticket)) return { parts };
  if (quantity - lotSize >= shown) return { parts, covered, caughtUp, aim: 'flat', isInDoubt: true };
  // What the family alone holds may be closed in parts.
  const isPart = !atPrimary.hasHeld && !ticket.isWhole && ticket.orderQuantity < leftToClose(standing);
  const isToBeFlat = (isLast && !isPart) || wanted >= leftToClose(standing);
  return { parts, covered, caughtUp, aim: isToBeFlat ? 'flat' : 'rest' };
};
