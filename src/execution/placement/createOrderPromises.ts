import { enqueueSnackbar } from 'notistack';
import { BrokerServerMapper, getOrderId } from '../../gateway';
import {
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  isOn,
  PAPER_ACCOUNT_ID,
  primaryBrokerKey,
  within,
} from '../../model';
import { getInstrumentData, instrumentsOf } from '../../model/page';
import { logError, logInfo } from '../../shell/logging/page';
import { refreshOrderBook, verifyOrder } from '../orderBook';
import type { OrderExecutor, OrderResult, OrderTicket } from '../records';
import { buildRequest, type ListOf, listedOption } from './buildRequest';
import { checkClosed, countOrder } from './countOrders';
import { decideOrders, type OrderDecision, type OrderSlice, orderLabel, type Remark } from './decideOrders';
import { leftToClose } from './exitCut';
import { notifyThrottled } from './notifyThrottled';
import { orderQueueManager } from './orderLanes';
import { netQuantity, sizesOf } from './orderLimits';
import type { CountedOrder } from './orderSum';
import { quantityOrderedSince, readAccountBooks, sumOf } from './ordersOnTheirWay';
import { appendPaperOrderToBook } from './paperOrder';
import { type OrderFailure, retryOrderCall } from './retryOrderCall';
import { sendOrder } from './sendOrder';
import { type OrderSnapshot, takeSnapshot } from './snapshot';
import { watchForStop } from './stopFlag';
import { copiedSymbol, failureText, openingSide } from './ticket';

const tell = (remark: Remark): void => {
  if ('log' in remark) {
    logInfo(remark.log, remark.context);
    return;
  }
  const { notice, throttleKey, ...options } = remark;
  if (throttleKey === undefined) enqueueSnackbar(notice, options);
  else notifyThrottled(notice, throttleKey, options);
};

/** One order on its way, with all that was decided about it. */
interface Order {
  ticket: OrderTicket;
  decision: OrderDecision;
  slice: OrderSlice;
  market: OrderSnapshot;
  /** A stop order is not counted. */
  counted?: CountedOrder;
  /** Whether its account has been stopped since the decision. The orders of a safe exit pass that. */
  isCalledOff?: () => boolean;
}

const ENTRY_PATIENCE_MS = 10_000;

/** Thrown in place of sending, so that the lane takes no rest for the order. */
const CALLED_OFF = Symbol('called off');

const loadLists = async (): Promise<ListOf> => {
  const instruments = await getInstrumentData();
  return (brokerName) => instrumentsOf(instruments, brokerName);
};

/** An account that has been switched off gets no exit later. What closes goes on, also without an exit's mark. */
const opensWhileOff = ({ ticket, slice: { account }, market }: Order): boolean => {
  if (account.id === PAPER_ACCOUNT_ID || ticket.isExit || ticket.isExitSecondary) return false;
  const listed = ticket.queryClient.getQueryData(brokerAccountsKey)?.data.find(({ id }) => id === account.id);
  if (isOn(listed?.copyTradeStatus)) return false;
  const held = netQuantity(market, account.id, copiedSymbol(ticket, account));
  return ticket.orderSide === 'BUY' ? held >= 0 : held <= 0;
};

/** Here an order leaves. Its answer is counted at once: the lane's rest comes after it. */
const leave = async (order: Order, ...sending: Parameters<typeof sendOrder>): Promise<OrderResult> => {
  const { counted, isCalledOff } = order;
  if (isCalledOff?.() || opensWhileOff(order)) throw CALLED_OFF;
  const outcome = await sendOrder(...sending);
  const isPaper = outcome.brokerAlias === BrokersAlias.PAPERTRADE;
  counted?.answered(isPaper ? '' : getOrderId(outcome.result, outcome.brokerAlias));
  return outcome;
};

const placeOrder = async (order: Order): Promise<OrderResult> => {
  const { ticket, decision, slice, market } = order;
  const { account } = slice;
  const brokerName = BrokerServerMapper[account.brokerServer]?.brokerName ?? account.brokerName;
  const listOf = await loadLists();
  const { request, logContext } = buildRequest(ticket, decision, slice, brokerName, market, listOf);
  const send = () => leave(order, request, account, brokerName, logContext);
  const rate = Number(account.rate_limit);
  return rate ? orderQueueManager.getQueue(account.id, rate).add(send) : send();
};

const placePaperOrder = async (order: Order): Promise<OrderResult> => {
  const { ticket, decision, slice } = order;
  const { queryClient: cache, tradingSymbol, logContext } = ticket;
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary) throw new Error('No primary broker selected.');
  if (!decision.request.limitPrice) throw new Error('PaperTrade requires a limit price.');
  const { brokerName } = primary;
  const { id } = listedOption(ticket, tradingSymbol, brokerName, brokerName, await loadLists());
  const request = {
    ...decision.request,
    exchangeInstrumentID: id,
    orderQuantity: slice.quantity,
  };
  appendPaperOrderToBook(request, cache);
  return leave(
    order,
    request,
    { ...primary, brokerName: BrokersAlias.PAPERTRADE },
    BrokersAlias.PAPERTRADE,
    logContext,
  );
};

const reasonOf = ({ errorData, message }: OrderFailure): string | undefined =>
  errorData?.description || errorData?.message || message;

let unclearOrders = 0;

/** Says which order failed and why. One that may stand at the broker is always named, and its order book read again. */
const reportFailure = ({ ticket, slice }: Order, failure: OrderFailure): void => {
  const { account, quantity } = slice;
  const { orderSide, tradingSymbol, queryClient: cache } = ticket;
  const options = { variant: 'error' as const, brokerId: orderLabel(account) };
  const isPaper = account.id === PAPER_ACCOUNT_ID;
  const reason = reasonOf(failure) || (isPaper ? 'Network Error , Please try again later' : 'Network Error');
  logError('Order Failed', { account: options.brokerId, orderSide, quantity, tradingSymbol, failure });

  if (failure.isUnclear) {
    const order = `${orderSide} ${quantity} ${copiedSymbol(ticket, account)}`;
    const notice = `${options.brokerId} : ${order} may have been placed, the broker gave no clear answer (${reason}). Please check the order book.`;
    enqueueSnackbar(notice, { ...options, key: `unclear-order-${++unclearOrders}` });
    void (isPaper ? verifyOrder(cache) : refreshOrderBook(cache, account));
  } else if (isPaper) {
    enqueueSnackbar(failureText(ticket, reason), options);
  } else if (failure.isSnackbar) {
    const user = account.interactiveUserId || account.id;
    // The trader has to know every leg that his strategy lacks, and every position that stays open.
    const key =
      ticket.smallestLegLots || ticket.isExit ? (`leg ${account.id} ${tradingSymbol}` as const) : account.id;
    notifyThrottled(`${user} : ${failureText(ticket, reason)}`, key, options);
  }
};

/** It would open again what the account's safe exit closes. Any other failure goes on to the next attempt. */
const dropIfCalledOff = (order: Order, failure: unknown): null => {
  if (failure !== CALLED_OFF) throw failure;
  const { ticket, slice, counted, isCalledOff } = order;
  counted?.drop();
  if (!isCalledOff?.()) {
    const brokerId = orderLabel(slice.account);
    const notice = `${brokerId} is switched off: its waiting orders for ${copiedSymbol(ticket, slice.account)} were not sent. It gets no exit for what it holds.`;
    notifyThrottled(notice, slice.account.id, { variant: 'warning', brokerId });
    return null;
  }
  logInfo('Order dropped, the account is being exited', {
    account: orderLabel(slice.account),
    orderSide: ticket.orderSide,
    quantity: slice.quantity,
    tradingSymbol: copiedSymbol(ticket, slice.account),
  });
  return null;
};

/** An entry may be rejected, be dropped or rest. An exit that went out before it would open the other side. */
const exitAfterEntry = async (order: Order): Promise<OrderResult | null> => {
  const {
    ticket,
    slice: { account },
    counted,
  } = order;
  const { queryClient: cache } = ticket;
  const symbol = copiedSymbol(ticket, account);
  const entries = sumOf(cache, account.id, symbol, openingSide(ticket));
  // A rejection ends one sum, and its retry begins the next.
  const ended = async () => {
    while (entries.left() > 0) await entries.ended();
  };
  await within(ENTRY_PATIENCE_MS, ended()).catch(() => {});
  counted?.drop();
  const market = takeSnapshot(cache);
  const left = leftToClose(ticket, market, account.id, symbol, sizesOf(ticket, market).lotSize) ?? 0;
  const slice = { account, quantity: Math.min(order.slice.quantity, left - entries.left()) };
  if (slice.quantity < order.slice.quantity) {
    const brokerId = orderLabel(account);
    const notice = `${brokerId} : an entry of ${symbol} is not filled and got no exit. Please check the order book.`;
    notifyThrottled(notice, `leg ${account.id} ${symbol}`, { variant: 'warning', brokerId });
  }
  if (slice.quantity <= 0) return null;
  return executorOf({ ...order, slice, counted: countOrder(ticket, slice) }).execute();
};

const executorOf = (order: Order): OrderExecutor => {
  const { ticket, slice, counted } = order;
  const { account, quantity } = slice;
  const carryOut = async (place: (order: Order) => Promise<OrderResult>): Promise<OrderResult | null> => {
    try {
      return await retryOrderCall(() => place(order).catch((failure) => dropIfCalledOff(order, failure)));
    } catch (raised) {
      const failure = (raised ?? {}) as OrderFailure;
      executor.isUnclear = failure.isUnclear;
      if (failure.isUnclear) counted?.answered('');
      else counted?.drop();
      reportFailure(order, failure);
      return null;
    }
  };
  // A paper order is on its way at once; its executor only waits for it.
  const onPaper = account.id === PAPER_ACCOUNT_ID ? carryOut(placePaperOrder) : undefined;
  const executor: OrderExecutor = {
    brokerId: account.id,
    brokerName: account.brokerName,
    label: orderLabel(account),
    tradingSymbol: copiedSymbol(ticket, account),
    quantity,
    execute: () => onPaper ?? (slice.awaitsEntry ? exitAfterEntry(order) : carryOut(placeOrder)),
    drop: () => counted?.drop(),
  };
  return executor;
};

const executorsOf = (ticket: OrderTicket, decision: OrderDecision, market: OrderSnapshot): OrderExecutor[] =>
  decision.slices.map((slice) =>
    executorOf({
      ticket,
      decision,
      slice,
      market,
      counted: countOrder(ticket, slice),
      isCalledOff: ticket.isExitSecondary ? undefined : watchForStop(ticket.queryClient, slice.account.id),
    }),
  );

/**
 * An exit has passed an account by whose story lacks the option. The story may be stale, so the broker is asked.
 * Answers whether the account is known to hold none of it.
 */
const exitIfHeld = async (ticket: OrderTicket, account: BrokerAccount): Promise<boolean> => {
  const { queryClient: cache, orderSide } = ticket;
  const symbol = copiedSymbol(ticket, account);
  const begunAt = performance.now();
  if (!(await readAccountBooks(cache, account.id))) return false;
  // A position that has been ordered meanwhile is not this exit's.
  if (quantityOrderedSince(cache, account.id, symbol, orderSide === 'BUY' ? 'SELL' : 'BUY', begunAt) > 0)
    return false;

  const all = takeSnapshot(cache);
  if (netQuantity(all, account.id, symbol) === 0) return true;
  const market = { ...all, accounts: all.accounts.filter(({ id }) => id === account.id) };
  for (const { execute } of executorsOf(ticket, decideOrders(ticket, market), market)) void execute();
  return false;
};

/** One notice for all of them: notices wait their turn, and an error must not wait behind many. */
const followPassedBy = async (ticket: OrderTicket, accounts: BrokerAccount[]): Promise<void> => {
  const areFlat = await Promise.all(accounts.map((account) => exitIfHeld(ticket, account)));
  const names = accounts
    .filter((_, place) => areFlat[place])
    .map(orderLabel)
    .join(', ');
  if (!names) return;
  const notice = `${names} : holds no ${ticket.tradingSymbol} and got no exit. Please check the positions and open orders.`;
  notifyThrottled(notice, `unheld ${names}`, { variant: 'warning' });
};

/**
 * The one door through which orders leave. Gives the orders of all accounts, already on their way, or as
 * executors where the ticket asks to run them itself.
 */
export function createOrderPromises(ticket: OrderTicket & { returnExecutors: true }): OrderExecutor[];
export function createOrderPromises(ticket: OrderTicket): Promise<OrderResult | null>[];
export function createOrderPromises(ticket: OrderTicket): OrderExecutor[] | Promise<OrderResult | null>[] {
  const market = takeSnapshot(ticket.queryClient);
  const decision = decideOrders(ticket, market);
  decision.remarks.forEach(tell);
  const executors = executorsOf(ticket, decision, market);
  for (const account of decision.inDoubt) checkClosed(ticket, account);
  const passedBy = decision.inDoubt.filter(
    (account) =>
      !decision.slices.some((slice) => slice.account === account) &&
      !market.positions(account.id).some((row) => row.tradingSymbol === copiedSymbol(ticket, account)),
  );
  if (passedBy.length > 0 && !market.isPaperMode) void followPassedBy(ticket, passedBy);
  return ticket.returnExecutors ? executors : executors.map(({ execute }) => execute());
}
