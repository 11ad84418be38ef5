import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  brokerAccountsKey,
  now,
  type PositionsStoryRow,
  pause,
  perPage,
  positionsStoryKey,
  utcDay,
} from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import { keptOrphans } from '../../storedKeys';
import { createOptionNotice } from '../tell/optionNotice';
import { closingSide, type ListedOrder, orderBookOf } from '../underway/accountOrders';
import { type ExitedOption, exitsOf, figuresOf, type Orphans } from '../underway/exitedOption';
import { noteChange, openLedger } from '../underway/ledger';
import type { OrderAtOwnPrice } from '../underway/trackedOrder';

/** The fill that has closed the position may not stand in the order book yet. */
const BOOK_DUE_MS = 2000;
/** The program takes its own orders back by then, if the broker lets it. */
const WITHDRAWN_BY_MS = 12_000;
const LOOK_AGAIN_MS = 1000;
/** Nobody may have told of their end. */
const READ_AGAIN_MS = 15_000;

/** What is named, or may have to be. The next page goes on with it. */
const orphansOn = perPage(() => new Set<Orphans>());

/** Nothing while the account's orders are not known: what waits there may fill all the same. */
const waitingOf = (cache: QueryClient, { accountId, tradingSymbol, side }: ExitedOption) =>
  orderBookOf(cache, accountId)
    ?.waiting()
    ?.filter((order) => order.tradingSymbol === tradingSymbol && order.side === side);

const dayOf = (cache: QueryClient, option: ExitedOption) => exitsOf(cache, option).day;

/** Whether they have gone with their day or their account, or may close again. */
const isOver = (cache: QueryClient, orphans: Orphans): boolean =>
  figuresOf(cache, orphans).held > 0 ||
  utcDay(orphans.closedAt) !== utcDay() ||
  cache.getQueryData(brokerAccountsKey)?.data.every(({ id }) => id !== orphans.accountId) === true;

/** His own limit orders from before the position was closed. The page may hear of them late. */
const hisOrders = (cache: QueryClient, orphans: Orphans): OrderAtOwnPrice[] =>
  (dayOf(cache, orphans).atOwnPrice ?? []).filter(({ at }) => at <= orphans.closedAt);

const isAnyUnheard = (cache: QueryClient, orphans: Orphans): boolean => {
  const book = orderBookOf(cache, orphans.accountId);
  return hisOrders(cache, orphans).some(({ id }) => !id || book?.unfilledOf(id) === undefined);
};

const isHis = (cache: QueryClient, orphans: Orphans, listed: ListedOrder): boolean =>
  hisOrders(cache, orphans).some(({ id, quantity }) =>
    // Some answers never name an order: then one of its size stands for it.
    id ? id === listed.id : quantity === listed.quantity && !dayOf(cache, orphans).hasPlaced(listed.id),
  );

/** He may be away, and it may fill hours later: the notice stays until they have gone, or may close again. */
const sayUntilGone = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const { tradingSymbol, side, ids } = orphans;
  const say = createOptionNotice(orderLabel(account), tradingSymbol);
  let readAt = performance.now();
  while (!isOver(cache, orphans)) {
    const left = waitingOf(cache, orphans)?.filter(({ id }) => ids?.includes(id));
    if (left?.length === 0) break;
    const units = left?.reduce((sum, { unfilled }) => sum + unfilled, 0);
    if (units)
      say(
        (list) =>
          `${side} ${units} ${list} still waits at the broker and may open a position. Cancel it in the order book`,
      );
    await pause(LOOK_AGAIN_MS);
    if (performance.now() - readAt < READ_AGAIN_MS) continue;
    readAt = performance.now();
    void orderBookOf(cache, account.id)?.readOpen();
  }
  say(undefined);
};

/** A new page has no order book yet. What is ordered until it has come is meant to open a position. */
const awaitOrders = async (cache: QueryClient, orphans: Orphans): Promise<void> => {
  while (!waitingOf(cache, orphans) && !isOver(cache, orphans)) await pause(LOOK_AGAIN_MS);
  const { newestFirst: placed } = dayOf(cache, orphans);
  const closedAt = performance.now() - (now() - orphans.closedAt);
  const isNewer = ({ id }: ListedOrder) => placed.some((each) => each.id === id && each.begunAt > closedAt);
  orphans.ids ??= waitingOf(cache, orphans)?.flatMap((order) => (isNewer(order) ? [] : order.id));
};

const nameOrphans = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const named: string[] = [];
  const name = async (after: number, isMeant: (order: ListedOrder) => boolean) => {
    await pause(after);
    const left = () =>
      (waitingOf(cache, orphans) ?? []).filter((order) => isMeant(order) && !named.includes(order.id));
    if (isOver(cache, orphans) || (left().length === 0 && !isAnyUnheard(cache, orphans))) return;
    // If the broker does not answer, the page's own list counts.
    await orderBookOf(cache, account.id)?.readOpen();
    const ids = left().map(({ id }) => id);
    named.push(...ids);
    if (ids.length > 0) await sayUntilGone(cache, account, { ...orphans, ids });
  };
  await awaitOrders(cache, orphans);
  const wasThere = ({ id }: ListedOrder) => orphans.ids?.includes(id) === true;
  const isHisOwn = (order: ListedOrder) => isHis(cache, orphans, order);
  await Promise.all([
    name(BOOK_DUE_MS, (order) => isHisOwn(order) || (wasThere(order) && !order.isOwn)),
    name(WITHDRAWN_BY_MS, (order) => isHisOwn(order) || wasThere(order)),
  ]);
};

const followOrphans = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  orphansOn(cache).add(orphans);
  noteChange(cache);
  await nameOrphans(cache, account, orphans).catch(() => {});
  orphansOn(cache).delete(orphans);
  noteChange(cache);
};

type Held = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** The open positions of each account, as its last story had them: at first that of the last page. */
const lastHeld = perPage(() => new Map<number, readonly Held[]>());

/** What is ordered from now on is meant to open a position. */
const followClosed = (cache: QueryClient, account: BrokerAccount, position: Held): Promise<void> => {
  const { tradingSymbol } = position;
  const option = { accountId: account.id, tradingSymbol, side: closingSide(position) };
  const ids = waitingOf(cache, option)?.map(({ id }) => id);
  return followOrphans(cache, account, { ...option, closedAt: now(), ids });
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
    if (!symbols.has(row.tradingSymbol)) void followClosed(cache, account, row);
  lastHeld(cache).set(account.id, held);
};

/** What the last page has named may still wait at its broker, and what it still held may have been closed since. */
export const goOnWithOrphans = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  const heldOf = (rows: readonly Held[]): Held[] =>
    rows.map(({ tradingSymbol, netQuantity }) => ({ tradingSymbol, netQuantity }));
  const last = openLedger(cache, keptOrphans, () => ({
    orphans: [...orphansOn(cache)],
    held: [...lastHeld(cache)].map(([id, rows]) => [id, heldOf(rows)] as const),
  }));
  for (const account of accounts) {
    const [, held] = last?.held.find(([id]) => id === account.id) ?? [];
    const isFirst = !lastHeld(cache).has(account.id);
    if (held && isFirst) lastHeld(cache).set(account.id, held);
    for (const orphans of last?.orphans ?? [])
      if (orphans.accountId === account.id) void followOrphans(cache, account, orphans);
  }
};
