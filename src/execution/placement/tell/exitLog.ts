import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, type Side, setting, takesPart } from '../../../model';
import { logInfo } from '../../../shell/logging/page';
import { orderLabel } from '../../accounts/orderLabel';
import type { OrderTicket } from '../../records';
import { copiedSymbol, isBelowMinimum, isStopLoss, openingSide } from '../../ticket';
import { factorOf, type OrderDecision, type OrderSlice, paperAccount } from '../decide/decideOrders';
import type { Occasion } from '../decide/exitPlan';
import { netQuantity, sizesOf } from '../decide/orderLimits';
import { type OrderSnapshot, takeSnapshot } from '../decide/snapshot';
import { type Debt, type OwedExit, quantityOwed } from '../owed/owedExits';
import { quantityOnItsWay, quantityResting } from '../underway/ordersOnTheirWay';

/*
 * The log's answer to the question why an exit was smaller, came late or never left. An exit that leaves at once and
 * whole has no line but that of its order. Quantities are in units.
 */

/** By then the orders of a ticket have left: the log must not hold them up. */
const WRITE_AFTER_MS = 200;
/** An exit that has waited for its turn for so long is late. */
const LATE_MS = 1000;

const WAITS_FOR: Record<Occasion, string> = {
  entry: 'an entry on its way to fill',
  exits: 'other exits that are closing it',
  withdrawal: 'the broker to withdraw the exits that rest there',
  stops: 'the broker to withdraw the stop orders that rest there',
  reading: 'the broker to say what the account holds',
  story: 'the first positions of the account',
  listing: 'the broker to list the position again',
  primary: 'the exit that rests at the primary',
};

interface Option {
  account: BrokerAccount;
  tradingSymbol: string;
  /** The side that closes. */
  side: Side;
}

/** Writes one line about an account's exit, with how the account stands at this moment. */
const write = (
  event: string,
  cache: QueryClient,
  { account, tradingSymbol, side }: Option,
  { ownUnits = 0, ...facts }: Record<string, unknown> & { ownUnits?: number },
): void => {
  const { id } = account;
  const context = {
    account: orderLabel(account),
    exit: `${side} ${tradingSymbol}`,
    ...facts,
    held: netQuantity(takeSnapshot(cache), id, tradingSymbol),
    entering: quantityOnItsWay(cache, id, tradingSymbol, openingSide({ orderSide: side })),
    leaving: quantityOnItsWay(cache, id, tradingSymbol, side) - ownUnits,
    resting: quantityResting(cache, id, tradingSymbol, side),
    owed: quantityOwed(cache, id, tradingSymbol),
  };
  setTimeout(() => logInfo(event, context), WRITE_AFTER_MS);
};

type Order = Pick<OrderSlice, 'quantity' | 'after'>;

const unitsSent = (orders: readonly Order[]): number =>
  orders.reduce((sum, { quantity, after }) => sum + (after ? 0 : quantity), 0);

const factsOf = ({ logContext }: OrderTicket, asked: number, orders: readonly Order[]) => ({
  by: logContext?.message,
  asked,
  sent: unitsSent(orders),
  waits: orders.flatMap(({ quantity, after }) => (after ? `${quantity} for ${WAITS_FOR[after]}` : [])),
});

/** Why an account gets no order, where its figures do not tell that. */
const reasonOf = (
  ticket: OrderTicket,
  account: BrokerAccount,
  { quantity, lotSize }: { quantity: number; lotSize: number },
  market: OrderSnapshot,
): string | undefined => {
  const { primary, settings, stopped, waitsForUser, hasExitFailed } = market;
  const isPrimary = account.id === primary?.id;
  if (stopped[account.id] && !waitsForUser(account.id)) return 'a safe exit has stopped the account';
  if (isPrimary && setting(settings, 'disable_primary')) return 'the primary takes no orders';
  if (!account.token) return 'the account is not logged in';
  if (isBelowMinimum(ticket, account, quantity, lotSize)) return 'its share is less than a lot';
  const isBehind = primary && !isPrimary && hasExitFailed(primary.id, ticket.tradingSymbol, ticket.orderSide);
  return isBehind && netQuantity(market, account.id, copiedSymbol(ticket, account, market)) !== 0
    ? 'an exit has failed at the primary: the account keeps its share of what is open there'
    : undefined;
};

const isFor = (ticket: OrderTicket, { id }: BrokerAccount, { primary }: OrderSnapshot): boolean =>
  ticket.isSingleOrder ? id === ticket.positionBroker?.id : !ticket.isThirdPartyOrder || id !== primary?.id;

/** Writes one line for all accounts that are switched off: a trader may keep many, and has as many exits as options. */
const noteSwitchedOff = (ticket: OrderTicket, market: OrderSnapshot): void => {
  const accounts = market.accounts.filter((account) => !takesPart(account) && isFor(ticket, account, market));
  if (accounts.length === 0) return;
  const exit = `${ticket.orderSide} ${ticket.tradingSymbol}`;
  logInfo('Exit leaves out accounts that are switched off', { accounts: accounts.map(orderLabel), exit });
};

/** Names each account whose exit does not leave at once and whole. To be called before the orders count. */
export const logExits = (
  ticket: OrderTicket,
  { slices, owed }: OrderDecision,
  market: OrderSnapshot,
): void => {
  const { queryClient: cache, orderSide: side, isExit } = ticket;
  const { isPaperMode } = market;
  // A refused ticket has a notice, and needs no line.
  if (!isExit || isStopLoss(ticket) || !(owed || isPaperMode)) return;
  if (!isPaperMode) setTimeout(() => noteSwitchedOff(ticket, market), WRITE_AFTER_MS);
  const { underlying, lotSize } = sizesOf(ticket, market);
  const accounts = market.accounts.filter((account) => takesPart(account) && isFor(ticket, account, market));
  for (const account of isPaperMode ? [paperAccount] : accounts) {
    const quantity = ticket.orderQuantity * (isPaperMode ? 1 : factorOf(ticket, account, market, underlying));
    const orders = slices.filter((slice) => slice.account.id === account.id);
    const sent = unitsSent(orders);
    if (!(quantity > 0) || (sent > 0 && sent >= market.toWholeLots(quantity, lotSize))) continue;
    const facts = factsOf(ticket, quantity, orders);
    if (owed?.some((share) => share.account.id === account.id && share.isCopied))
      facts.waits.push('a copy of what the primary fills');
    const event = sent > 0 ? 'is cut' : facts.waits.length > 0 ? 'waits' : 'is not sent';
    const why =
      isPaperMode || orders.length > 0 ? undefined : reasonOf(ticket, account, { quantity, lotSize }, market);
    const option = { account, tradingSymbol: copiedSymbol(ticket, account, market), side };
    write(`Exit ${event}`, cache, option, { why, ...facts });
  }
};

const secondsSince = (moment: number): number => Number(((performance.now() - moment) / 1000).toFixed(1));

interface Waited {
  /** On the page's clock. */
  since: number;
  waitedFor?: string;
  /** Units of the exit itself that count as leaving. */
  ownUnits?: number;
}

/** Writes what becomes of a part of an exit that has waited. To be called before its orders count. */
export const logWaited = (
  ticket: OrderTicket,
  part: OrderSlice,
  orders: readonly Order[],
  { since, waitedFor = part.after && WAITS_FOR[part.after], ownUnits }: Waited,
): void => {
  const { sent, waits, ...facts } = factsOf(ticket, part.quantity, orders);
  const cut = sent > 0 ? 'is cut' : waits.length > 0 ? 'waits on' : 'finds nothing to close';
  const event = `Exit has waited and ${sent >= part.quantity ? 'leaves' : cut}`;
  const option = { ...part, side: ticket.orderSide };
  const wait = { waitedFor, seconds: secondsSince(since) };
  write(event, ticket.queryClient, option, { ...wait, ...facts, sent, waits, ownUnits });
};

/** Writes what becomes of an exit that has waited to be sent. If it leaves whole and soon, its order's line will do. */
export const logQueued = (
  ticket: OrderTicket,
  slice: OrderSlice,
  { now, afterExits }: { now: number; afterExits: number },
  { since, isRefused = false }: { since: number; isRefused?: boolean },
): void => {
  const ownUnits = slice.quantity;
  if (now === ownUnits && performance.now() - since < LATE_MS) return;
  const waitedFor = isRefused ? 'the broker, who had refused it' : 'its turn among the orders of the account';
  const parts: Order[] = [{ quantity: now }, { quantity: afterExits, after: 'exits' }];
  const orders = parts.filter(({ quantity }) => quantity > 0);
  logWaited(ticket, slice, orders, { since, waitedFor, ownUnits });
};

const OWED = {
  paid: 'has closed its share after all',
  kept: 'is not wanted any more',
  left: 'is not repeated any more',
  waiting: 'is not repeated for now',
  unknown: 'may have closed',
  resting: 'rests at the broker',
  following: 'waits for that of the primary account',
  failed: 'has failed and is repeated',
};

/** What was last written about each debt that was not paid at once. */
const lastStates = new WeakMap<Debt, keyof typeof OWED>();

/** Writes how an exit goes on that an account owes. An exit that is paid at once has no line. */
export const logDebt = (
  cache: QueryClient,
  { name: by = 'the trader' }: OwedExit,
  debt: Debt,
  account: BrokerAccount,
  state: keyof typeof OWED | undefined,
): void => {
  const last = lastStates.get(debt);
  // A copy waits for the primary, and an exit that nobody has refused is paid soon.
  const isSound = !last && (state === 'paid' || (state === 'waiting' && debt.reason === undefined));
  if (!state || state === last || isSound) return;
  lastStates.set(debt, state);
  const facts = { by, reason: state === 'paid' ? undefined : debt.reason, seconds: secondsSince(debt.since) };
  write(`Exit ${OWED[state]}`, cache, { ...debt, account }, facts);
};
