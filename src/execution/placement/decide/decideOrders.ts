import type { OrderRequest } from '../../../gateway';
import {
  accountLabel,
  type BrokerAccount,
  BrokersAlias,
  InstrumentSegment,
  inUserOrder,
  PAPER_ACCOUNT_ID,
  readOrderTag,
  setting,
  takesPart,
} from '../../../model';
import { copiesItsFills } from '../../accounts/copiesItsFills';
import { multiplierOf } from '../../accounts/copyTerms';
import { orderLabel } from '../../accounts/orderLabel';
import type { OrderTicket } from '../../records';
import {
  beingClosedText,
  copiedSymbol,
  failureText,
  isBelowMinimum,
  isPricedByTrader,
  isStopLoss,
  openingSide,
  tagOf,
} from '../../ticket';
import type { OwedShare } from '../owed/noteDebts';
import type { Newer } from '../underway/ordersOnTheirWay';
import {
  type ExitOfPrimary,
  type ExitPart,
  type ExitPlan,
  exitOfPrimary,
  type Occasion,
  planExit,
  planPart,
} from './exitPlan';
import { movedLots } from './movedLots';
import { isTooLarge, netQuantity, refusal, type Sizes, sizesOf, underCap } from './orderLimits';
import { computeOrderPrice } from './prices';
import { type OrderSnapshot, shareIds } from './snapshot';

/** Something that the user or the log hears about an order. */
export type Remark =
  | {
      notice: string;
      variant: 'error' | 'warning' | 'info';
      /** The account's label. */
      brokerId?: string;
      /** Of the notices that share a key within two seconds only the first is shown. */
      throttleKey?: ThrottleKey;
    }
  | { log: string; context: Record<string, unknown> };

/** An account's placements have notices of their own; so has each option of its order stream and of a strategy. */
export type ThrottleKey =
  | number
  | 'paper'
  | 'no account'
  | `unheld ${string}`
  | `${'stream' | 'leg' | 'entry' | 'exit'} ${number} ${string}`;

/** One order of one account, not larger than the exchange takes. */
export interface OrderSlice {
  account: BrokerAccount;
  /** The option that the account trades. */
  tradingSymbol: string;
  quantity: number;
  /** For a part of an exit: what it waits for. */
  after?: Occasion;
  isLast?: boolean;
  unseen?: number;
  keeps?: number;
}

/** An exit whose outcome at an account is watched. */
export interface ExitToWatch {
  account: BrokerAccount;
  tradingSymbol: string;
  aim: 'flat' | 'rest';
  /** The story does not tell the outcome: the books have to be read. */
  isInDoubt: boolean;
  /** The account gets no order now: the primary's stream copies the exit to it when that has filled. */
  awaitsCopy?: boolean;
  /** Units that the account will still copy of the primary's entries on their way. The exit has to close them, too. */
  toCopy?: number;
}

export interface OrderDecision {
  /** What the requests of all accounts start from. */
  request: Omit<OrderRequest, 'orderQuantity'>;
  /** The last price that the order was priced from; 0 when there was none. */
  contractQuote: number;
  /** By account and, within an account, in the order in which they go out. */
  slices: OrderSlice[];
  remarks: Remark[];
  toWatch: ExitToWatch[];
  /** For an exit: what each account is to close, even if it cannot take the order now. Absent for a refused ticket. */
  owed?: OwedShare[];
  /** For a leg of a strategy: what each account gets of it, also by copying the primary's fills. */
  legs?: { account: BrokerAccount; quantity: number }[];
}

type Share = Pick<OrderDecision, 'slices' | 'remarks' | 'toWatch' | 'owed' | 'legs'>;

/** Stands for the paper account until an order goes out. */
export const paperAccount: BrokerAccount = {
  id: PAPER_ACCOUNT_ID,
  brokerServer: '',
  brokerName: BrokersAlias.PAPERTRADE,
  tag: BrokersAlias.PAPERTRADE,
};

/** "Market Limit" buys go the shortest distance up to this price; orders priced again only up to 0.25. */
const MARKET_LIMIT_STEP = 0.3;

const defaultOrderParams = {
  productType: 'NRML',
  disclosedQuantity: 0,
  clientID: '*****',
};

const priceOf = (
  ticket: OrderTicket,
  { isPaperMode, settings }: OrderSnapshot,
  quote: number,
): Pick<OrderRequest, 'orderType' | 'limitPrice' | 'stopPrice'> => {
  if (isStopLoss(ticket)) {
    const trigger = ticket.limitPrice ?? 0;
    return { orderType: 'StopLimit', limitPrice: trigger, stopPrice: trigger };
  }
  // A paper market order is booked at the price that it sees.
  if (isPaperMode && quote !== 0 && !isPricedByTrader(ticket)) {
    return { orderType: 'MARKET', limitPrice: quote, stopPrice: 0 };
  }
  return { ...computeOrderPrice(quote, ticket, settings, MARKET_LIMIT_STEP), stopPrice: 0 };
};

/** The account's orders for the parts of an exit, or for all of an entry. Only what leaves at once is sliced now. */
const slicesFor = (
  account: BrokerAccount,
  tradingSymbol: string,
  parts: readonly ExitPart[],
  sliceSize: number,
): OrderSlice[] => {
  const slices: OrderSlice[] = [];
  for (const { quantity, ...part } of parts) {
    const most = part.after || !(sliceSize > 0) ? quantity : sliceSize;
    for (let rest = quantity; rest > 0; rest -= most)
      slices.push({ account, tradingSymbol, quantity: Math.min(rest, most), ...part });
  }
  return slices;
};

const unitsOf = (parts: readonly ExitPart[]): number => parts.reduce((sum, part) => sum + part.quantity, 0);

const toWatch = (
  account: BrokerAccount,
  tradingSymbol: string,
  { parts, aim, isInDoubt = false }: ExitPlan,
): ExitToWatch[] => {
  const isIdle = aim === 'rest' && parts.length === 0;
  return aim && !isIdle ? [{ account, tradingSymbol, aim, isInDoubt }] : [];
};

/** What is asked of an account, in units. */
const wantedOf = (ticket: OrderTicket, accountId: number, factor: number): number => {
  const share = ticket.orderQuantity * factor;
  // Where the primary's fills are copied, the sale and its hedge may stand at different accounts.
  const covered = ticket.isHedge && ticket.matchedOn?.(accountId);
  return covered ? Math.min(share, covered) : share;
};

/** Several sales may share the strike of their hedges. Where the cap leaves too little room there, they go out all the same. */
const noteCutHedge = (ticket: OrderTicket, account: BrokerAccount, tradingSymbol: string): Remark[] => {
  const isSold = ticket.isHedge && ticket.matchedOn?.(account.id);
  if (!isSold) return [];
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : the hedge ${tradingSymbol} is left out, at least in part: your own quantity limit leaves too little room`;
  return [{ notice, variant: 'error', brokerId }];
};

const decidePaper = (ticket: OrderTicket, market: OrderSnapshot, sizes: Sizes): Share => {
  const { underlying, lotSize, cap } = sizes;
  const { tradingSymbol } = ticket;
  if (!(ticket.orderQuantity > 0)) return { slices: [], remarks: [], toWatch: [] };
  const wanted = market.toWholeLots(wantedOf(ticket, PAPER_ACCOUNT_ID, 1), lotSize);
  const order = { accountId: PAPER_ACCOUNT_ID, tradingSymbol, quantity: wanted, cap, lotSize };
  const quantity = underCap(ticket, order, market);
  const about = { brokerId: orderLabel(paperAccount), throttleKey: 'paper' as const };
  const cutHedge = noteCutHedge(ticket, paperAccount, tradingSymbol);
  if (quantity === 0) {
    const notice = `Order Cancelled: ${underlying} ${cap} Limit reached for`;
    return { slices: [], remarks: [{ notice, variant: 'error', ...about }, ...cutHedge], toWatch: [] };
  }
  const notice = `Qty reduced to ${quantity} for (Max: ${cap})`;
  const single = { ...ticket, isSingleOrder: true };
  const copy = { account: paperAccount, factor: 1, quantity };
  const plan: ExitPlan = ticket.isExit
    ? planExit(single, copy, exitOfPrimary(single, market), market, sizes)
    : { parts: [{ quantity }] };
  // The paper book is the page's own: there is nobody to ask.
  const parts = plan.parts.filter(({ after }) => after !== 'reading');
  const planned = unitsOf(parts);
  const share = { account: paperAccount, tradingSymbol, quantity: planned, isPrimary: true, isCopied: false };
  return {
    slices: slicesFor(paperAccount, tradingSymbol, parts, 0),
    owed: planned > 0 ? [share] : [],
    remarks: quantity < wanted ? [{ notice, variant: 'info', ...about }, ...cutHedge] : [],
    toWatch: toWatch(paperAccount, tradingSymbol, plan),
  };
};

/** The copying accounts in the user's own order, the others behind them. */
const inServingOrder = ({ accounts, settings }: OrderSnapshot): BrokerAccount[] =>
  inUserOrder(accounts.filter(takesPart), settings);

const takesOrder = (ticket: OrderTicket, account: BrokerAccount, market: OrderSnapshot): boolean => {
  const isTaken = ticket.isExitSecondary || (ticket.isExit && market.waitsForUser(account.id));
  if (market.stopped[account.id] && !isTaken) return false;
  if (ticket.isSingleOrder && account.id !== ticket.positionBroker?.id) return false;
  return account.id === market.primary?.id
    ? !ticket.isThirdPartyOrder && !setting(market.settings, 'disable_primary')
    : !isStopLoss(ticket);
};

/**
 * How much of the ticket's quantity an account gets. The primary's own multipliers are not read: its exits are
 * sized from its own positions.
 */
export const factorOf = (
  ticket: OrderTicket,
  account: BrokerAccount,
  market: OrderSnapshot,
  underlying: string,
) => {
  if (ticket.isSingleOrder || account.id === market.primary?.id) return 1;
  return multiplierOf(account, underlying);
};

/**
 * How many times the cap an account may hold. A correction may go as far as the copies that it makes up for, and so may
 * a copy that is placed again. 0 means no cap: a safe exit only closes, whatever the story says.
 */
const capFactorOf = (
  ticket: OrderTicket,
  account: BrokerAccount,
  factor: number,
  underlying: string,
): number => {
  if (ticket.isExitSecondary) return 0;
  const isCopyAgain = account.role !== 'primary' && readOrderTag(tagOf(ticket)).retries > 0;
  return ticket.corrects || isCopyAgain ? Math.max(multiplierOf(account, underlying), 1) : factor;
};

/** What the cap leaves of an account's share of the ticket; 0 where it takes none. */
const shareOf = (
  ticket: OrderTicket,
  { account, tradingSymbol, factor }: { account: BrokerAccount; tradingSymbol: string; factor: number },
  market: OrderSnapshot,
  { underlying, lotSize, cap }: Sizes,
): { quantity: number; remarks: Remark[] } => {
  const wanted = wantedOf(ticket, account.id, factor);
  if (!(wanted > 0)) return { quantity: 0, remarks: [] };
  const user = account.interactiveUserId || account.id;
  const about = { brokerId: orderLabel(account), throttleKey: account.id };
  const ownCap = cap * capFactorOf(ticket, account, factor, underlying);
  const order = { accountId: account.id, tradingSymbol, quantity: wanted, cap: ownCap, lotSize };
  const quantity = underCap(ticket, order, market);
  const cutHedge = noteCutHedge(ticket, account, tradingSymbol);
  if (quantity === 0) {
    const notice = `Order Cancelled: ${underlying} ${cap} Limit reached for ${user}`;
    return { quantity, remarks: [{ notice, variant: 'error', ...about }, ...cutHedge] };
  }
  const notice = `Qty reduced to ${quantity} for ${user} (Max: ${Number(ownCap.toFixed(2))})`;
  return {
    quantity,
    remarks: quantity < wanted ? [{ notice, variant: 'info', ...about }, ...cutHedge] : [],
  };
};

const noteTooSmall = (ticket: OrderTicket, account: BrokerAccount, quantity: number, lotSize: number) => ({
  log: 'User thirdPartyLowerCopy Skiped',
  context: {
    totalBrokerQty: quantity,
    lotSize,
    thirdPartyLowerCopy: account.thirdPartyLowerCopy,
    isThirdPartyOrder: ticket.isThirdPartyOrder ?? false,
    Broker: account.marketUserId || account.interactiveUserId,
  },
});

const noteTooLarge = (ticket: OrderTicket, account: BrokerAccount, quantity: number): Remark => {
  const brokerId = orderLabel(account);
  const reason = `${quantity} units cannot be right. Please check the positions at the broker.`;
  return { notice: `${brokerId} : ${failureText(ticket, reason)}`, variant: 'error', brokerId };
};

interface AccountShare extends Share {
  /** Units that the account owes: what the exit closes there, with what other exits close of its share. */
  planned?: number;
  keeps?: number;
  /** The account does not get all legs of a strategy. */
  losesLegs?: boolean;
}

/** The account has a multiplier of its own for each index. */
const isAnyLegLost = (ticket: OrderTicket, account: BrokerAccount, market: OrderSnapshot): boolean =>
  Object.entries(ticket.smallestLegLots ?? {}).some(([underlying, lots]) =>
    isBelowMinimum(ticket, account, lots * factorOf(ticket, account, market, underlying), 1),
  );

/** What one account gets, and what there is to say about it. */
const decideAccount = (
  ticket: OrderTicket,
  account: BrokerAccount,
  market: OrderSnapshot,
  sizes: Sizes,
  atPrimary: ExitOfPrimary | undefined,
): AccountShare => {
  if (!takesOrder(ticket, account, market)) return { slices: [], remarks: [], toWatch: [] };
  const { lotSize } = sizes;
  const tradingSymbol = copiedSymbol(ticket, account, market);
  const factor = factorOf(ticket, account, market, sizes.underlying);
  const share = shareOf(ticket, { account, tradingSymbol, factor }, market, sizes);
  const { remarks } = share;
  const { owedSince, orderSide } = ticket;
  // A late copy must not close again what the account has closed itself meanwhile.
  const unpaid = owedSince && market.unpaidSince(owedSince, account.id, tradingSymbol, orderSide);
  const quantity = Math.min(share.quantity, unpaid ?? share.quantity);
  const isTooSmall = isBelowMinimum(ticket, account, quantity, lotSize);
  const copy = quantity > 0 && !isTooSmall ? market.toWholeLots(quantity, lotSize) : 0;
  const wholeLots = movedLots(ticket, copy, { account, tradingSymbol, factor, quantity }, market, lotSize);
  const plan: ExitPlan = atPrimary
    ? planExit(ticket, { account, factor, quantity }, atPrimary, market, sizes)
    : { parts: wholeLots > 0 ? [{ quantity: wholeLots }] : [] };
  const all = unitsOf(plan.parts);
  if (isTooLarge(all, sizes.sliceSize))
    return { slices: [], toWatch: [], remarks: [...remarks, noteTooLarge(ticket, account, all)] };
  const isPlanned = ({ after }: ExitPart) => after !== 'reading' && after !== 'primary';
  const planned = atPrimary && Math.max(0, unitsOf(plan.parts.filter(isPlanned)) + (plan.owesBeside ?? 0));
  const keeps = plan.parts[0]?.keeps;
  const nothing = { slices: [], remarks, planned, keeps, toWatch: toWatch(account, tradingSymbol, plan) };
  if (plan.parts.length === 0) {
    if (quantity > 0 && isTooSmall) remarks.push(noteTooSmall(ticket, account, quantity, lotSize));
    return nothing;
  }
  if (isAnyLegLost(ticket, account, market)) return { ...nothing, losesLegs: true };
  if (!account.token) {
    const notice = `Broker ${account.interactiveUserId} is not connected. Please Generate Token again.`;
    remarks.push({ notice, variant: 'error', brokerId: accountLabel(account) });
    return nothing;
  }
  const slices = slicesFor(account, tradingSymbol, plan.parts, sizes.sliceSize);
  return { ...nothing, slices, legs: ticket.smallestLegLots && [{ account, quantity: all }] };
};

/**
 * A single account passes an order by in silence, but the user hears of one that no account takes. Copies of outside
 * orders and stop-loss orders have no such notice: they come by themselves, also where there is no account for them.
 */
const noteNoAccount = (ticket: OrderTicket, { lotSize }: Sizes): Remark[] => {
  if (ticket.isThirdPartyOrder || isStopLoss(ticket) || !(ticket.orderQuantity > 0)) return [];
  const isTooSmall = ticket.orderQuantity < lotSize;
  const reason = isTooSmall ? 'It is for less than a lot.' : 'No account takes this order.';
  return [{ notice: failureText(ticket, reason), variant: 'error', throttleKey: 'no account' }];
};

/** Some legs of a strategy alone are another trade. Where the primary's stream copies, that cannot be helped. */
const noteLostLegs = (account: BrokerAccount, isLeftOut: boolean): Remark => {
  const brokerId = orderLabel(account);
  const outcome = isLeftOut ? 'was left out: some legs are below one lot.' : 'gets only some of the legs.';
  return { notice: `${brokerId} ${outcome}`, variant: 'warning', brokerId };
};

/** Whether an exit's part is an order of its own, and not one that stands in for others. */
const isOrder = ({ after }: OrderSlice): boolean =>
  after !== 'exits' && after !== 'reading' && after !== 'primary';

/**
 * The exits to watch at an account that copies what the primary fills. The account may hold nothing yet, but still copy
 * the entry that the exit closes. An exit that leaves a rest is watched only once it is copied.
 */
const toWatchAtCopy = (
  ticket: OrderTicket,
  { account, toWatch: exits }: AccountShare & { account: BrokerAccount },
  market: OrderSnapshot,
  { underlying, lotSize }: Sizes,
  isLast = false,
): ExitToWatch[] => {
  const flat = exits.filter(({ aim }) => aim === 'flat').map((exit) => ({ ...exit, awaitsCopy: true }));
  // What the primary keeps, the account is to open and to keep as well.
  if (!isLast) return flat;
  const { primary } = market;
  const entering = primary ? market.onItsWay(primary.id, ticket.tradingSymbol, openingSide(ticket)) : 0;
  const share = entering * factorOf(ticket, account, market, underlying);
  const isCopied = takesOrder(ticket, account, market) && !isBelowMinimum(ticket, account, share, lotSize);
  const toCopy = isCopied && share > 0 ? market.toWholeLots(share, lotSize) : 0;
  if (flat.length === 0 && toCopy > 0) {
    const tradingSymbol = copiedSymbol(ticket, account, market);
    flat.push({ account, tradingSymbol, aim: 'flat', isInDoubt: false, awaitsCopy: true });
  }
  return flat.map((exit) => ({ ...exit, toCopy }));
};

const decideLive = (ticket: OrderTicket, market: OrderSnapshot, sizes: Sizes): Share => {
  const atPrimary = ticket.isExit ? exitOfPrimary(ticket, market) : undefined;
  const decisions = inServingOrder(market).map((account) => ({
    account,
    ...decideAccount(ticket, account, market, sizes, atPrimary),
  }));
  const ofPrimary = decisions.find(({ account }) => account.id === market.primary?.id);
  const copiesFills = !ticket.isSingleOrder && !ticket.isThirdPartyOrder && copiesItsFills(market.primary);
  // Without a session the primary places nothing that could be copied.
  const isPlaced = ofPrimary?.account.token && ofPrimary.slices.length + ofPrimary.toWatch.length > 0;
  const copiedByAll = copiesFills && isPlaced ? ofPrimary : undefined;
  const carriedOut = copiedByAll ? [copiedByAll] : decisions;
  const slices = carriedOut.flatMap((decision) => decision.slices);
  const remarks = carriedOut.flatMap((decision) => decision.remarks);
  for (const decision of decisions)
    if (decision.losesLegs) remarks.push(noteLostLegs(decision.account, carriedOut.includes(decision)));
  const toWatch = decisions.flatMap((decision) =>
    carriedOut.includes(decision)
      ? decision.toWatch
      : toWatchAtCopy(ticket, decision, market, sizes, atPrimary?.isLast),
  );
  // What only the log hears is no answer.
  const isAnswered = slices.length > 0 || toWatch.length > 0 || remarks.some((remark) => 'notice' in remark);
  if (!isAnswered) remarks.push(...noteNoAccount(ticket, sizes));
  const owed = decisions.flatMap(({ account, planned, keeps }) =>
    planned
      ? {
          account,
          tradingSymbol: copiedSymbol(ticket, account, market),
          quantity: planned,
          keeps,
          isPrimary: account.id === market.primary?.id,
          isCopied: copiedByAll !== undefined && account.id !== market.primary?.id,
        }
      : [],
  );
  const legs = decisions.flatMap((decision) => decision.legs ?? []);
  return { slices, toWatch, owed, legs, remarks };
};

/** The last price of a ticket's option; 0 where the feed knows it by another id. */
export const contractQuoteOf = (
  { instrumentID, instrumentBroker }: OrderTicket,
  { feedBroker, quote }: OrderSnapshot,
): number => (shareIds(instrumentBroker ?? feedBroker, feedBroker) ? quote(instrumentID) : 0);

/** What the orders of all accounts start from, at the prices of this moment. */
export const requestOf = (
  ticket: OrderTicket,
  market: OrderSnapshot,
): Pick<OrderDecision, 'request' | 'contractQuote'> => {
  const contractQuote = contractQuoteOf(ticket, market);
  const { underlying, lotSize } = sizesOf(ticket, market);
  const request = {
    ...defaultOrderParams,
    exchangeSegment: InstrumentSegment[underlying] === 1 ? ('NSEFO' as const) : ('BSEFO' as const),
    exchangeInstrumentID: ticket.instrumentID,
    orderSide: ticket.orderSide,
    orderUniqueIdentifier: tagOf(ticket),
    tradingSymbol: ticket.tradingSymbol,
    lotSize,
    ...priceOf(ticket, market, contractQuote),
    ...(ticket.order_id ? { order_id: ticket.order_id } : {}),
    // The setting may have the exchange end at once what does not fill at once, but a stop order has to wait.
    timeInForce: isStopLoss(ticket) ? 'DAY' : setting(market.settings, 'time_in_force').toUpperCase(),
  };
  return { request, contractQuote };
};

/** Which orders a ticket becomes, on which accounts, and what is said about those it does not become. */
export const decideOrders = (ticket: OrderTicket, market: OrderSnapshot): OrderDecision => {
  const request = requestOf(ticket, market);
  const sizes = sizesOf(ticket, market);
  const refused = refusal(ticket, market, sizes);
  if (refused)
    return {
      ...request,
      slices: [],
      toWatch: [],
      remarks: [{ notice: refused, variant: 'error' }],
    };
  const share = (market.isPaperMode ? decidePaper : decideLive)(ticket, market, sizes);
  // Nothing is said of a copy: that of one slice may close all that those of the others were to close.
  if (!ticket.isThirdPartyOrder && !share.slices.some(isOrder))
    share.remarks.push(...noteIdleExit(ticket, share.slices, market));
  return { ...request, ...share };
};

/** What the user hears of an exit for which no order leaves. */
const noteIdleExit = (
  ticket: OrderTicket,
  slices: readonly OrderSlice[],
  market: OrderSnapshot,
): Remark[] => {
  const { tradingSymbol } = ticket;
  const isLeft = slices.length > 0 && slices.every(({ after }) => after !== 'exits');
  if (isLeft && isLeftToPrimary(ticket, market)) {
    const brokerId = orderLabel(market.primary!);
    const notice = `${brokerId} : holds ${tradingSymbol} and got no exit: "Disable Primary Broker Order" is on.`;
    return [{ notice, variant: 'warning', brokerId }];
  }
  const isClosing = slices.some((slice) => isBeingClosed(slice, market));
  return isClosing ? [{ notice: beingClosedText(tradingSymbol), variant: 'info' }] : [];
};

/** Whether the primary, which takes no orders, holds what the exit was to close. */
const isLeftToPrimary = (ticket: OrderTicket, market: OrderSnapshot): boolean =>
  !market.isPaperMode &&
  !ticket.isSingleOrder &&
  setting(market.settings, 'disable_primary') &&
  netQuantity(market, market.primary?.id ?? 0, ticket.tradingSymbol) !== 0;

/** Whether another exit is closing the position, or has closed it. */
const isBeingClosed = ({ account, tradingSymbol, after }: OrderSlice, market: OrderSnapshot): boolean =>
  after === 'exits' || market.positions(account.id).some((row) => row.tradingSymbol === tradingSymbol);

/** Decides what an account gets now of a part of an exit that has waited, at the prices of this moment. */
export const decidePart = (
  ticket: OrderTicket,
  { account, tradingSymbol, quantity, unseen, keeps }: OrderSlice,
  market: OrderSnapshot,
  newer: Newer = { newer: 0, unsent: 0 },
): OrderDecision => {
  const { lotSize, sliceSize } = sizesOf(ticket, market);
  const part = { accountId: account.id, tradingSymbol, quantity, unseen, keeps, ...newer };
  const parts = planPart(ticket, part, market, lotSize);
  const slices = slicesFor(account, tradingSymbol, parts, market.isPaperMode ? 0 : sliceSize);
  return { ...requestOf(ticket, market), slices, toWatch: [], remarks: [] };
};
