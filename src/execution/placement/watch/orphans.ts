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
const LONGEST_WAIT_MS = 16_000;

/** Orders that wait at the broker, with nothing left to close. */
interface Orphans extends ExitedOption {
  ids: string[];
}

/** What is named, or may have to be. The next page goes on with it. */
const orphansOn = perPage(() => new Set<Orphans>());

/** Nothing while the account's orders are not streamed: what waits there may fill all the same. */
const waitingOf = (cache: QueryClient, { accountId, tradingSymbol, side }: ExitedOption) =>
  orderBookOf(cache, accountId)
    ?.waiting()
    .filter((order) => order.tradingSymbol === tradingSymbol && order.side === side);

const isForgotten = (cache: QueryClient, { accountId }: Orphans): boolean =>
  cache.getQueryData(brokerAccountsKey)?.data.every(({ id }) => id !== accountId) === true;

/** He may be away, and it may fill hours later: the notice stays until they have gone, or may close again. */
const sayUntilGone = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const { tradingSymbol, side, ids } = orphans;
  const say = createOptionNotice(orderLabel(account), tradingSymbol);
  const today = utcDay();
  const isOver = () =>
    figuresOf(cache, orphans).held > 0 || today !== utcDay() || isForgotten(cache, orphans);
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
};

const nameOrphans = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const name = async (after: number, isMeant: (order: ListedOrder) => boolean) => {
    await pause(after);
    const left = (waitingOf(cache, orphans) ?? []).filter(
      (order) => orphans.ids.includes(order.id) && isMeant(order),
    );
    if (left.length === 0) return;
    // If the broker does not answer, the page's own list counts.
    await orderBookOf(cache, account.id)?.readOpen();
    await sayUntilGone(cache, account, { ...orphans, ids: left.map(({ id }) => id) });
  };
  if (orphans.ids.length === 0) return;
  orphansOn(cache).add(orphans);
  noteChange(cache);
  await Promise.all([
    name(BOOK_DUE_MS, ({ isOwn }) => !isOwn),
    name(WITHDRAWN_BY_MS, ({ isOwn }) => isOwn === true),
  ]).finally(() => orphansOn(cache).delete(orphans));
  noteChange(cache);
};

type Held = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** The open positions of each account, as its last story had them: at first that of the last page. */
const lastHeld = perPage(() => new Map<number, readonly Held[]>());

/** A new page has no order book yet. */
const awaitBook = async (cache: QueryClient, accountId: number): Promise<void> => {
  for (let wait = LOOK_AGAIN_MS; !(await readOpenOrders(cache, accountId)); wait *= 2) {
    if (wait > LONGEST_WAIT_MS) return;
    await pause(wait);
  }
};

/** What is ordered from now on is meant to open a position. */
const nameAfter = async (cache: QueryClient, account: BrokerAccount, position: Held): Promise<void> => {
  const { tradingSymbol } = position;
  const option = { accountId: account.id, tradingSymbol, side: closingSide(position) };
  if (!waitingOf(cache, option)) await awaitBook(cache, account.id);
  const ids = (waitingOf(cache, option) ?? []).map(({ id }) => id);
  await nameOrphans(cache, account, { ...option, ids });
};

/**
 * To be called with every new story: once a position is closed, however that came, an order that was to close it would
 * open one. Of the program's own orders only those are named that the broker has not let go.
 */
export const watchOrphans = (cache: QueryClient, account: BrokerAccount): void => {
  const story = cache.getQueryData(positionsStoryKey(account.id))?.data ?? [];
  const held = story.filter(({ netQuantity }) => netQuantity !== 0);
  const symbols = new Set(held.map(({ tradingSymbol }) => tradingSymbol));
  for (const row of lastHeld(cache).get(account.id) ?? [])
    if (!symbols.has(row.tradingSymbol)) void nameAfter(cache, account, row).catch(() => {});
  lastHeld(cache).set(account.id, held);
};

/** What the last page has named may still wait at its broker, and what it still held may have been closed since. */
export const goOnWithOrphans = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  const heldOf = (rows: readonly Held[]): Held[] =>
    rows.map(({ tradingSymbol, netQuantity }) => ({ tradingSymbol, netQuantity }));
  const last = openLedger(cache, 'orphans', () => ({
    orphans: [...orphansOn(cache)],
    held: [...lastHeld(cache)].map(([id, rows]) => [id, heldOf(rows)] as const),
  }));
  const goOn = async (account: BrokerAccount, orphans: Orphans) => {
    orphansOn(cache).add(orphans);
    await awaitBook(cache, account.id);
    await nameOrphans(cache, account, orphans);
  };
  for (const account of accounts) {
    const [, held] = last?.held.find(([id]) => id === account.id) ?? [];
    const isFirst = !lastHeld(cache).has(account.id);
    if (held && isFirst) lastHeld(cache).set(account.id, held);
    for (const orphans of last?.orphans ?? [])
      if (orphans.accountId === account.id) void goOn(account, orphans);
  }
};
