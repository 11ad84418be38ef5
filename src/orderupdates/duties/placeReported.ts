import { enqueueSnackbar } from 'notistack';
import { type AnnouncedOrder, announceSocketOrder, retrySocketOrder } from '../../execution/reports';
import { type EndedBy, sideOrdersOf } from '../../execution/underway';
import { primaryBrokerKey, readOrderTag, setting, userSettingsKey } from '../../model';
import { cancelledBy } from '../orderChanges';
import { errorNoticeOf, type OrderDesk, tellRefusal } from './changes';
import type { Fill, ReportedOrder } from './format';
import { memoryOf } from './memory';

/** What a stream orders in answer to a reported order. */
export interface Placing {
  tag: string;
  quantity: number;
  /** On the family accounts, or on this account alone. */
  onFamily: boolean;
  /** The order is cut to what is left to close. */
  isExit: boolean;
  /** The reported order was to leave nothing of the position. */
  isWhole?: boolean;
  /** The program has not placed the reported order. */
  isOutside?: boolean;
  /** The family's positions may have been closed since. */
  isLate?: boolean;
  /** Of an exit that is owed: when it was decided, on the page's clock. */
  owedSince?: number;
  /** The trader's own limit. */
  ownPrice?: number;
}

const sideFor = ({ cache, account }: OrderDesk, { tradingSymbol, side }: ReportedOrder) =>
  side && sideOrdersOf(cache, account.id, tradingSymbol, side);

/**
 * Whether an order of the program is an exit, as every stop loss is. Undefined for others that an earlier page placed.
 */
export const isExitOrder = (desk: OrderDesk, order: ReportedOrder): boolean | undefined => {
  const { isOwn, isStopLoss } = readOrderTag(order.tag);
  return isOwn && (isStopLoss || sideFor(desk, order)?.day.wasExit(order));
};

/** The limit that the trader has set himself. Nothing moves the order away from it. */
export const ownPriceOf = (desk: OrderDesk, order: ReportedOrder): number | undefined =>
  sideFor(desk, order)?.day.ownPriceOf(order);

/** Of an exit that each account owes: when it was decided, on the page's clock. */
export const owedSince = (desk: OrderDesk, order: ReportedOrder): number | undefined =>
  sideFor(desk, order)?.day.owedSince(order.id);

/**
 * Whether `payExits` sends again what is left of an exit. At the primary that is so only for exits with an `exitId`.
 * Undefined if the order is not known here, because an earlier page may have placed it.
 */
export const isRepeated = (desk: OrderDesk, order: ReportedOrder): boolean | undefined => {
  const placed = sideFor(desk, order)?.day.find(order.id);
  if (!placed) return undefined;
  const isPrimary = desk.cache.getQueryData(primaryBrokerKey)?.id === desk.account.id;
  return isPrimary ? placed.exitId !== undefined : placed.isOwed;
};

/** Whether the placement core leaves a filled order uncounted. It counts stop orders once their price is passed. */
export const isOutsideTrade = (desk: OrderDesk, order: ReportedOrder): boolean => {
  const { isOwn, isStopLoss } = readOrderTag(order.tag);
  return order.tradingSymbol !== '' && (!isOwn || isStopLoss) && !sideFor(desk, order)?.day.find(order.id);
};

/** If a broker or the exchange cancels an order by itself, it does so within this time. */
const CANCELLED_BY_BROKER_MS = 2000;

export const hasStood = ({ cache, account }: OrderDesk, { id }: ReportedOrder): boolean => {
  const since = memoryOf(cache, account.id).openSince.get(id);
  return since !== undefined && performance.now() - since > CANCELLED_BY_BROKER_MS;
};

/** Who has ended an order before it was filled. Only a cancellation here is surely the trader's own doing. */
const enderOf = (desk: OrderDesk, order: ReportedOrder): EndedBy => {
  const { id, changeId, state, reason } = order;
  if (state !== 'cancelled') return 'broker';
  const isLate = () => hasStood(desk, order) || sideFor(desk, order)?.restingIds.includes(id);
  return cancelledBy(desk.account, changeId) ?? (!reason || isLate() ? 'unknown' : 'broker');
};

/**
 * To be called once for an order that has ended before it was filled: its rest no longer counts as on its way. Answers
 * why the order has failed. An order that the trader may have cancelled has not failed.
 */
export const endOrder = (desk: OrderDesk, order: ReportedOrder): string | undefined => {
  const by = enderOf(desk, order);
  const placed = readOrderTag(order.tag).isOwn ? sideFor(desk, order) : undefined;
  // Stop orders count as on their way only once their price has been passed.
  if (!order.stopPrice || placed?.restingIds.includes(order.id)) placed?.takeOff(order, by);
  if (by !== 'broker') return undefined;
  return order.reason || (order.state === 'rejected' ? 'Order rejected' : undefined);
};

export const after = (milliseconds: number, run: () => void): void => {
  if (milliseconds > 0) setTimeout(run, milliseconds);
  else run();
};

/** The program does not guess an option from the broker's own symbol. */
export const NOT_LISTED = 'is not in the instrument list';

export const reportOmitted = (
  desk: OrderDesk,
  { shownSymbol }: ReportedOrder | Fill,
  reason: string,
  omitted: string,
): void => {
  const notice = errorNoticeOf(desk);
  enqueueSnackbar(`${notice.brokerId}: ${shownSymbol} ${reason} and was not ${omitted}`, notice);
};

/** An order that counts as on its way before it is placed. */
interface PreparedOrder {
  /** Places the order and waits for the brokers' answers. Answers whether any of them has taken it. */
  place(): Promise<boolean>;
  /** Stops counting the order, so that another one that is placed with it is not cut because of it. */
  uncount(): void;
}

const nothing: PreparedOrder = { place: async () => false, uncount: () => {} };

export const prepareOrder = (
  deskNow: () => OrderDesk,
  order: ReportedOrder,
  { tag, quantity, onFamily, ownPrice, ...kind }: Placing,
): PreparedOrder => {
  if (quantity <= 0) return nothing;
  const desk = deskNow();
  const { side, tradingSymbol } = order;
  if (!side || !tradingSymbol) {
    const reason = side ? NOT_LISTED : 'names neither buy nor sell';
    reportOmitted(desk, order, reason, onFamily ? 'copied' : 'placed again');
    return nothing;
  }
  const { cache, account } = desk;
  const placed = { ...order, side, quantity, tag, ownPrice };
  let announced: AnnouncedOrder | undefined;
  const fail = (failure: unknown) => {
    announced?.withdraw();
    console.error('retrySocketOrder error', failure);
    const { message } = failure as Error;
    tellRefusal(desk, `${side} Order Failed for ${tradingSymbol}, message : ${message}`);
    return false;
  };
  try {
    const terms = { ...kind, isThirdPartyOrder: onFamily, dueAt: Date.now() };
    announced = announceSocketOrder(cache, placed, account, terms);
  } catch (failure) {
    fail(failure);
    return nothing;
  }
  const uncount = () => announced?.withdraw();
  const preparedAt = performance.now();
  const { day } = sideOrdersOf(cache, account.id, tradingSymbol, side);
  // If a limit left no room for this entry, an exit of everything has not seen it, and has made room since.
  const isLate = () => !onFamily && !kind.isExit && day.isAllExitedSince(preparedAt);
  const place = async () => {
    // Trading on paper may have begun meanwhile, and this order is a real one.
    if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode') || isLate()) {
      uncount();
      return false;
    }
    return retrySocketOrder(cache, placed, deskNow().account, onFamily, announced).catch(fail);
  };
  return { place, uncount };
};
