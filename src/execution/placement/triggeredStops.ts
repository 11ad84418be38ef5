import type { QueryClient } from '@tanstack/react-query';
import { pause } from '../../model';
import { orderBookOf, readPositionsAnew, type Side, sideOrdersOf } from './ordersOnTheirWay';
import type { SideOrders } from './sideOrders';
import type { OpenOrder } from './trackedOrder';

/*
 * A stop order whose price has been passed may fill at any moment. It is limited to its stop price, so that it often
 * waits for the price to come back, and its fill may be heard of late: no exit may leave beside it.
 */

const LOOK_AGAIN_MS = 2000;

interface Option {
  cache: QueryClient;
  accountId: number;
  tradingSymbol: string;
  side: Side;
}

const followed = new WeakSet<SideOrders>();

/** Ends what has been filled, cancelled or not triggered after all: all that is not open at its price, twice in a row. */
const follow = async ({ cache, accountId, tradingSymbol }: Option, stops: SideOrders): Promise<void> => {
  let before: string[] = [];
  while (stops.workingStops.ids.length > 0) {
    await pause(LOOK_AGAIN_MS);
    const book = orderBookOf(cache, accountId);
    // Without a stream nobody can tell.
    if (!book) return stops.forgetWorking(stops.workingStops.ids);
    const notIn = (open: readonly OpenOrder[]) =>
      stops.workingStops.ids.filter((id) => !open.some((order) => order.id === id));
    const gone = notIn(book.open());
    const isDue = gone.some((id) => before.includes(id));
    before = gone;
    const open = isDue && (await book.readOpen());
    // In this order: what fills between the two readings is in the positions.
    if (!open || !(await readPositionsAnew(cache, accountId, tradingSymbol))) continue;
    stops.endWorking(notIn(open).map((id) => ({ id, unfilled: book.unfilledOf(id) })));
  }
};

const count = (option: Option, order: OpenOrder): void => {
  const { cache, accountId, tradingSymbol, side } = option;
  const exits = sideOrdersOf(cache, accountId, tradingSymbol, side);
  exits.addWorking({ ...order, isStop: true });
  if (followed.has(exits)) return;
  followed.add(exits);
  void follow(option, exits).finally(() => followed.delete(exits));
};

/** Counts an option's stop orders among the exits that rest, if the price has passed them. */
export const countTriggeredStops = (option: Option): void => {
  const { cache, accountId, tradingSymbol, side } = option;
  for (const order of orderBookOf(cache, accountId)?.open() ?? [])
    if (order.isStop && order.tradingSymbol === tradingSymbol && order.side === side) count(option, order);
};

/** The same for one that the broker has taken just now: the order book may not show it yet. */
export const countPlacedStop = (option: Option, id: string, quantity: number): void => {
  const isShown = orderBookOf(option.cache, option.accountId)?.unfilledOf(id) !== undefined;
  if (isShown) countTriggeredStops(option);
  else count(option, { id, quantity, unfilled: quantity });
};
