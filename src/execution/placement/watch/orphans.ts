import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  brokerAccountsKey,
  netQuantityIn,
  now,
  type PositionsStoryRow,
  pause,
  perPage,
  positionsStoryKey,
  type TradingSymbol,
  utcDay,
} from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import { keptOrphans } from '../../storedKeys';
import type { OrderAtOwnPrice } from '../side/trackedOrder';
import { createOptionNotice } from '../tell/optionNotice';
import { closingSide, type ListedOrder, orderBookOf } from '../underway/accountOrders';
import { type ExitedOption, exitsOf, figuresOf, type Orphans, turnedRound } from '../underway/exitedOption';
import { noteChange, openLedger } from '../underway/ledger';
import { nameLeftOpen } from './watchExit';

/** The fill that has closed the position may not stand in the order book yet. */
const BOOK_DUE_MS = 2000;
/** The program takes its own orders back by then, if the broker lets it. */
const WITHDRAWN_BY_MS = 12_000;
const LOOK_AGAIN_MS = 1000;
/** How often the order book is read, as nobody may have told of the orders' end. */
const READ_AGAIN_MS = 15_000;

/** Orphans that are or may have to be named, each with the ids of the orders named. The next page goes on with them. */
const orphansOn = perPage(() => new Map<Orphans, Set<string>>());

/** Whether an order was to close a position that is closed by now, or a part of it. */
export const isOrphan = (cache: QueryClient, accountId: number, orderId: string): boolean =>
  [...orphansOn(cache).keys()].some(
    (orphans) => orphans.accountId === accountId && !orphans.isEntry && orphans.ids?.includes(orderId),
  );

/** By account and order: the units that were held when a part of them was closed without the order. */
const heldBesideOn = perPage(() => new Map<string, number>());

/** Whether an order was only to close: it was for no more than the position had before, however long ago that was. */
export const wasOnlyToClose = (
  cache: QueryClient,
  accountId: number,
  { id, quantity }: Pick<ListedOrder, 'id' | 'quantity'>,
): boolean => quantity <= (heldBesideOn(cache).get(`${accountId} ${id}`) ?? 0);

const noteHeldBeside = (cache: QueryClient, { accountId, ids = [], heldBefore = 0 }: Orphans): void => {
  const heldBeside = heldBesideOn(cache);
  for (const id of ids) {
    const key = `${accountId} ${id}`;
    heldBeside.set(key, Math.max(heldBefore, heldBeside.get(key) ?? 0));
  }
};

/** Nothing while the account's orders are not known: what waits there may fill all the same. */
const waitingOf = (cache: QueryClient, { accountId, tradingSymbol, side }: ExitedOption) =>
  orderBookOf(cache, accountId)
    ?.waiting()
    ?.filter((order) => order.tradingSymbol === tradingSymbol && order.side === side);

const unitsOf = (orders: readonly ListedOrder[]): number =>
  orders.reduce((sum, { unfilled }) => sum + unfilled, 0);

const filledOf = ({ quantity, unfilled }: ListedOrder): number => quantity - unfilled;

/** Units that these orders are to close. The trader's stop loss and target mean the same units: only one is to fill. */
const unitsMeant = (orders: readonly ListedOrder[]): number => {
  const stops = unitsOf(orders.filter(({ isStop }) => isStop));
  return Math.max(stops, unitsOf(orders) - stops);
};

const heldOf = (cache: QueryClient, option: ExitedOption): number =>
  Math.max(0, figuresOf(cache, option).held);

const dayOf = (cache: QueryClient, option: ExitedOption) => exitsOf(cache, option).day;

/** Whether the orders have gone with their day or their account. */
const isOver = (cache: QueryClient, orphans: Orphans): boolean =>
  utcDay(orphans.closedAt) !== utcDay() ||
  cache.getQueryData(brokerAccountsKey)?.data.every(({ id }) => id !== orphans.accountId) === true;

/** The trader's own limit orders from before the position was closed. The page may hear of them late. */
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

/**
 * For orders that were only to close a position. Answers a function that names the position that they have opened, once
 * they have filled beyond what was left to close. The trader may have cancelled a part of them.
 */
const createOpenedNotice = (
  cache: QueryClient,
  account: BrokerAccount,
  orphans: Orphans,
  found: readonly ListedOrder[],
) => {
  const toClose = heldOf(cache, orphans);
  let isNamed = false;
  return (): void => {
    const listed = orderBookOf(cache, account.id)?.ofToday() ?? [];
    const filledSince = (order: ListedOrder) =>
      filledOf(listed.find(({ id }) => id === order.id) ?? order) - filledOf(order);
    const filled = found.reduce((sum, order) => sum + filledSince(order), 0);
    const isOpened = filled > toClose || (filled > 0 && figuresOf(cache, orphans).held < 0);
    if (isNamed || !isOpened) return;
    isNamed = true;
    // So no reconcile opens the same position at the family by itself.
    exitsOf(cache, orphans).goal.noteLeftOver();
    void nameLeftOpen(cache, account, turnedRound(orphans));
  };
};

/** Shows a notice until the orders have gone, or only close: the trader may be away, and they may fill hours later. */
const sayUntilGone = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const { tradingSymbol, side, ids, isEntry } = orphans;
  const say = createOptionNotice(orderLabel(account), tradingSymbol);
  let readAt = performance.now();
  const waiting = () => waitingOf(cache, orphans)?.filter(({ id }) => ids?.includes(id));
  const found = waiting() ?? [];
  let left: readonly ListedOrder[] = found;
  // The trader has left an entry there knowingly.
  const nameOpened = isEntry ? () => {} : createOpenedNotice(cache, account, orphans, found);
  while (!isOver(cache, orphans)) {
    left = waiting() ?? left;
    const held = heldOf(cache, orphans);
    if (unitsMeant(left) <= held) break;
    const [units, advice] =
      held > 0
        ? [unitsMeant(left), `, but only ${held} are left to close. Make it smaller at your broker`]
        : [unitsOf(left), ' and may open a position. Cancel it in the order book'];
    say((list) => `${side} ${units} ${list} still waits at the broker${advice}`);
    // One of the orders has gone, perhaps filled, and the others still wait.
    if (left.length < found.length && figuresOf(cache, orphans).held < 0) nameOpened();
    await pause(LOOK_AGAIN_MS);
    if (performance.now() - readAt < READ_AGAIN_MS) continue;
    readAt = performance.now();
    void orderBookOf(cache, account.id)?.readOpen();
  }
  say(undefined);
  // The page may not know yet how much had filled of an order that the trader has cancelled.
  await orderBookOf(cache, account.id)?.readOpen();
  nameOpened();
};

/** Waits until a new page has its order book. What is ordered until then is meant to open a position. */
const awaitOrders = async (cache: QueryClient, orphans: Orphans): Promise<void> => {
  while (!waitingOf(cache, orphans) && !isOver(cache, orphans)) await pause(LOOK_AGAIN_MS);
  const { newestFirst: placed } = dayOf(cache, orphans);
  const closedAt = performance.now() - (now() - orphans.closedAt);
  const isNewer = ({ id }: ListedOrder) => placed.some((each) => each.id === id && each.begunAt > closedAt);
  orphans.ids ??= waitingOf(cache, orphans)?.flatMap((order) => (isNewer(order) ? [] : order.id));
};

/** An order that has filled just as the position was closed waits no more, so nobody else names what it has opened. */
const nameFilledAtOnce = async (
  cache: QueryClient,
  account: BrokerAccount,
  orphans: Orphans,
  his: readonly ListedOrder[],
): Promise<void> => {
  const nameOpened = createOpenedNotice(cache, account, orphans, his);
  await pause(BOOK_DUE_MS);
  const isAnyWaiting = waitingOf(cache, orphans)?.some(({ id }) => his.some((order) => order.id === id));
  if (!isAnyWaiting && figuresOf(cache, orphans).held < 0) nameOpened();
};

const nameOrphans = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  const named = orphansOn(cache).get(orphans) ?? new Set();
  const isNamed = ({ id }: ListedOrder) =>
    [...orphansOn(cache)].some(([{ accountId }, ids]) => accountId === account.id && ids.has(id));
  const name = async (after: number, isMeant: (order: ListedOrder) => boolean) => {
    await pause(after);
    const left = () => (waitingOf(cache, orphans) ?? []).filter((order) => isMeant(order) && !isNamed(order));
    const isNone = unitsMeant(left()) <= heldOf(cache, orphans) && !isAnyUnheard(cache, orphans);
    if (isOver(cache, orphans) || isNone) return;
    // If the broker does not answer, the page's own list counts.
    await orderBookOf(cache, account.id)?.readOpen();
    const ids = left().map(({ id }) => id);
    for (const id of ids) named.add(id);
    await sayUntilGone(cache, account, { ...orphans, ids });
    for (const id of ids) named.delete(id);
  };
  await awaitOrders(cache, orphans);
  noteHeldBeside(cache, orphans);
  const wasThere = ({ id }: ListedOrder) => orphans.ids?.includes(id) === true;
  const isHisOwn = (order: ListedOrder) => isHis(cache, orphans, order);
  // An order that has closed a part itself may be meant to open a position with the rest.
  const isUntouched = (order: ListedOrder) => wasThere(order) && !order.isOwn && filledOf(order) === 0;
  const his = waitingOf(cache, orphans)?.filter(isUntouched) ?? [];
  if (his.length > 0 && !orphans.isEntry && heldOf(cache, orphans) === 0)
    void nameFilledAtOnce(cache, account, orphans, his);
  await Promise.all([
    name(
      orphans.isEntry ? 0 : BOOK_DUE_MS,
      (order) => isHisOwn(order) || (wasThere(order) && (orphans.isEntry || !order.isOwn)),
    ),
    // The program goes on closing what is still held.
    name(WITHDRAWN_BY_MS, (order) => isHisOwn(order) || (wasThere(order) && heldOf(cache, orphans) === 0)),
  ]);
};

const followOrphans = async (cache: QueryClient, account: BrokerAccount, orphans: Orphans): Promise<void> => {
  orphansOn(cache).set(orphans, new Set());
  noteHeldBeside(cache, orphans);
  noteChange(cache);
  await nameOrphans(cache, account, orphans).catch(() => {});
  orphansOn(cache).delete(orphans);
  noteChange(cache);
};

type Held = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** The open positions of each account, as its last story had them: at first that of the last page. */
const lastHeld = perPage(() => new Map<number, readonly Held[]>());

/**
 * Names what waits on one side of an option, for as long as it would open a position there or enlarge one. What is
 * ordered from now on is meant to do so.
 */
export const nameUntilGone = (
  cache: QueryClient,
  account: BrokerAccount,
  { tradingSymbol, side }: Pick<ExitedOption, 'tradingSymbol' | 'side'>,
  kind: Pick<Orphans, 'isEntry' | 'heldBefore'> = {},
): Promise<void> => {
  const option = { accountId: account.id, tradingSymbol, side, withCarried: true };
  const ids = waitingOf(cache, option)?.map(({ id }) => id);
  if (ids?.length === 0 && !dayOf(cache, option).atOwnPrice) return Promise.resolve();
  return followOrphans(cache, account, { ...option, closedAt: now(), ids, ...kind });
};

/**
 * To be called with every new story. Once a position or a part of it is closed, in whatever way, an order that was to
 * close it may open a new one. The program's own orders are named only if the broker has not let them go.
 */
export const watchOrphans = (cache: QueryClient, account: BrokerAccount): void => {
  const story = cache.getQueryData(positionsStoryKey(account.id))?.data ?? [];
  const held = story.filter(({ netQuantity }) => netQuantity !== 0);
  const sizeOf = (option: TradingSymbol) => Math.abs(netQuantityIn(held, option));
  const before = lastHeld(cache).get(account.id) ?? [];
  lastHeld(cache).set(account.id, held);
  // Most rows have not changed, and stand where they stood.
  for (const [place, row] of before.entries())
    if (row !== held[place] && sizeOf(row.tradingSymbol) < Math.abs(row.netQuantity))
      void nameUntilGone(
        cache,
        account,
        { ...row, side: closingSide(row) },
        { heldBefore: Math.abs(row.netQuantity) },
      );
};

/** What the last page has named may still wait at its broker, and what it still held may have been closed since. */
export const goOnWithOrphans = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  const heldOf = (rows: readonly Held[]): Held[] =>
    rows.map(({ tradingSymbol, netQuantity }) => ({ tradingSymbol, netQuantity }));
  const last = openLedger(cache, keptOrphans, () => ({
    orphans: [...orphansOn(cache).keys()],
    heldBeside: [...heldBesideOn(cache)],
    held: [...lastHeld(cache)].map(([id, rows]) => [id, heldOf(rows)] as const),
  }));
  for (const [key, units] of last?.heldBeside ?? []) heldBesideOn(cache).set(key, units);
  for (const account of accounts) {
    const [, held] = last?.held.find(([id]) => id === account.id) ?? [];
    const isFirst = !lastHeld(cache).has(account.id);
    if (held && isFirst) lastHeld(cache).set(account.id, held);
    for (const orphans of last?.orphans ?? [])
      if (orphans.accountId === account.id) void followOrphans(cache, account, orphans);
  }
};
