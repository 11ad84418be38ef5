import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type PositionsStoryRow,
  pause,
  perPage,
  positionsStoryKey,
  utcDay,
} from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import { createOptionNotice } from '../tell/optionNotice';
import { closingSide, type ListedOrder, orderBookOf, readOpenOrders } from '../underway/accountOrders';
import { type ExitedOption, figuresOf } from '../underway/exitedOption';
import { noteChange, openLedger } from '../underway/ledger';

/** The fill that has closed the position may not stand in the order book yet. */
const BOOK_DUE_MS = 2000;
/** The program takes its own orders back by then, if the broker lets it. */
const WITHDRAWN_BY_MS = 12_000;
const LOOK_AGAIN_MS = 1000;
const READ_AGAIN_MS = 5000;

/** Orders that wait at the broker, with nothing left to close. */
interface Orphans extends ExitedOption {
  ids: string[];
}

/** What is named. The next page goes on with it. */
const namedOn = perPage(() => new Set<Orphans>());

/** Nothing while the account's orders are not streamed: what waits there may fill all the same. */
const waitingOf = (cache: QueryClient, { accountId, tradingSymbol, side }: ExitedOption) =>
  orderBookOf(cache, accountId)
    ?.waiting()
    .filter((order) => order.tradingSymbol === tradingSymbol && order.side === side);

const isForgotten = (cache: QueryClient, { accountId }: Orphans): boolean =>
  cache.getQueryData(brokerAccountsKey)?.data.every(({ id }) => id !== accountId) === true;

/** He may be away, and it may fill hours later: the notice stays until they have gone, or may close again. */
const nameUntilGone = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const { tradingSymbol, side, ids } = orphans;
  const say = createOptionNotice(orderLabel(account), tradingSymbol);
  const today = utcDay();
  const isOver = () =>
    figuresOf(cache, orphans).held > 0 || today !== utcDay() || isForgotten(cache, orphans);
  namedOn(cache).add(orphans);
  noteChange(cache);
  while (!isOver()) {
    const left = waitingOf(cache, orphans)?.filter(({ id }) => ids.includes(id));
    if (left?.length === 0) break;
    const units = left?.reduce((sum, { unfilled }) => sum + unfilled, 0);
    if (units)
      say(
        (list) =>
          `${side} ${units} ${list} still waits at the broker and may open a position. Cancel it in the order book`,
      );
    await pause(LOOK_AGAIN_MS);
  }
  say(undefined);
  namedOn(cache).delete(orphans);
  noteChange(cache);
};

const nameOrphans = async (
  cache: QueryClient,
  account: BrokerAccount,
  position: PositionsStoryRow,
): Promise<void> => {
  const { tradingSymbol } = position;
  const option = { accountId: account.id, tradingSymbol, side: closingSide(position) };
  // What is ordered from now on is meant to open a position.
  const known = (waitingOf(cache, option) ?? []).map(({ id }) => id);
  const name = async (after: number, isMeant: (order: ListedOrder) => boolean) => {
    await pause(after);
    const left = (waitingOf(cache, option) ?? []).filter(
      (order) => known.includes(order.id) && isMeant(order),
    );
    if (left.length === 0) return;
    // If the broker does not answer, the page's own list counts.
    await orderBookOf(cache, account.id)?.readOpen();
    await nameUntilGone(cache, account, { ...option, ids: left.map(({ id }) => id) });
  };
  if (known.length === 0) return;
  await Promise.all([
    name(BOOK_DUE_MS, ({ isOwn }) => !isOwn),
    name(WITHDRAWN_BY_MS, ({ isOwn }) => isOwn === true),
  ]);
};

/** What the last page has named may still wait at its broker. */
export const goOnWithOrphans = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  const goOn = async (orphans: Orphans) => {
    const account = accounts.find(({ id }) => id === orphans.accountId);
    if (!account) return;
    namedOn(cache).add(orphans);
    // Until the books are there nobody knows of it.
    while (!(await readOpenOrders(cache, account.id))) await pause(READ_AGAIN_MS);
    await nameUntilGone(cache, account, orphans);
  };
  for (const orphans of openLedger(cache, 'orphans', () => [...namedOn(cache)]) ?? []) void goOn(orphans);
};

/** The open positions of each account, as its last story had them. */
const lastHeld = new WeakMap<QueryClient, Map<number, PositionsStoryRow[]>>();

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
