import { enqueueSnackbar } from 'notistack';
import { takesPart } from '../../model';
import { logInfo } from '../../shell/logging/page';
import type { OrderExecutor, OrderResult, OrderTicket } from '../records';
import { copiedSymbol, isPricedByTrader, isStopLoss } from '../ticket';
import {
  contractQuoteOf,
  decideOrders,
  type OrderDecision,
  type OrderSlice,
  type Remark,
} from './decide/decideOrders';
import { type OrderSnapshot, takeSnapshot } from './decide/snapshot';
import { noteDebts, noteOwedAgain } from './owed/noteDebts';
import { executorsOf } from './send/executors';
import { logExits } from './tell/exitLog';
import { nameRatio } from './tell/nameRatio';
import { notifyThrottled } from './tell/notifyThrottled';
import type { LeftOpen } from './underway/exitedOption';
import { countReachedOrders, countTriggeredStops } from './underway/triggeredStops';
import { stopNaming } from './watch/watchExit';

/**
 * An exit waits for a stop order only if its price has been passed: then it may have closed the position already. So
 * may the trader's own limit order at the price of a target.
 */
const countStops = (ticket: OrderTicket, market: OrderSnapshot): void => {
  const { queryClient: cache, tradingSymbol, orderSide: side, isExit } = ticket;
  const { primary, isPaperMode } = market;
  if (!isExit || !primary || isPaperMode || isPricedByTrader(ticket)) return;
  const option = { cache, accountId: primary.id, tradingSymbol, side };
  countTriggeredStops(option);
  countReachedOrders(option, contractQuoteOf(ticket, market));
};

/**
 * The trader may have placed the same order himself at the primary's broker and at that of a family account. Both fill
 * in the same moment, and nobody may have told of the family's fill when the copy leaves.
 */
const countHisOrders = (ticket: OrderTicket, market: OrderSnapshot): void => {
  const { queryClient: cache, tradingSymbol, orderSide: side, isExit, tradedAt } = ticket;
  if (!isExit || !tradedAt) return;
  for (const account of market.accounts.filter(takesPart)) {
    const option = { cache, accountId: account.id, tradingSymbol, side };
    // At another strike the primary's price says nothing.
    const isSame = copiedSymbol(ticket, account, market) === tradingSymbol;
    if (isSame && account.id !== market.primary?.id) countReachedOrders(option, tradedAt);
  }
};

const isOrderedAnew = (open: LeftOpen, { slices }: OrderDecision): boolean => {
  const isMeant = ({ account, tradingSymbol }: OrderSlice) =>
    account.id === open.accountId && tradingSymbol === open.tradingSymbol;
  const units = slices.filter(isMeant).reduce((sum, { quantity }) => sum + quantity, 0);
  return units > 0 && units >= open.units;
};

const tell = (remark: Remark): void => {
  if ('log' in remark) {
    logInfo(remark.log, remark.context);
    return;
  }
  const { notice, throttleKey, ...options } = remark;
  if (throttleKey === undefined) enqueueSnackbar(notice, options);
  else notifyThrottled(notice, throttleKey, options);
};

/**
 * The one door through which orders leave. Gives the orders of all accounts, already on their way, or as
 * executors where the ticket asks to run them itself.
 */
export function createOrderPromises(ticket: OrderTicket & { returnExecutors: true }): OrderExecutor[];
export function createOrderPromises(ticket: OrderTicket): Promise<OrderResult | null>[];
export function createOrderPromises(ticket: OrderTicket): OrderExecutor[] | Promise<OrderResult | null>[] {
  const market = takeSnapshot(ticket.queryClient);
  countStops(ticket, market);
  countHisOrders(ticket, market);
  const decision = decideOrders(ticket, market);
  decision.remarks.forEach(tell);
  nameRatio(ticket, decision);
  // A trader who orders anew knows what is open. A rule's entry, or a stop order placed again, does not show that.
  if (!ticket.rule && !isStopLoss(ticket))
    stopNaming(ticket.queryClient, (open) => isOrderedAnew(open, decision));
  logExits(ticket, decision, market);
  noteDebts(ticket, decision.owed);
  const executors = executorsOf(ticket, decision, market);
  noteOwedAgain(ticket);
  return ticket.returnExecutors ? executors : executors.map(({ execute }) => execute());
}
