import type { OrderRequest } from '../../gateway';
import {
  accountLabel,
  type BrokerAccount,
  BrokersAlias,
  InstrumentSegment,
  inUserOrder,
  isOn,
  ORDER_TAG,
  PAPER_ACCOUNT_ID,
  priceRuleTag,
  setting,
} from '../../model';
import { multiplierOf } from '../accounts/copyTerms';
import type { OrderTicket } from '../records';
import { copiesItsFills } from './copiesItsFills';
import { isLastExit, leftOfTicket, leftToClose } from './exitCut';
import { netQuantity, refusal, type Sizes, sizesOf, underCap } from './orderLimits';
import { computeOrderPrice } from './prices';
import { type OrderSnapshot, shareIds } from './snapshot';
import { beingClosedText, copiedSymbol, failureText, isStopLoss, openingSide, wishedType } from './ticket';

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
  number | 'paper' | 'no account' | `unheld ${string}` | `${'stream' | 'leg'} ${number} ${string}`;

/** One order of one account, not larger than the exchange takes. */
export interface OrderSlice {
  account: BrokerAccount;
  quantity: number;
  /** Of an exit: it closes what an order on its way has yet to open. */
  awaitsEntry?: boolean;
}

export interface OrderDecision {
  /** What the requests of all accounts start from. */
  request: Omit<OrderRequest, 'orderQuantity'>;
  /** The last price that the order was priced from; 0 when there was none. */
  contractQuote: number;
  /** By account and, within an account, in the order in which they go out. */
  slices: OrderSlice[];
  remarks: Remark[];
  /** The accounts that an exit may not leave closed: they get less than it asks for, or have no story to size it by. */
  inDoubt: BrokerAccount[];
}

type Share = Pick<OrderDecision, 'slices' | 'remarks' | 'inDoubt'>;

/** Stands for the paper account until an order goes out. */
const paperAccount: BrokerAccount = {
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

/** The account's label in the notices of its orders. */
export const orderLabel = ({ tag, interactiveUserId, id }: BrokerAccount): string =>
  tag || interactiveUserId || String(id);

const tagOf = ({ orderUniqueIdentifier, logContext }: OrderTicket): string => {
  if (orderUniqueIdentifier) return orderUniqueIdentifier;
  const { strategy, targetStrike } = logContext ?? {};
  return strategy === 'PC' || strategy === 'PA' ? priceRuleTag(strategy, String(targetStrike)) : ORDER_TAG;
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
  if (isPaperMode && quote !== 0 && wishedType(ticket) !== 'limit') {
    return { orderType: 'MARKET', limitPrice: quote, stopPrice: 0 };
  }
  return { ...computeOrderPrice(quote, ticket, settings, MARKET_LIMIT_STEP), stopPrice: 0 };
};

/** The most that an account gets of an exit, and whether its own story says so. */
interface ExitRoom {
  most: number;
  hasStory: boolean;
  /** How much of the most is only on its way. */
  entering?: number;
}

/** An account's orders for a quantity, or for what an exit finds to close of it. */
const cutTo = (
  account: BrokerAccount,
  quantity: number,
  room: ExitRoom | undefined,
  sliceSize: number,
): Omit<Share, 'remarks'> => {
  const kept = Math.min(quantity, room?.most ?? quantity);
  const isInDoubt = kept < quantity || room?.hasStory === false;
  const held = room?.entering ? Math.max(0, Math.min(kept, room.most - room.entering)) : kept;
  const later = slicesOf(account, kept - held, sliceSize).map((slice) => ({ ...slice, awaitsEntry: true }));
  return { slices: [...slicesOf(account, held, sliceSize), ...later], inDoubt: isInDoubt ? [account] : [] };
};

const decidePaper = (
  ticket: OrderTicket,
  market: OrderSnapshot,
  { underlying, lotSize, cap }: Sizes,
): Share => {
  if (!(ticket.orderQuantity > 0)) return { slices: [], remarks: [], inDoubt: [] };
  const wanted = market.toWholeLots(ticket.orderQuantity, lotSize);
  const net = netQuantity(market, PAPER_ACCOUNT_ID, ticket.tradingSymbol);
  const quantity = underCap(ticket, wanted, cap, net, lotSize);
  const about = { brokerId: orderLabel(paperAccount), throttleKey: 'paper' as const };
  if (quantity === 0) {
    const notice = `Order Cancelled: ${underlying} ${cap} Limit reached for`;
    return { slices: [], remarks: [{ notice, variant: 'error', ...about }], inDoubt: [] };
  }
  const notice = `Qty reduced to ${quantity} for (Max: ${cap})`;
  const left = leftToClose(ticket, market, PAPER_ACCOUNT_ID, ticket.tradingSymbol, lotSize);
  const room = ticket.isExit ? { most: left ?? quantity, hasStory: left !== undefined } : undefined;
  return {
    ...cutTo(paperAccount, quantity, room, 0),
    remarks: quantity < wanted ? [{ notice, variant: 'info', ...about }] : [],
  };
};

/** The copying accounts in the user's own order, the others behind them. */
const inServingOrder = ({ accounts, settings }: OrderSnapshot): BrokerAccount[] =>
  inUserOrder(
    accounts.filter((account) => isOn(account.copyTradeStatus)),
    settings,
  );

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
const factorOf = (ticket: OrderTicket, account: BrokerAccount, market: OrderSnapshot, underlying: string) => {
  if (ticket.isSingleOrder || account.id === market.primary?.id) return 1;
  return multiplierOf(account, underlying);
};

/**
 * How many times the cap an account may hold. A correction may go as far as the copies that it makes up for, and a
 * safe exit only closes, whatever the story says.
 */
const capFactorOf = (
  ticket: OrderTicket,
  account: BrokerAccount,
  factor: number,
  underlying: string,
): number => {
  if (ticket.isExitSecondary) return 0;
  return ticket.corrects ? Math.max(multiplierOf(account, underlying), 1) : factor;
};

const slicesOf = (account: BrokerAccount, quantity: number, sliceSize: number): OrderSlice[] => {
  const slices: OrderSlice[] = [];
  for (let rest = quantity; rest > 0; rest -= sliceSize) {
    if (sliceSize <= 0 || rest <= sliceSize) return [...slices, { account, quantity: rest }];
    slices.push({ account, quantity: sliceSize });
  }
  return slices;
};

/** A copy of less than a lot becomes one lot only where the account wants that. */
const isTooSmall = (
  ticket: OrderTicket,
  account: BrokerAccount,
  quantity: number,
  lotSize: number,
): boolean => {
  const isCopy = ticket.isThirdPartyOrder || (!ticket.isSingleOrder && !ticket.isExitSecondary);
  return quantity < lotSize && isCopy && !isOn(account.thirdPartyLowerCopy);
};

/** Each leg of a strategy goes to whole lots by itself: at 1.5, one of 1:2:1 becomes 1:3:1. */
const isOutOfRatio = (
  ticket: OrderTicket,
  market: OrderSnapshot,
  factor: number,
  lotSize: number,
): boolean => {
  const smallest = (ticket.smallestLegLots ?? 0) * lotSize;
  const copyOf = (quantity: number) => market.toWholeLots(quantity * factor, lotSize);
  return smallest > 0 && copyOf(ticket.orderQuantity) * smallest !== copyOf(smallest) * ticket.orderQuantity;
};

/** By the account's own story, else by what the primary's cut leaves. */
const roomOfExit = (
  ticket: OrderTicket,
  account: BrokerAccount,
  market: OrderSnapshot,
  factor: number,
  lotSize: number,
): ExitRoom => {
  const own = leftToClose(ticket, market, account.id, copiedSymbol(ticket, account), lotSize);
  const entering = market.onItsWay(account.id, copiedSymbol(ticket, account), openingSide(ticket));
  if (own !== undefined) return { most: own, hasStory: true, entering };
  const share = leftOfTicket(ticket, market, lotSize) * factor;
  const isNothing = share === 0 || isTooSmall(ticket, account, share, lotSize);
  return { most: isNothing ? 0 : market.toWholeLots(share, lotSize), hasStory: false };
};

/** The last exit goes up to whole lots, as far as the account's own story shows them. 0 for any other order. */
const lastExitOf = (
  ticket: OrderTicket,
  account: BrokerAccount,
  market: OrderSnapshot,
  quantity: number,
  lotSize: number,
): number => {
  if (account.id === market.primary?.id || !isLastExit(ticket, market, lotSize)) return 0;
  const held = leftToClose(ticket, market, account.id, copiedSymbol(ticket, account), lotSize) ?? 0;
  // 650 times 1.1 is a little more than eleven lots.
  return Math.min(held, Math.ceil(Number((quantity / lotSize).toFixed(6))) * lotSize);
};

/** What one account gets, and what there is to say about it. */
const decideAccount = (
  ticket: OrderTicket,
  account: BrokerAccount,
  market: OrderSnapshot,
  { underlying, lotSize, sliceSize, cap }: Sizes,
): Share & { losesLegs?: boolean } => {
  const remarks: Remark[] = [];
  const nothing = { slices: [], remarks, inDoubt: [] };
  const factor = factorOf(ticket, account, market, underlying);
  const wanted = ticket.orderQuantity * factor;
  if (!takesOrder(ticket, account, market) || !(wanted > 0)) return nothing;

  const user = account.interactiveUserId || account.id;
  const about = { brokerId: orderLabel(account), throttleKey: account.id };
  const net = ticket.corrects?.held ?? netQuantity(market, account.id, copiedSymbol(ticket, account));
  const ownCap = cap * capFactorOf(ticket, account, factor, underlying);
  const quantity = underCap(ticket, wanted, ownCap, net, lotSize);
  if (quantity === 0) {
    const notice = `Order Cancelled: ${underlying} ${cap} Limit reached for ${user}`;
    remarks.push({ notice, variant: 'error', ...about });
    return nothing;
  }
  if (quantity < wanted) {
    const notice = `Qty reduced to ${quantity} for ${user} (Max: ${Number(ownCap.toFixed(2))})`;
    remarks.push({ notice, variant: 'info', ...about });
  }

  const lastExit = lastExitOf(ticket, account, market, quantity, lotSize);
  if (lastExit === 0 && isTooSmall(ticket, account, quantity, lotSize)) {
    remarks.push({
      log: 'User thirdPartyLowerCopy Skiped',
      context: {
        totalBrokerQty: quantity,
        lotSize,
        thirdPartyLowerCopy: account.thirdPartyLowerCopy,
        isThirdPartyOrder: ticket.isThirdPartyOrder ?? false,
        Broker: account.marketUserId || account.interactiveUserId,
      },
    });
    return nothing;
  }
  const { smallestLegLots = Number.POSITIVE_INFINITY } = ticket;
  if (isTooSmall(ticket, account, smallestLegLots * factor, 1)) return { ...nothing, losesLegs: true };
  if (!account.token) {
    const notice = `Broker ${account.interactiveUserId} is not connected. Please Generate Token again.`;
    remarks.push({ notice, variant: 'error', brokerId: accountLabel(account) });
    return nothing;
  }
  if (isOutOfRatio(ticket, market, factor, lotSize)) {
    const notice = `${about.brokerId} gets the legs in another ratio: its multiplier does not give whole lots.`;
    remarks.push({ notice, variant: 'warning', brokerId: about.brokerId });
  }
  const room = ticket.isExit ? roomOfExit(ticket, account, market, factor, lotSize) : undefined;
  const wholeLots = Math.max(market.toWholeLots(quantity, lotSize), lastExit);
  return { ...cutTo(account, wholeLots, room, sliceSize), remarks };
};

/**
 * Each account passes an order by in silence, but the user hears of one that none takes. Copies of outside orders
 * and stop-loss orders come by themselves, also where there is no account for them.
 */
const noteNoAccount = (ticket: OrderTicket): Remark[] => {
  if (ticket.isThirdPartyOrder || isStopLoss(ticket) || !(ticket.orderQuantity > 0)) return [];
  const notice = failureText(ticket, 'No account takes this order.');
  return [{ notice, variant: 'error', throttleKey: 'no account' }];
};

/** Some legs of a strategy alone are another trade. Only where the primary's stream copies can that not be helped. */
const noteLostLegs = (account: BrokerAccount, isLeftOut: boolean): Remark => {
  const brokerId = orderLabel(account);
  const outcome = isLeftOut ? 'was left out: some legs are below one lot.' : 'gets only some of the legs.';
  return { notice: `${brokerId} ${outcome}`, variant: 'warning', brokerId };
};

/** The copies of a position's exits may add up to less than an account holds: each is rounded by itself. */
const staysBehind = (
  ticket: OrderTicket,
  market: OrderSnapshot,
  { account, slices }: { account: BrokerAccount; slices: OrderSlice[] },
  lotSize: number,
): boolean => {
  if (!isLastExit(ticket, market, lotSize) || !takesOrder(ticket, account, market)) return false;
  const held = leftToClose(ticket, market, account.id, copiedSymbol(ticket, account), lotSize) ?? 0;
  return held > slices.reduce((sum, { quantity }) => sum + quantity, 0);
};

const decideLive = (ticket: OrderTicket, market: OrderSnapshot, sizes: Sizes): Share => {
  const decisions = inServingOrder(market).map((account) => ({
    account,
    ...decideAccount(ticket, account, market, sizes),
  }));
  const ofPrimary = decisions.find(({ account }) => account.id === market.primary?.id);
  const isCopied = !ticket.isSingleOrder && !ticket.isThirdPartyOrder && copiesItsFills(market.primary);
  const carriedOut =
    isCopied && (ofPrimary?.slices.length || ofPrimary?.inDoubt.length) ? [ofPrimary] : decisions;
  const slices = carriedOut.flatMap((decision) => decision.slices);
  const remarks = carriedOut.flatMap((decision) => decision.remarks);
  for (const decision of decisions) {
    if (decision.losesLegs) remarks.push(noteLostLegs(decision.account, carriedOut.includes(decision)));
  }
  const inDoubt = carriedOut.flatMap((decision) =>
    staysBehind(ticket, market, decision, sizes.lotSize) ? decision.account : decision.inDoubt,
  );
  return {
    slices,
    inDoubt,
    remarks: slices.length || remarks.length || inDoubt.length ? remarks : noteNoAccount(ticket),
  };
};

/** Which orders a ticket becomes, on which accounts, and what is said about those it does not become. */
export const decideOrders = (ticket: OrderTicket, market: OrderSnapshot): OrderDecision => {
  const isFeedId = shareIds(ticket.instrumentBroker ?? market.feedBroker, market.feedBroker);
  const contractQuote = isFeedId ? market.quote(ticket.instrumentID) : 0;
  const request = {
    ...defaultOrderParams,
    exchangeSegment: InstrumentSegment[ticket.instrumentName] === 1 ? ('NSEFO' as const) : ('BSEFO' as const),
    exchangeInstrumentID: ticket.instrumentID,
    orderSide: ticket.orderSide,
    orderUniqueIdentifier: tagOf(ticket),
    tradingSymbol: ticket.tradingSymbol,
    ...priceOf(ticket, market, contractQuote),
    ...(ticket.order_id ? { order_id: ticket.order_id } : {}),
    timeInForce: setting(market.settings, 'time_in_force').toUpperCase(),
  };
  const sizes = sizesOf(ticket, market);
  const refused = refusal(ticket, market, sizes);
  if (refused) {
    return {
      request,
      contractQuote,
      slices: [],
      inDoubt: [],
      remarks: [{ notice: refused, variant: 'error' }],
    };
  }
  const decide = market.isPaperMode ? decidePaper : decideLive;
  const { slices, remarks, inDoubt } = decide(ticket, market, sizes);
  if (slices.length === 0 && inDoubt.length > 0)
    remarks.push({ notice: beingClosedText(ticket.tradingSymbol), variant: 'info' });
  return { request, contractQuote, slices, remarks, inDoubt };
};
