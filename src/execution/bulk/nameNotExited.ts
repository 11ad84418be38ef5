import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { type BrokerAccount, netQuantityIn, takesPart } from '../../model';
import { orderLabel } from '../accounts/orderLabel';
import { netQuantity } from '../placement/decide/orderLimits';
import { takeSnapshot } from '../placement/decide/snapshot';
import { quantityOwed } from '../placement/owed/owedExits';
import { nameApart } from '../placement/tell/nameApart';
import { type ListedOrder, orderBookOf, sideOrdersOf } from '../placement/underway/accountOrders';
import { readPositionsAtLast } from '../placement/watch/occasions';
import { nameUntilGone } from '../placement/watch/orphans';
import { copiedSymbol } from '../ticket';
import { rowsToCome } from './exitWhatComes';
import { type Position, positionOf } from './positionActions';

type Choose = (rows: Position[]) => Position[];

/** Tells of orders to open these options that an exit of everything has kept from leaving: nothing is wrong there. */
export const nameCalledOff = (account: BrokerAccount, options: readonly string[]): void => {
  if (options.length === 0) return;
  const brokerId = orderLabel(account);
  const notice = `${brokerId} : its waiting orders for ${options.join(', ')} were not sent, as everything is exited.`;
  enqueueSnackbar(notice, { variant: 'info', brokerId });
};

/** Answers a function that tells whether an order rests and would open a position or enlarge one. */
const isRestingEntry = (cache: QueryClient, { id }: BrokerAccount, held: Position[]) => {
  return (order: ListedOrder): boolean =>
    netQuantityIn(held, order.tradingSymbol) * (order.side === 'BUY' ? 1 : -1) >= 0 &&
    !sideOrdersOf(cache, id, order.tradingSymbol, order.side).mayBeInFlight(order);
};

/**
 * Names the orders that rest. Answers whether one has ended that the page still took for open: it may have filled, so
 * the positions have been read until they show it.
 */
const nameRestingEntries = async (
  cache: QueryClient,
  account: BrokerAccount,
  choose: Choose,
): Promise<boolean> => {
  const book = orderBookOf(cache, account.id);
  const isResting = isRestingEntry(cache, account, rowsToCome(cache, account.id, 'entries'));
  const isMeant = ({ tradingSymbol, side }: ListedOrder) =>
    choose([positionOf(tradingSymbol, side === 'BUY' ? 1 : -1)]).length > 0;
  const known = book?.open().filter((order) => isResting(order) && isMeant(order)) ?? [];
  if (!book || known.length === 0) return false;
  for (const { tradingSymbol, side } of known)
    sideOrdersOf(cache, account.id, tradingSymbol, side).goal.noteLeftOver();
  const open = (await book.readOpen()) ?? known;
  const resting = open.filter((order) => isResting(order) && isMeant(order));
  for (const order of resting) void nameUntilGone(cache, account, order, { isEntry: true });
  const ended = known.filter(({ id }) => !open.some((order) => order.id === id));
  const areShown = ended.map(({ tradingSymbol }) => readPositionsAtLast(cache, { account, tradingSymbol }));
  return (await Promise.all(areShown)).some(Boolean);
};

/**
 * Names what a family account holds where no exit can be copied to it: the primary has nothing there, or stands on the
 * other side.
 */
const nameFamilyPositions = (
  cache: QueryClient,
  account: BrokerAccount,
  choose: Choose,
  exited: readonly Pick<Position, 'tradingSymbol' | 'netQuantity'>[],
  exitedAt: number,
): void => {
  const market = takeSnapshot(cache);
  const isExited = ({ tradingSymbol }: Position) => {
    const held = netQuantity(market, account.id, tradingSymbol);
    return exited.some((option) => option.tradingSymbol === tradingSymbol && option.netQuantity * held >= 0);
  };
  // An earlier exit that is refused there is tried again until it has closed.
  const isOwed = ({ tradingSymbol, netQuantity: held }: Position) =>
    quantityOwed(cache, account.id, tradingSymbol) >= Math.abs(held);
  const own = choose(rowsToCome(cache, account.id, 'all')).filter((row) => !isExited(row) && !isOwed(row));
  nameApart(account, own, exitedAt);
};

/**
 * After an exit that leaves nothing of what it is meant for, such as all that is sold: names the orders that rest and
 * are left alone, and what only a family account holds. `exitAgain` runs when an order has filled of which the page had
 * not heard, and is told when the exit was.
 */
export const nameNotExited = async (
  cache: QueryClient,
  primary: BrokerAccount,
  choose: Choose,
  exited: readonly Position[],
  exitAgain: (exitedAt: number) => Promise<unknown>,
): Promise<void> => {
  const exitedAt = performance.now();
  const market = takeSnapshot(cache);
  if (market.isPaperMode) return;
  const accounts = market.accounts.filter((account) => takesPart(account) && !market.stopped[account.id]);
  const haveEnded = accounts.map((account) => nameRestingEntries(cache, account, choose));
  if ((await Promise.all(haveEnded)).some(Boolean)) void exitAgain(exitedAt);
  const options = [...exited, ...rowsToCome(cache, primary.id, 'entries')];
  for (const account of accounts) {
    const copied = options.map((option) => ({
      tradingSymbol: copiedSymbol(option, account, market),
      netQuantity: option.netQuantity,
    }));
    nameFamilyPositions(cache, account, choose, copied, exitedAt);
  }
};
