import { atStrike, PAPER_ACCOUNT_ID, pause, readOrderTag } from '../../../model';
import { shiftedSymbol } from '../../accounts/copyTerms';
import type { OrderTicket } from '../../records';
import { isOwed, isPricedByTrader, isStopLoss, isStopPassed, tagOf } from '../../ticket';
import { decideOrders, type OrderSlice } from '../decide/decideOrders';
import { takeSnapshot } from '../decide/snapshot';
import { SALE_PATIENCE_MS } from '../side/sideOrders';
import type { CountedOrder, OrderTerms } from '../side/trackedOrder';
import { isSwitchedOff, nameSwitchedOff } from '../tell/switchedOff';
import { orderBookOf, sideOrdersOf } from '../underway/accountOrders';
import { tellOfEntry, tellOfExit } from '../underway/orderNews';
import { countPlacedStop } from '../underway/triggeredStops';

/**
 * Counts what a price rule sells when its exit has filled. The tag names the primary's strike. Answers a function that
 * calls the sale off.
 */
const foreseeSale = (
  ticket: OrderTicket,
  { account, tradingSymbol, quantity }: OrderSlice,
  decidedAt: number | undefined,
): (() => void) | undefined => {
  const { priceRule } = readOrderTag(tagOf(ticket));
  const { queryClient: cache, orderSide } = ticket;
  if (!priceRule || orderBookOf(cache, account.id)?.sellsAgain() === false) return undefined;
  const ofPrimary = atStrike(tradingSymbol, priceRule.strike);
  const sold = account.role === 'primary' ? ofPrimary : shiftedSymbol(account, ofPrimary);
  const callOff = sideOrdersOf(cache, account.id, sold, 'SELL').foresee(quantity, decidedAt, tradingSymbol);
  const exits = sideOrdersOf(cache, account.id, tradingSymbol, orderSide);
  void exits
    .ended()
    .then(() => pause(SALE_PATIENCE_MS))
    .then(() => {
      // The fills of an account that is switched off are not heard any more.
      if (callOff() > 0 && isSwitchedOff(cache, account)) nameSwitchedOff({ account, tradingSymbol: sold });
    });
  return callOff;
};

/** An exit waits no longer for the answer to a stop order that may fill beside it. */
const STOP_ANSWER_PATIENCE_MS = 1000;

/**
 * A stop order may wait all day. It counts once its price has been passed, also before the broker has answered: then it
 * may fill at once.
 */
const countStop = (ticket: OrderTicket, { account, tradingSymbol, quantity }: OrderSlice): CountedOrder => {
  const { queryClient: cache, orderSide: side, limitPrice: stopPrice = 0, instrumentID } = ticket;
  const isPassed = () => isStopPassed({ side, stopPrice }, takeSnapshot(cache).quote(instrumentID));
  const wasPassed = isPassed();
  let unanswered: CountedOrder | undefined;
  const end = () => {
    unanswered?.takeBack();
    unanswered = undefined;
  };
  return {
    leaves: () => {
      if (unanswered || !isPassed()) return;
      const exits = sideOrdersOf(cache, account.id, tradingSymbol, side);
      unanswered = exits.add({ quantity, isExit: true });
      setTimeout(end, STOP_ANSWER_PATIENCE_MS);
    },
    returns: () => {},
    answered: (id) => {
      const option = { cache, accountId: account.id, tradingSymbol, side };
      if (id) countPlacedStop(option, { id, quantity, isPassed: () => wasPassed || isPassed() });
      end();
    },
    cutTo: () => {},
    drop: end,
    takeBack: end,
    isCalledOff: () => false,
    isRejected: () => false,
  };
};

/** What has asked for an order, in few words. */
const purposeOf = ({ logContext }: OrderTicket): string | undefined => {
  const message = String(logContext?.message ?? '');
  return message.length > 0 && message.length < 60 ? message : undefined;
};

/** Counts an order as on its way. If it has waited, it was decided at `decidedAt`, on the page's clock. */
export const countOrder = (
  ticket: OrderTicket,
  slice: OrderSlice,
  { decidedAt, isAnnounced }: Pick<OrderTerms, 'decidedAt' | 'isAnnounced'> = {},
): CountedOrder => {
  if (isStopLoss(ticket)) return countStop(ticket, slice);
  const isAtOwnPrice = isPricedByTrader(ticket);
  const { account, tradingSymbol, quantity } = slice;
  const orders = sideOrdersOf(ticket.queryClient, account.id, tradingSymbol, ticket.orderSide);
  const { isExit, isExitSecondary: isSafeExit, isForeseen, orderUniqueIdentifier: tag } = ticket;
  const exitId = isExit ? ticket.exitId : undefined;
  const isRetry = tag !== undefined && readOrderTag(tag).retries > 0;
  const awaitsOccasion = slice.after !== undefined;
  // A paper order is in its book at once.
  const isQueued = !awaitsOccasion && account.id !== PAPER_ACCOUNT_ID;
  const counted = orders.add({
    quantity,
    isExit,
    isSafeExit,
    exitId,
    isOwed: isOwed(ticket),
    isForeseen,
    isRetry,
    awaitsOccasion,
    isAnnounced,
    isQueued,
    isAtOwnPrice,
    ownPrice: isAtOwnPrice ? ticket.limitPrice : undefined,
    purpose: purposeOf(ticket),
    rule: ticket.rule,
    decidedAt,
  });
  if (!isAtOwnPrice) tellOfExit(ticket.queryClient, account.id, tradingSymbol);
  if (!isExit && !isSafeExit) tellOfEntry(ticket.queryClient, account.id, tradingSymbol, counted);
  const callOffSale = isExit ? foreseeSale(ticket, slice, decidedAt) : undefined;
  if (!callOffSale) return counted;
  return {
    ...counted,
    drop: () => {
      callOffSale();
      counted.drop();
    },
    takeBack: () => {
      // Only once the new sale is foreseen: otherwise whoever waits for the sale would take it for filled.
      queueMicrotask(callOffSale);
      counted.takeBack();
    },
  };
};

/**
 * Counts the orders of a ticket that is placed a moment later. Answers a function that ends the count when that time
 * has come, or before, and tells whether anything is left to place. Orders that have been called off by then stay so
 * when they are placed.
 */
export const announceOrders = (ticket: OrderTicket): (() => boolean) => {
  const { slices } = decideOrders(ticket, takeSnapshot(ticket.queryClient));
  const isAnnounced = ticket.isThirdPartyOrder;
  let orders = slices.map((slice) => ({ slice, counted: countOrder(ticket, slice, { isAnnounced }) }));
  return () => {
    for (const { slice, counted } of orders) {
      counted.takeBack();
      if (isSwitchedOff(ticket.queryClient, slice.account)) nameSwitchedOff(slice);
    }
    const calledOff = orders.filter(({ counted }) => counted.isCalledOff());
    const isAnyLeft = calledOff.length === 0 || calledOff.length < orders.length;
    orders = calledOff;
    return isAnyLeft;
  };
};
