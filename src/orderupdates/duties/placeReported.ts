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
  /** It is cut to what is left to close. */
  isExit: boolean;
  /** It was to leave nothing of the position. */
  isWhole?: boolean;
  /** The reported order is none of the program's. */
  isOutside?: boolean;
  /** The family may have been closed since. */
  isLate?: boolean;
  /** Of an exit that is owed: when it was decided, on the page's clock. */
  owedSince?: number;
  /** The trader's own limit. */
  ownPrice?: number;
}

const sideFor = ({ cache, account }: OrderDesk, { tradingSymbol, side }: ReportedOrder) =>
  side && sideOrdersOf(cache, account.id, tradingSymbol, side);

/**
 * A stop-loss order closes a position; so does one that the program has placed as an exit. Nothing for one that an
 * earlier page has placed.
 */
export const isExitOrder = (desk: OrderDesk, order: ReportedOrder): boolean | undefined => {
  const { isOwn, isStopLoss } = readOrderTag(order.tag);
  return isOwn && (isStopLoss || sideFor(desk, order)?.day.wasExit(order));
};

/** The limit that the trader has named himself: nothing moves the order from there. */
export const ownPriceOf = (desk: OrderDesk, order: ReportedOrder): number | undefined =>
  sideFor(desk, order)?.day.ownPriceOf(order);

/** Of an exit that each account owes: when it was decided, on the page's clock. */
export const owedSince = (desk: OrderDesk, order: ReportedOrder): number | undefined =>
  sideFor(desk, order)?.day.owedSince(order.id);

/**
 * Whether what is left of an exit is sent again by whoever pays what is owed: at the primary only where the exit is followed by
 * name. Nothing where that is not known: an earlier page may have placed it.
 */
export const isRepeated = (desk: OrderDesk, order: ReportedOrder): boolean | undefined => {
  const placed = sideFor(desk, order)?.day.find(order.id);
  if (!placed) return undefined;
  const isPrimary = desk.cache.getQueryData(primaryBrokerKey)?.id === desk.account.id;
  return isPrimary ? placed.exitId !== undefined : placed.isOwed;
};

/** Whether an order that has filled is none that the placement core counts. A stop order counts once its price is passed. */
export const isOutsideTrade = (desk: OrderDesk, order: ReportedOrder): boolean => {
  const { isOwn, isStopLoss } = readOrderTag(order.tag);
  return order.tradingSymbol !== '' && (!isOwn || isStopLoss) && !sideFor(desk, order)?.day.find(order.id);
};

/** What a broker or the exchange cancels itself, it cancels as soon as it has the order. */
const CANCELLED_BY_BROKER_MS = 2000;

export const hasStood = ({ cache, account }: OrderDesk, { id }: ReportedOrder): boolean => {
  const since = memoryOf(cache, account.id).openSince.get(id);
  return since !== undefined && performance.now() - since > CANCELLED_BY_BROKER_MS;
};

/** Who has ended an order unfilled. Only what the trader cancels here is surely his own doing. */
const enderOf = (desk: OrderDesk, order: ReportedOrder): EndedBy => {
  const { id, changeId, state, reason } = order;
  if (state !== 'cancelled') return 'broker';
  const isLate = () => hasStood(desk, order) || sideFor(desk, order)?.restingIds.includes(id);
  return cancelledBy(desk.account, changeId) ?? (!reason || isLate() ? 'unknown' : 'broker');
};

/**
 * To be called once for an order that has ended unfilled: what of it is left is no longer on its way. Answers why it has failed;
 * one that the trader may have taken back has not.
 */
export const endOrder = (desk: OrderDesk, order: ReportedOrder): string | undefined => {
  const by = enderOf(desk, order);
  const placed = readOrderTag(order.tag).isOwn ? sideFor(desk, order) : undefined;
  // Of the stop orders only those whose price has been passed count.
  if (!order.stopPrice || placed?.restingIds.includes(order.id)) placed?.takeOff(order, by);
  if (by !== 'broker') return undefined;
  return order.reason || (order.state === 'rejected' ? 'Order rejected' : undefined);
};

export const after = (milliseconds: number, run: () => void): void => {
  if (milliseconds > 0) setTimeout(run, milliseconds);
  else run();
};

/** Nothing is guessed from a broker's own symbol. */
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

/** An order that counts as on its way. */
interface PreparedOrder {
  /** Waits for the brokers' answers. */
  place(): Promise<void>;
  /** For an order that is placed now, together with one that it must not stand in the way of. */
  uncount(): void;
}

const nothing: PreparedOrder = { place: async () => {}, uncount: () => {} };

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
  };
  try {
    announced = announceSocketOrder(cache, placed, account, { isThirdPartyOrder: onFamily, ...kind });
  } catch (failure) {
    fail(failure);
    return nothing;
  }
  const uncount = () => announced?.withdraw();
  const preparedAt = performance.now();
  const { day } = sideOrdersOf(cache, account.id, tradingSymbol, side);
  // Where a limit left no room for it, an exit of everything has not seen it, and has made room since.
  const isLate = () => !onFamily && !kind.isExit && day.isAllExitedSince(preparedAt);
  const place = async () => {
    // Trading on paper may have begun meanwhile, and this order is a real one.
    if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode') || isLate()) uncount();
    else await retrySocketOrder(cache, placed, deskNow().account, onFamily, announced).catch(fail);
  };
  return { place, uncount };
};
