import { enqueueSnackbar } from 'notistack';
import {
  BrokerServerMapper,
  getOrderId,
  type LogContext,
  type OrderRequest,
  reasonOf,
} from '../../../gateway';
import { hasSleptSince, isBehind, untilCaughtUp } from '../../../marketdata/page';
import {
  type BrokerAccount,
  BrokersAlias,
  freshKey,
  PAPER_ACCOUNT_ID,
  primaryBrokerKey,
} from '../../../model';
import { getInstrumentData, instrumentsOf } from '../../../model/page';
import { logError, logInfo } from '../../../shell/logging/page';
import { orderLabel } from '../../accounts/orderLabel';
import { refreshOrderBook, verifyPaperBook } from '../../orderBook';
import type { OrderResult, OrderTicket } from '../../records';
import { failureText, isExitByHand, isPricedByTrader, isStopLoss } from '../../ticket';
import { type OrderDecision, type OrderSlice, requestOf } from '../decide/decideOrders';
import { type Occasion, stillToClose } from '../decide/exitPlan';
import { netQuantity, sizesOf } from '../decide/orderLimits';
import { type OrderSnapshot, takeSnapshot } from '../decide/snapshot';
import { noteReason } from '../owed/owedExits';
import type { CountedOrder } from '../side/trackedOrder';
import { logQueued } from '../tell/exitLog';
import { notifyThrottled } from '../tell/notifyThrottled';
import { isSwitchedOff, nameSwitchedOff } from '../tell/switchedOff';
import { noteRefusal } from '../underway/accountOrders';
import { openedBeside } from '../underway/ordersOnTheirWay';
import { buildRequest, type ListOf, listedOption, loggedAction } from './buildRequest';
import { countOrder } from './countOrders';
import { orderQueueManager } from './orderLanes';
import {
  appendPaperOrderToBook,
  areEntriesAnswered,
  countTries,
  leftOnPaper,
  sendPaperOrder,
} from './paperOrder';
import { type OrderFailure, retryOrderCall } from './retryOrderCall';
import { sendOrder } from './sendOrder';

/** What an exit has waited for by now. It waits once for each occasion, but for entries until their time is up. */
export interface Waited {
  for: readonly Occasion[];
  /** When the exit began to wait, on the page's clock. What is ordered later is none of its business. */
  since: number;
  /** As for an order. */
  dueAt: number;
}

/** One order on its way, with all that was decided about it. */
export interface Order {
  ticket: OrderTicket;
  decision: OrderDecision;
  slice: OrderSlice;
  market: OrderSnapshot;
  /** Absent for an order that stands in for others. */
  counted?: CountedOrder;
  /** Whether the account has been stopped or exited since the decision. Absent for a safe exit, which leaves anyway. */
  isCalledOff?: () => boolean;
  /** On the page's clock. */
  decidedAt: number;
  /** By a clock that also counts a sleep. What the page has missed since then has to be known before the order leaves. */
  dueAt: number;
  waited?: Waited;
  /** Lets so many units of the order wait for the other exits that are closing them now. */
  standIn: (order: Order, quantity: number) => void;
  /** The order has been refused, and is sent again. */
  isRefused?: boolean;
  /** To be called when the order has failed, but the broker may have taken it all the same. */
  noteUnclear: () => void;
  /** To be called when the order is not sent, because nothing is left for it to close. */
  noteNeedless: () => void;
}

/** Thrown in place of sending, so that the lane takes no rest for the order. */
const CALLED_OFF = Symbol('called off');
const NOTHING_LEFT = Symbol('nothing left to close');
const TOO_LATE = Symbol('too late');
const OUTDATED = Symbol('due before a sleep');

type Addressee = [account: BrokerAccount, brokerAlias: BrokersAlias, logContext?: LogContext];

const loadLists = async (): Promise<ListOf> => {
  const instruments = await getInstrumentData();
  return (brokerName) => instrumentsOf(instruments, brokerName);
};

/** An account that is switched off gets no exit later. What closes still leaves, even if not marked as an exit. */
const opensWhileOff = ({ ticket, slice: { account, tradingSymbol } }: Order): boolean => {
  const { queryClient: cache, isExit, isExitSecondary, orderSide } = ticket;
  if (isExit || isExitSecondary || !isSwitchedOff(cache, account)) return false;
  const held = netQuantity(takeSnapshot(cache), account.id, tradingSymbol);
  return orderSide === 'BUY' ? held >= 0 : held <= 0;
};

/** Sooner than that nothing can have changed. */
const WAITED_MS = 50;
const hasWaited = ({ decidedAt }: Order): boolean => performance.now() - decidedAt > WAITED_MS;

/** An entry that a sleep has made later than this is dropped: it was meant for another market. */
const ENTRY_PATIENCE_MS = 2 * 60_000;
const isTooLate = ({ ticket, dueAt }: Order): boolean =>
  !ticket.isExit &&
  !ticket.isExitSecondary &&
  !isPricedByTrader(ticket) &&
  !isStopLoss(ticket) &&
  hasSleptSince(dueAt) &&
  Date.now() - dueAt > ENTRY_PATIENCE_MS;

/** The quantity of an order that has waited in its lane. An exit is cut once more. */
const presentQuantity = (order: Order): number => {
  const { ticket, slice, counted, decidedAt, waited } = order;
  const { account, tradingSymbol, quantity } = slice;
  // A paper order stands in its book by now.
  if (account.id === PAPER_ACCOUNT_ID) return quantity;
  if (opensWhileOff(order)) throw CALLED_OFF;
  if (!ticket.isExit || !counted) return quantity;
  const market = takeSnapshot(ticket.queryClient);
  const { lotSize } = sizesOf(ticket, market);
  const newer = -openedBeside(ticket, account.id, tradingSymbol, waited?.since ?? decidedAt);
  const part = { accountId: account.id, tradingSymbol, quantity, newer };
  const { now, afterExits } = stillToClose(ticket, part, market, lotSize);
  logQueued(ticket, slice, { now, afterExits }, { since: decidedAt, isRefused: order.isRefused });
  if (afterExits > 0) order.standIn(order, afterExits);
  if (now === 0) throw NOTHING_LEFT;
  if (now < quantity) {
    counted.cutTo(now);
    // If the order is refused, it is sent again for no more than that.
    order.slice = { ...slice, quantity: now };
  }
  return now;
};

/** Here an order leaves. Its answer is counted at once: the lane's rest comes after it. */
const leave = async (order: Order, request: OrderRequest, ...to: Addressee): Promise<OrderResult> => {
  const { counted, isCalledOff } = order;
  if (isCalledOff?.()) throw CALLED_OFF;
  const sent = hasWaited(order) ? { ...request, orderQuantity: presentQuantity(order) } : request;
  counted?.leaves();
  const outcome = await sendOrder(sent, ...to);
  const isPaper = outcome.brokerAlias === BrokersAlias.PAPERTRADE;
  counted?.answered(isPaper ? '' : getOrderId(outcome.result, outcome.brokerAlias));
  return outcome;
};

const placeOrder = async (order: Order): Promise<OrderResult> => {
  const { ticket, decision, slice, market } = order;
  const { account } = slice;
  const brokerName = BrokerServerMapper[account.brokerServer]?.brokerName ?? account.brokerName;
  const listOf = await loadLists();
  const send = async () => {
    if (isTooLate(order)) throw TOO_LATE;
    if (isBehind(order.dueAt)) throw OUTDATED;
    // The market may have left the price at which the order was decided: there it would only rest.
    const priced = hasWaited(order) ? requestOf(ticket, market) : decision;
    const { request, logContext } = buildRequest(ticket, priced, slice, brokerName, market, listOf);
    return leave(order, request, account, brokerName, logContext);
  };
  const rate = Number(account.rate_limit);
  if (!rate) return send();
  const isRepeat = order.isRefused || ticket.isRepeat;
  return orderQueueManager.getQueue(account.id, rate).add(send, isRepeat);
};

const placePaperOrder = async (order: Order): Promise<OrderResult> => {
  const { ticket, decision, slice } = order;
  const { queryClient: cache, tradingSymbol } = ticket;
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary) throw new Error('No primary broker selected.');
  if (!decision.request.limitPrice) throw new Error('PaperTrade requires a limit price.');
  const { brokerName } = primary;
  const { id } = listedOption(ticket, tradingSymbol, brokerName, brokerName, await loadLists());
  if (ticket.isExit) await areEntriesAnswered(decision.request);
  // Nothing may be awaited until the order has its row in the book: another exit may have waited for the same answer.
  const left = ticket.isExit ? leftOnPaper(cache, decision.request) : undefined;
  if (left === 0) throw NOTHING_LEFT;
  if (left && left < slice.quantity) {
    order.counted?.cutTo(left);
    order.slice = { ...slice, quantity: left };
  }
  const request = {
    ...decision.request,
    exchangeInstrumentID: id,
    orderQuantity: order.slice.quantity,
  };
  const takeOut = appendPaperOrderToBook(request, cache);
  const account = { ...primary, brokerName: BrokersAlias.PAPERTRADE };
  const answer = leave(order, request, account, BrokersAlias.PAPERTRADE, loggedAction(ticket));
  answer.catch(takeOut);
  return sendPaperOrder(answer, request);
};

/** Says which order failed and why. One that may stand at the broker is always named, and its order book read again. */
const reportFailure = ({ ticket, slice }: Order, failure: OrderFailure): void => {
  const { account, quantity, tradingSymbol } = slice;
  const { orderSide, queryClient: cache } = ticket;
  const options = { variant: 'error' as const, brokerId: orderLabel(account) };
  const isPaper = account.id === PAPER_ACCOUNT_ID;
  const reason = reasonOf(failure) || (isPaper ? 'Network Error , Please try again later' : 'Network Error');
  noteRefusal(cache, account.id, { side: orderSide, tradingSymbol }, reason);
  logError('Order Failed', { account: options.brokerId, orderSide, quantity, tradingSymbol, failure });

  if (failure.isUnclear) {
    const order = `${orderSide} ${quantity} ${tradingSymbol}`;
    const notice = `${options.brokerId} : ${order} may have been placed, the broker gave no clear answer (${reason}). Please check the order book.`;
    enqueueSnackbar(notice, { ...options, key: freshKey() });
    void (isPaper ? verifyPaperBook(cache) : refreshOrderBook(cache, account));
  } else if (ticket.isExit && noteReason(cache, account.id, tradingSymbol, reason)) {
    // A standing notice says so.
  } else if (isPaper) {
    enqueueSnackbar(failureText(ticket, reason), options);
  } else if (failure.isSnackbar) {
    const user = account.interactiveUserId || account.id;
    // Whoever hears nothing of an order takes it for placed. What a reconcile cannot open has a standing notice.
    const isListed = ticket.corrects && !ticket.isExit;
    const key = isListed ? account.id : (`leg ${account.id} ${ticket.tradingSymbol}` as const);
    notifyThrottled(`${user} : ${failureText({ orderSide, tradingSymbol }, reason)}`, key, options);
  }
};

/** An order that was held back on purpose is not tried again. Any other failure goes on to `retryOrderCall`. */
const dropIfCalledOff = (order: Order, failure: unknown): null => {
  const { ticket, slice, counted, isCalledOff } = order;
  if (failure === NOTHING_LEFT) {
    counted?.takeBack();
    order.noteNeedless();
    return null;
  }
  if (failure !== CALLED_OFF && failure !== TOO_LATE) throw failure;
  const { account, tradingSymbol, quantity } = slice;
  counted?.drop();
  if (failure === TOO_LATE) {
    const brokerId = orderLabel(account);
    const notice = `${brokerId} : its waiting orders for ${tradingSymbol} were not sent: more than two minutes have passed since.`;
    enqueueSnackbar(notice, { variant: 'error', brokerId, persist: true, preventDuplicate: true });
    return null;
  }
  if (!isCalledOff?.()) {
    nameSwitchedOff(slice);
    return null;
  }
  const { orderSide } = ticket;
  const context = { account: orderLabel(account), orderSide, quantity, tradingSymbol };
  logInfo('Order dropped, it was called off', context);
  return null;
};

/** Counts an order as on its way once more: its row has left the paper book, which had shown it as executed. */
const countUnclear = ({ ticket, slice, counted }: Order): void => {
  counted?.takeBack();
  countOrder(ticket, slice).answered('');
};

/** The trader may have closed the position while the machine slept, so the order waits for new prices and positions. */
const catchUp = async (order: Order): Promise<void> => {
  await untilCaughtUp();
  order.dueAt = Date.now();
};

/** Sends an order, again where it was refused. Never fails: the user has heard of the failure then. */
export const carryOut = async (order: Order): Promise<OrderResult | null> => {
  const { counted } = order;
  const isPaper = order.slice.account.id === PAPER_ACCOUNT_ID;
  const place = isPaper ? placePaperOrder : placeOrder;
  const { ticket, decision } = order;
  const send = (): Promise<OrderResult | null> =>
    place(order).catch((failure) => {
      if (failure === OUTDATED) return catchUp(order).then(send);
      order.isRefused = true;
      if (!failure?.isUnclear) counted?.returns();
      return dropIfCalledOff(order, failure);
    });
  try {
    // An order that is tried again later is not tried three times each time.
    const attempts = ticket.isRepeat ? 1 : undefined;
    const tries = retryOrderCall(send, { attempts, isExitByHand: isExitByHand(ticket) });
    return await (isPaper ? countTries(tries, { ...decision.request, isExit: ticket.isExit }) : tries);
  } catch (raised) {
    const failure = (raised ?? {}) as OrderFailure;
    if (!failure.isUnclear) counted?.drop();
    else if (isPaper) countUnclear(order);
    else counted?.answered('');
    if (failure.isUnclear) order.noteUnclear();
    reportFailure(order, failure);
    return null;
  }
};
