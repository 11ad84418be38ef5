import { enqueueSnackbar } from 'notistack';
import { copiesItsFills } from '../../execution';
import { isOrphan, wasOnlyToClose } from '../../execution/reports';
import { debounce, quoteKey, writeQuote } from '../../marketdata';
import { beginCatchUp, isBehind } from '../../marketdata/page';
import {
  brokerAccountsKey,
  netQuantityIn,
  ORDER_TAG,
  positionsStoryKey,
  primaryBrokerKey,
  readOrderTag,
  setting,
  type TradingSymbol,
  takesPart,
  userSettingsKey,
} from '../../model';
import type { CachedBooks } from '../books/cachedBooks';
import type { BrokerRow } from '../brokerRows';
import { errorNoticeOf, type OrderDesk, orderText, tellRefusal } from './changes';
import { type Fill, type FillCopy, type ReportedOrder, wasTakenBack } from './format';
import { isFirstEnd, isOutdated, memoryOf, type StreamMemory } from './memory';
import { after, hasStood, isExitOrder, owedSince, type Placing, prepareOrder } from './placeReported';
import { rejectionText } from './retries';

/** How long after a copy the trade book is searched for missed fills: by then it has been read again. */
const LOOK_AGAIN_MS = 5000;

export const isPrimary = ({ cache, account }: OrderDesk): boolean =>
  cache.getQueryData(primaryBrokerKey)?.id === account.id;

/** Whether another account takes part in trading. */
export const hasFamily = ({ cache, account }: OrderDesk): boolean =>
  (cache.getQueryData(brokerAccountsKey)?.data ?? []).some(
    (other) => other.id !== account.id && takesPart(other),
  );

const isOutside = ({ format }: OrderDesk, tag: string): boolean =>
  format.duties.ownsByPrefix ? !tag.startsWith(ORDER_TAG) : !readOrderTag(tag).isOwn;

/**
 * Whether the family accounts copy an order or a fill of the primary: one from outside the program, a stop-loss order,
 * which stands at the primary alone, or any order if the user has chosen to copy the primary's fills.
 */
export const isForFamily = (desk: OrderDesk, copied: 'orders' | 'fills', tag: string): boolean => {
  const { copies, copiesStopOrders } = desk.format.duties;
  if (copies !== copied || !isPrimary(desk)) return false;
  const isCopiedStopLoss = copiesStopOrders && readOrderTag(tag).isStopLoss;
  return isOutside(desk, tag) || isCopiedStopLoss || copiesItsFills(desk.account);
};

/** What one event brings to the family accounts. */
interface Copy {
  quantity: number;
  price: number;
  isLate?: boolean;
  /** The part of the quantity that the cached positions do not include yet. */
  unheard(): number;
}

/** Gives the family accounts what the primary has traded, each quantity once. */
export class FamilyCopies {
  readonly #memory: StreamMemory;
  /** By option: orders that have been copied before all of their fills were known. */
  readonly #early = new Map<TradingSymbol, ReportedOrder[]>();
  readonly #lookAgain = debounce(() => this.reportMissed(), LOOK_AGAIN_MS);

  constructor(
    private readonly deskNow: () => OrderDesk,
    private readonly books: CachedBooks,
    /** Whether the day's books are still unread, so that an event may repeat one that an earlier page has answered. */
    private readonly isDayUnread: () => boolean,
  ) {
    const { cache, account } = deskNow();
    this.#memory = memoryOf(cache, account.id);
  }

  copyOrder(
    order: ReportedOrder,
    { isNews, isTold, isLate }: { isNews: boolean; isTold: boolean; isLate?: boolean },
  ): void {
    const { isOwn, isStopLoss } = readOrderTag(order.tag);
    // This order is not placed again, and the family gets no copy of it, so the user has to know.
    if (isNews && !isTold && order.state === 'rejected' && isOwn && !isStopLoss)
      tellRefusal(this.deskNow(), rejectionText(order));
    const quantity = isNews && order.state === 'filled' ? order.quantity - this.#namedPartOf(order) : 0;
    // The price that a stop order waits for is not the market's.
    const isWaitingStop = order.stopPrice > 0 && order.state !== 'filled';
    const price = isWaitingStop ? 0 : order.limitPrice || order.averagePrice;
    this.#copy(order, { quantity, price, isLate, unheard: () => this.books.unheardOf(order) });
  }

  copyFill(fill: Fill): void {
    const { id, row, quantity, copy } = fill;
    if (!copy || this.#memory.namedFills.has(id)) return;
    const { format } = this.deskNow();
    const unheard = () => (this.books.isListed(fill) ? 0 : quantity);
    const order = { ...format.readOrder(row), quantity: copy.orderQuantity };
    // Once the order has been cancelled, its fill has no later one to wait for.
    const isDue = copy.isDue || this.#memory.endedOrders.has(order.id);
    this.#copy(order, { quantity: this.#dueOf({ ...copy, isDue }), price: copy.price, unheard });
    // A trade book of whole orders lists this order only now: a part may have filled while the line was lost.
    if (copy.isDue && format.fills?.wholeOrderOf) this.#lookAgain.ask();
  }

  /**
   * Names the trades that the books list and of which the stream has not heard. They are not copied now, because the
   * market has moved on. Only a stop loss has to close the family's positions as well, however late.
   */
  reportMissed(): void {
    const desk = this.deskNow();
    if (desk.format.duties.copies === 'fills') {
      this.#name(this.#missedFills(desk));
      return;
    }
    const missed = this.#filledOrders(desk).filter((order) => isFirstEnd(this.#memory, order));
    const isStop = ({ tag }: ReportedOrder) => readOrderTag(tag).isStopLoss;
    for (const order of missed.filter(isStop)) this.copyStop(order);
    const others = missed.filter((order) => !isStop(order));
    this.#name(others.map((order) => ({ ...order, quantity: order.quantity - this.#namedPartOf(order) })));
  }

  /** Copies a stop loss that the primary's broker has carried out while the stream heard nothing. */
  copyStop(order: ReportedOrder): void {
    this.copyOrder(order, { isNews: true, isTold: false, isLate: this.#isShown(order) });
    if (readOrderTag(order.tag).shift !== undefined) this.#nameUnmoved(order);
  }

  /** The market has moved on since, so the position is not opened again at the strike to which it was to move. */
  #nameUnmoved({ id, shownSymbol }: ReportedOrder): void {
    const about = errorNoticeOf(this.deskNow());
    const notice = `${about.brokerId}: a stop loss has closed ${shownSymbol} while nobody heard of it. The strike that it was to move to has not been opened.`;
    enqueueSnackbar(notice, { ...about, persist: true, key: `not-moved-${id}` });
  }

  /**
   * Whether the primary's positions show all that its orders have traded on this side of the option. Only then do they
   * tell what it keeps.
   */
  #isShown({ tradingSymbol, side }: ReportedOrder): boolean {
    const { cache, account } = this.deskNow();
    const story = cache.getQueryData(positionsStoryKey(account.id))?.data;
    const row = story?.find((each) => each.tradingSymbol === tradingSymbol);
    const filled = this.books.orders
      .filter((order) => order.tradingSymbol === tradingSymbol && order.side === side && order.isCarried)
      .reduce((sum, { quantity, unfilled }) => sum + quantity - unfilled, 0);
    return row !== undefined && (side === 'BUY' ? row.closedBuyQuantity : row.closedSellQuantity) >= filled;
  }

  /** Whether the books list trades of which the stream has not heard. */
  get hasUnheard(): boolean {
    const desk = this.deskNow();
    return desk.format.duties.copies === 'fills'
      ? this.#listedFills(desk).some(({ row, copy }) => this.#unheardOf(desk, row, copy.quantity) > 0)
      : this.#filledOrders(desk).some(({ id }) => id && !this.#memory.filledOrders.has(id));
  }

  /** Names what an order has filled while its copy was waiting for the rest. Only that rest is copied later. */
  reportPartFill(order: ReportedOrder): void {
    const desk = this.deskNow();
    const quantity = isForFamily(desk, 'orders', order.tag)
      ? this.#takePart(order)
      : this.#takeWaiting(desk.format.fills?.read?.(order.row).copy?.orderId ?? '');
    if (quantity > 0) this.#name([{ ...order, quantity }]);
  }

  /** Names what has filled of all orders in the order book that are still open. */
  reportOpenParts(): void {
    for (const order of this.books.orders) {
      const isOpen = order.unfilled > 0 && order.state !== 'filled' && !wasTakenBack(order);
      if (isOpen && order.isCarried && !order.isDoubtful && !isOutdated(this.#memory, order))
        this.reportPartFill(order);
    }
  }

  end(): void {
    this.#lookAgain.cancel();
  }

  #name(missed: (ReportedOrder | Fill)[]): void {
    const desk = this.deskNow();
    if (missed.length === 0 || !hasFamily(desk)) return;
    const doubt = this.isDayUnread()
      ? '. The day’s orders cannot be read: it may have been copied before.'
      : '';
    const notice = `${missed.map(orderText).join(', ')}: not copied to the family accounts${doubt}`;
    enqueueSnackbar(notice, {
      ...errorNoticeOf(desk),
      key: `not-copied-${missed[0]?.id}`,
    });
  }

  #filledOrders(desk: OrderDesk): ReportedOrder[] {
    return this.books.orders.filter(
      (order) =>
        order.isCarried &&
        !order.isDoubtful &&
        order.state === 'filled' &&
        isForFamily(desk, 'orders', order.tag),
    );
  }

  #namedPartOf({ id }: ReportedOrder): number {
    return this.#memory.namedParts.get(id) ?? 0;
  }

  #takePart(order: ReportedOrder): number {
    const filled = order.quantity - order.unfilled;
    const part = filled - this.#namedPartOf(order);
    if (part > 0) this.#memory.namedParts.set(order.id, filled);
    return part;
  }

  /** The rows of the trade book that concern the family. */
  #listedFills(desk: OrderDesk): { row: BrokerRow; fill: Fill; copy: FillCopy }[] {
    return this.books.trades.flatMap((row) => {
      const fill = desk.format.fills?.read?.(row);
      const isOwed = fill?.isCarried && isForFamily(desk, 'fills', fill.tag);
      return isOwed && fill.copy ? { row, fill, copy: fill.copy } : [];
    });
  }

  /** The listed fills of which the stream has not heard. Fills that were waiting for such a fill are added to it. */
  #missedFills(desk: OrderDesk): Fill[] {
    return this.#listedFills(desk).flatMap(({ row, fill, copy }) => {
      const unheard = this.#unheardOf(desk, row, copy.quantity);
      this.#countAsNamed(desk, row);
      if (unheard <= 0) return [];
      if (copy.isDue) this.#memory.releasedOrders.add(copy.orderId);
      return [{ ...fill, quantity: unheard + this.#takeWaiting(copy.orderId) }];
    });
  }

  /** How many units in a row of the trade book the stream has not heard of and no notice has named. */
  #unheardOf({ format }: OrderDesk, row: BrokerRow, quantity: number): number {
    const { seenTrades, namedFills, heardQuantities, settledOrders } = this.#memory;
    const id = format.fills?.idOf?.(row);
    if (id) return seenTrades.has(id) || namedFills.has(id) ? 0 : quantity;
    const orderId = format.fills?.wholeOrderOf?.(row);
    if (!orderId || settledOrders.has(orderId)) return 0;
    return quantity - (heardQuantities.get(orderId) ?? 0);
  }

  #countAsNamed({ format }: OrderDesk, row: BrokerRow): void {
    const id = format.fills?.idOf?.(row);
    const orderId = format.fills?.wholeOrderOf?.(row);
    if (id) this.#memory.namedFills.add(id);
    else if (orderId) this.#memory.settledOrders.add(orderId);
  }

  #takeWaiting(orderId: string): number {
    const waiting = this.#memory.waitingCopies.get(orderId) ?? 0;
    this.#memory.waitingCopies.delete(orderId);
    return waiting;
  }

  /** How many units to copy now. A fill does not wait for a later one that has overtaken it. */
  #dueOf({ orderId, quantity, isDue }: FillCopy): number {
    const { waitingCopies, releasedOrders } = this.#memory;
    const sum = this.#takeWaiting(orderId) + quantity;
    if (isDue) releasedOrders.add(orderId);
    if (releasedOrders.has(orderId)) return sum;
    waitingCopies.set(orderId, sum);
    return 0;
  }

  #copy(order: ReportedOrder, { quantity, price, isLate, unheard }: Copy): void {
    if (quantity > 0 && this.isDayUnread()) {
      this.#name([{ ...order, quantity }]);
      this.books.readLaterAfter('copy');
      return;
    }
    const { cache, format } = this.deskNow();
    const closable = quantity > 0 ? this.#closableBefore(order, quantity, unheard()) : 0;
    const closing = this.#closingPart(order, quantity, closable);
    const exit = this.#prepare(order, {
      quantity: closing,
      isExit: true,
      isLate,
      isWhole: closable > 0 && closing >= closable,
    });
    const entry = this.#prepare(order, { quantity: quantity - closing, isExit: false });
    const delay = format.duties.copiesStopOrders
      ? setting(cache.getQueryData(userSettingsKey), 'copyDelay')
      : 0;
    const place = () => {
      // The primary's feed may not carry the option yet, and an order without a known price goes out at any price.
      if (!cache.getQueryData(quoteKey(order.instrumentId))) writeQuote(cache, order.instrumentId, price);
      // Both are on the same side: if the entry still counted, it would pass for another exit, and this one be cut.
      entry.uncount();
      void exit.place();
      void entry.place();
      this.books.readLaterAfter('copy');
    };
    // After a sleep the family, too, may hold something else by now.
    const booksRead = isBehind() ? beginCatchUp() : undefined;
    after(delay, () => (booksRead ? void booksRead.then(place) : place()));
  }

  /** How many units an order has found to close, given the orders that were copied before it. */
  #closableBefore(order: ReportedOrder, units: number, unheard: number): number {
    const copied = this.#early.get(order.tradingSymbol) ?? [];
    const early = copied.filter((other) => this.books.unheardOf(other) > 0);
    if (this.deskNow().format.duties.copies === 'orders')
      this.#early.set(order.tradingSymbol, [...early, order]);
    return this.books.closableBefore(order, units, unheard, { owedOf: this.#owedOf, early });
  }

  /** How much of an order's fills still has to be copied, because its event is late or more fills are to come. */
  readonly #owedOf = (listed: ReportedOrder, filled: number): number => {
    const desk = this.deskNow();
    const { copies } = desk.format.duties;
    const { filledOrders, endedOrders, waitingCopies } = this.#memory;
    if (copies === 'fills') {
      const { copy } = desk.format.fills?.read?.(listed.row) ?? {};
      const isUnheard = this.#unheardOf(desk, listed.row, 1) > 0;
      // The trade book may list only the first of the fills that wait.
      const waiting = waitingCopies.get(copy?.orderId ?? '') ?? 0;
      return isForFamily(desk, copies, listed.tag) ? Math.max(waiting, isUnheard ? filled : 0) : 0;
    }
    if (filledOrders.has(listed.id) || endedOrders.has(listed.id)) return 0;
    // Not every trade book tells the tags.
    const order = this.books.orders.find(({ id }) => id === listed.id) ?? listed;
    const isOwed = !order.isDoubtful && !wasTakenBack(order) && isForFamily(desk, 'orders', order.tag);
    return isOwed ? Math.max(0, filled - this.#namedPartOf(order)) : 0;
  };

  /**
   * How much of an order is copied as an exit. An order that this page has not sent closes what was held, and opens a
   * position with the rest. But the family opens nothing by an order that was to close what is closed by now: a stop
   * order, or any other that has found nothing left to close.
   */
  #closingPart(order: ReportedOrder, quantity: number, closable: number): number {
    const desk = this.deskNow();
    const { cache, account } = desk;
    const isForeign = isOutside(desk, order.tag);
    // If an order that turns a position round is copied in parts, the first closes it, and the others open.
    const isTooLate = isForeign && closable === 0 && quantity === order.quantity;
    if (isTooLate && isOrphan(cache, account.id, order.id)) return quantity;
    if (isForeign && wasOnlyToClose(cache, account.id, order)) return quantity;
    if (isTooLate && this.#wasOvertaken(order)) return quantity;
    const isExit = isForeign ? undefined : isExitOrder(desk, order);
    if (isExit === undefined) return Math.min(closable, quantity);
    return isExit ? quantity : 0;
  }

  /** Whether the order waited to close what another has closed at the same moment, and the story still shows. */
  #wasOvertaken(order: ReportedOrder): boolean {
    const desk = this.deskNow();
    const story = desk.cache.getQueryData(positionsStoryKey(desk.account.id))?.data;
    const held = netQuantityIn(story, order.tradingSymbol);
    return (order.side === 'BUY' ? held < 0 : held > 0) && (this.#isStop(order) || hasStood(desk, order));
  }

  #isStop({ id, stopPrice }: ReportedOrder): boolean {
    return stopPrice > 0 || this.#memory.stopOrders.has(id);
  }

  #prepare(order: ReportedOrder, part: Pick<Placing, 'quantity' | 'isExit' | 'isWhole' | 'isLate'>) {
    const desk = this.deskNow();
    const kind = { isOutside: isOutside(desk, order.tag), owedSince: owedSince(desk, order), onFamily: true };
    return prepareOrder(this.deskNow, order, { tag: ORDER_TAG, ...kind, ...part });
  }
}
