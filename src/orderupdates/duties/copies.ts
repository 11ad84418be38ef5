import { enqueueSnackbar } from 'notistack';
import { copiesItsFills } from '../../execution';
import { quoteKey, writeQuote } from '../../marketdata';
import {
  brokerAccountsKey,
  isOn,
  ORDER_TAG,
  primaryBrokerKey,
  readOrderTag,
  setting,
  userSettingsKey,
} from '../../model';
import type { CachedBooks } from './books';
import { errorNoticeOf, type OrderDesk } from './changes';
import type { Fill, FillCopy, ReportedOrder } from './format';
import { isFirstEnd, memoryOf, type StreamMemory } from './memory';
import { after, isExitOrder, prepareOrder } from './placeReported';
import { rejectionText } from './retries';

export const isPrimary = ({ cache, account }: OrderDesk): boolean =>
  cache.getQueryData(primaryBrokerKey)?.id === account.id;

/** Whether another account takes part in trading. */
export const hasFamily = ({ cache, account }: OrderDesk): boolean =>
  (cache.getQueryData(brokerAccountsKey)?.data ?? []).some(
    ({ id, copyTradeStatus }) => id !== account.id && isOn(copyTradeStatus),
  );

/**
 * Whether an order or a fill is the primary's and concerns the family accounts: one from outside the program, a
 * stop-loss order, which stands at the primary alone, or any order where the user has them copied from here.
 */
export const isForFamily = (desk: OrderDesk, copied: 'orders' | 'fills', tag: string): boolean => {
  const { copies, copiesStopOrders, ownsByPrefix } = desk.format.duties;
  if (copies !== copied || !isPrimary(desk)) return false;
  const { isOwn, isStopLoss } = readOrderTag(tag);
  const isOutside = ownsByPrefix ? !tag.startsWith(ORDER_TAG) : !isOwn;
  return isOutside || (isStopLoss && Boolean(copiesStopOrders)) || copiesItsFills(desk.account);
};

/** Gives the family accounts what the primary has traded, each quantity once. */
export class FamilyCopies {
  readonly #memory: StreamMemory;

  constructor(
    private readonly deskNow: () => OrderDesk,
    private readonly books: CachedBooks,
  ) {
    const { cache, account } = deskNow();
    this.#memory = memoryOf(cache, account.id);
  }

  copyOrder(order: ReportedOrder, { isNews, isExit }: { isNews: boolean; isExit: boolean }): void {
    const { isOwn, isStopLoss } = readOrderTag(order.tag);
    // Nobody places it again, and the family does not get it.
    if (isNews && order.state === 'rejected' && isOwn && !isStopLoss)
      enqueueSnackbar(rejectionText(order), errorNoticeOf(this.deskNow()));
    const quantity = isNews && order.state === 'filled' ? order.quantity : 0;
    this.#copy(order, { quantity, price: order.limitPrice || order.averagePrice, isExit });
  }

  copyFill({ id, row, copy }: Fill): void {
    if (!copy || this.#memory.namedFills.has(id)) return;
    const desk = this.deskNow();
    const order = desk.format.readOrder(row);
    this.#copy(order, { quantity: this.#dueOf(copy), price: copy.price, isExit: isExitOrder(desk, order) });
  }

  /** Names what the books hold and the stream has not heard of. It is not copied now: the market has moved on. */
  reportMissed(): void {
    const desk = this.deskNow();
    const missed = desk.format.duties.copies === 'fills' ? this.#missedFills(desk) : this.#missedOrders(desk);
    if (missed.length === 0 || !hasFamily(desk)) return;
    const names = missed.map(
      (each) => `${each.side} ${each.quantity} ${each.tradingSymbol || each.shownSymbol}`,
    );
    enqueueSnackbar(`${names.join(', ')}: not copied to the family accounts`, {
      ...errorNoticeOf(desk),
      key: `not-copied-${missed[0]?.id}`,
    });
  }

  #missedOrders(desk: OrderDesk): ReportedOrder[] {
    return this.books.orders.filter(
      (order) =>
        order.isCarried &&
        !order.isDoubtful &&
        order.state === 'filled' &&
        isForFamily(desk, 'orders', order.tag) &&
        isFirstEnd(this.#memory, order),
    );
  }

  /** With a missed fill goes what was waiting for it. */
  #missedFills(desk: OrderDesk): Fill[] {
    const { seenTrades, namedFills, waitingCopies, releasedOrders } = this.#memory;
    const { read, idOf } = desk.format.fills ?? {};
    return this.books.trades.flatMap((row) => {
      const id = idOf?.(row);
      const fill = id && !seenTrades.has(id) && !namedFills.has(id) ? read?.(row) : undefined;
      if (!fill?.copy || !fill.isCarried || !isForFamily(desk, 'fills', fill.tag)) return [];
      const { orderId, quantity, isDue } = fill.copy;
      const waiting = waitingCopies.get(orderId) ?? 0;
      namedFills.add(fill.id);
      waitingCopies.delete(orderId);
      if (isDue) releasedOrders.add(orderId);
      return [{ ...fill, quantity: quantity + waiting }];
    });
  }

  /** A fill that was to wait for a later one waits no more when that one has overtaken it. */
  #dueOf({ orderId, quantity, isDue }: FillCopy): number {
    const { waitingCopies, releasedOrders } = this.#memory;
    const sum = (waitingCopies.get(orderId) ?? 0) + quantity;
    if (isDue) releasedOrders.add(orderId);
    if (!releasedOrders.has(orderId)) {
      waitingCopies.set(orderId, sum);
      return 0;
    }
    waitingCopies.delete(orderId);
    return sum;
  }

  #copy(
    order: ReportedOrder,
    { quantity, price, isExit }: { quantity: number; price: number; isExit: boolean },
  ) {
    const { cache, format } = this.deskNow();
    const place = prepareOrder(this.deskNow, order, { tag: ORDER_TAG, quantity, onFamily: true, isExit });
    const delay = format.duties.copiesStopOrders
      ? setting(cache.getQueryData(userSettingsKey), 'copyDelay')
      : 0;
    after(delay, () => {
      // The primary's feed may not carry the option yet, and an order that knows no price goes out at any.
      if (!cache.getQueryData(quoteKey(order.instrumentId))) writeQuote(cache, order.instrumentId, price);
      void place();
      this.books.readLaterAfter('copy');
    });
  }
}
