import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, type PositionsStoryRow, pause, positionsStoryKey } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import { createOptionNotice } from '../tell/optionNotice';
import { type ListedOrder, orderBookOf } from '../underway/accountOrders';

/** The fill that has closed the position may not stand in the order book yet. */
const BOOK_DUE_MS = 2000;
/** The program takes its own orders back by then, if the broker lets it. */
const WITHDRAWN_BY_MS = 12_000;
const LOOK_AGAIN_MS = 1000;

/** The open positions of each account, as its last story had them. */
const lastHeld = new WeakMap<QueryClient, Map<number, PositionsStoryRow[]>>();

const nameOrphans = async (
  cache: QueryClient,
  account: BrokerAccount,
  { tradingSymbol, netQuantity }: PositionsStoryRow,
): Promise<void> => {
  const side = netQuantity > 0 ? 'SELL' : 'BUY';
  const waiting = () =>
    orderBookOf(cache, account.id)
      ?.waiting()
      .filter((order) => order.tradingSymbol === tradingSymbol && order.side === side) ?? [];
  // What is ordered from now on is meant to open a position.
  const known = waiting().map(({ id }) => id);
  const name = async (after: number, isMeant: (order: ListedOrder) => boolean) => {
    await pause(after);
    const left = () => waiting().filter((order) => known.includes(order.id) && isMeant(order));
    if (left().length === 0) return;
    // If the broker does not answer, the page's own list counts.
    await orderBookOf(cache, account.id)?.readOpen();
    const isFlat = () => {
      const story = cache.getQueryData(positionsStoryKey(account.id))?.data;
      return !story?.find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity;
    };
    // He may be away, and it may fill hours later.
    const say = createOptionNotice(orderLabel(account), tradingSymbol);
    const words = `${side} ${left().reduce((sum, { unfilled }) => sum + unfilled, 0)}`;
    while (left().length > 0 && isFlat()) {
      say(
        (list) =>
          `${words} ${list} still waits at the broker and may open a position. Cancel it in the order book`,
      );
      await pause(LOOK_AGAIN_MS);
    }
    say(undefined);
  };
  if (known.length === 0) return;
  await Promise.all([
    name(BOOK_DUE_MS, ({ isOwn }) => !isOwn),
    name(WITHDRAWN_BY_MS, ({ isOwn }) => isOwn === true),
  ]);
};

/**
 * To be called with every new story: once a position is closed, however that came, an order that was to close it would
 * open one. Of the program's own orders only those are named that the broker has not let go.
 */
export const watchOrphans = (cache: QueryClient, account: BrokerAccount): void => {
  const accounts = lastHeld.get(cache) ?? new Map<number, PositionsStoryRow[]>();
  const story = cache.getQueryData(positionsStoryKey(account.id))?.data ?? [];
  const held = story.filter(({ netQuantity }) => netQuantity !== 0);
  const symbols = new Set(held.map(({ tradingSymbol }) => tradingSymbol));
  for (const row of accounts.get(account.id) ?? [])
    if (!symbols.has(row.tradingSymbol)) void nameOrphans(cache, account, row).catch(() => {});
  lastHeld.set(cache, accounts.set(account.id, held));
};
