import type { QueryClient } from '@tanstack/react-query';
import { pause } from '../../../model';
import { isStopPassed } from '../../ticket';
import type { SideOrders } from '../side/sideOrders';
import type { OpenOrder } from '../side/trackedOrder';
import { type ListedOrder, orderBookOf, readPositionsAnew } from './accountOrders';
import { type ExitedOption, exitsOf, figuresOf } from './exitedOption';

/*
 * A stop order whose price has been passed may fill at any moment. It is limited to its stop price, so that it often
 * waits for the price to come back, and its fill may be heard of late: no exit may leave beside it.
 */

const LOOK_AGAIN_MS = 2000;

interface Option extends ExitedOption {
  cache: QueryClient;
}

const followed = new WeakSet<SideOrders>();

/**
 * Ends the stop orders that have filled, were cancelled or have not been triggered after all: all that two looks in a
 * row do not find open with their price passed.
 */
const follow = async ({ cache, accountId, tradingSymbol }: Option, stops: SideOrders): Promise<void> => {
  let before: string[] = [];
  while (stops.restingStops.ids.length > 0) {
    await pause(LOOK_AGAIN_MS);
    const book = orderBookOf(cache, accountId);
    // Without the account's stream nobody can tell what has become of them.
    if (!book) return stops.forgetResting(stops.restingStops.ids);
    const notIn = (open: readonly OpenOrder[]) =>
      stops.restingStops.ids.filter((id) => !open.some((order) => order.isStop && order.id === id));
    const gone = notIn(book.open());
    const isDue = gone.some((id) => before.includes(id));
    before = gone;
    const open = isDue && (await book.readOpen());
    // The order book is read first, so that what fills between the two readings is in the positions.
    if (!open || !(await readPositionsAnew(cache, accountId, tradingSymbol))) continue;
    stops.endResting(notIn(open).map((id) => ({ id, unfilled: book.unfilledOf(id) })));
  }
};

const count = (option: Option, order: OpenOrder): void => {
  const exits = exitsOf(option.cache, option);
  exits.addResting({ ...order, isStop: true });
  if (followed.has(exits)) return;
  followed.add(exits);
  void follow(option, exits).finally(() => followed.delete(exits));
};

/** A stop order that the broker has taken. */
interface PlacedStop {
  id: string;
  quantity: number;
  /** Whether the last price has passed the stop price. */
  isPassed: () => boolean;
}

/** Stop orders that the order book has not shown yet, and whose price was not passed at the last look. */
const unshownStops = new WeakMap<SideOrders, PlacedStop[]>();

const countUnshown = (option: Option): void => {
  const exits = exitsOf(option.cache, option);
  const book = orderBookOf(option.cache, option.accountId);
  const unshown = (unshownStops.get(exits) ?? []).filter(({ id }) => book?.unfilledOf(id) === undefined);
  const passed = unshown.filter(({ isPassed }) => isPassed());
  unshownStops.set(
    exits,
    unshown.filter((stop) => !passed.includes(stop)),
  );
  for (const { id, quantity } of passed) count(option, { id, quantity, unfilled: quantity });
};

/** Counts an option's stop orders among the exits that rest, if the price has passed them. */
export const countTriggeredStops = (option: Option): void => {
  const { cache, accountId, tradingSymbol, side } = option;
  for (const order of orderBookOf(cache, accountId)?.open() ?? [])
    if (order.isStop && order.tradingSymbol === tradingSymbol && order.side === side) count(option, order);
  countUnshown(option);
};

/** Counts a stop order just taken by the broker, if its price is passed. The order book may show it only later. */
export const countPlacedStop = (option: Option, stop: PlacedStop): void => {
  const exits = exitsOf(option.cache, option);
  unshownStops.set(exits, [...(unshownStops.get(exits) ?? []), stop]);
  countTriggeredStops(option);
};

/** Whether an order's price is reached when the market trades at this price. */
const isReached = ({ side, isStop, stopPrice = 0, limitPrice = 0 }: ListedOrder, price: number): boolean => {
  if (isStop) return isStopPassed({ side, stopPrice }, price);
  return limitPrice > 0 && (side === 'BUY' ? price <= limitPrice : price >= limitPrice);
};

/** Counts the trader's own orders, also limit orders, as resting exits once the market has traded at their price. */
export const countReachedOrders = (option: Option, price: number): void => {
  const { cache, accountId, tradingSymbol, side } = option;
  // Where nothing is held, the trader's orders are meant to open a position.
  if (price <= 0 || figuresOf(cache, option).held <= 0) return;
  const isMeant = (order: ListedOrder) =>
    order.tradingSymbol === tradingSymbol && order.side === side && !order.isOwn && isReached(order, price);
  for (const order of orderBookOf(cache, accountId)?.waiting()?.filter(isMeant) ?? []) count(option, order);
};
