import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, pause, within } from '../../../model';
import { tellUntilClosed } from '../../../ui/page';
import { copiesItsFills } from '../../accounts/copiesItsFills';
import { orderLabel } from '../../accounts/orderLabel';
import { stories } from '../../accounts/stories';
import { keptOpen } from '../../storedKeys';
import { isOwedAt } from '../owed/owedExits';
import { SALE_PATIENCE_MS } from '../side/sideOrders';
import { type OrderLeft, openOrdersOf, orderBookOf, sideOrdersOf } from '../underway/accountOrders';
import { exitsOf, figuresOf } from '../underway/exitedOption';
import { isSent, ordersOfLastPage } from '../underway/ordersOfLastPage';
import { goOnNaming } from './heldAlone';
import { goOnWithOrphans } from './orphans';
import { followExitLeft, nameStillOpen } from './watchExit';

const LOOK_AGAIN_MS = 500;
const TOGETHER_MS = 20_000;

/** Slices of one order are one for the trader. */
const textsOf = (orders: readonly OrderLeft[]): string[] => {
  const units = new Map<string, number>();
  const keyOf = ({ side, tradingSymbol, purpose }: OrderLeft) =>
    `${side} # ${tradingSymbol}${purpose ? ` (${purpose})` : ''}`;
  for (const order of orders) units.set(keyOf(order), (units.get(keyOf(order)) ?? 0) + order.open);
  return [...units].map(([text, sum]) => text.replace('#', String(sum)));
};

const name = (what: string, orders: readonly OrderLeft[], accounts: readonly BrokerAccount[]): void => {
  const texts = accounts.flatMap((account) => {
    const own = textsOf(orders.filter(({ accountId }) => accountId === account.id));
    return own.length > 0 ? `${orderLabel(account)}: ${own.join(', ')}` : [];
  });
  // One notice for all accounts: standing notices take the places of those that wait.
  if (texts.length > 0) tellUntilClosed(`${what} ${texts.join('; ')}`, 'error');
};

/** Whether an order has come to nothing, once nothing is on its way. An entry may wait at the broker for its price. */
const isMissing = async (cache: QueryClient, order: OrderLeft): Promise<boolean> => {
  const { accountId, tradingSymbol, side, isExit } = order;
  const orders = sideOrdersOf(cache, accountId, tradingSymbol, side);
  while (!stories.read(cache, accountId) || orders.inFlight() > 0) await pause(LOOK_AGAIN_MS);
  // The positions may be behind the order book.
  const unfilled = order.id && orderBookOf(cache, accountId)?.unfilledOf(order.id);
  if (unfilled === 0 || orders.handover.hasFilled) return false;
  if (isExit) return figuresOf(cache, { ...order, withCarried: true }).held > 0;
  return !openOrdersOf(cache, accountId).some(
    (open) => open.tradingSymbol === tradingSymbol && open.side === side,
  );
};

/**
 * Whether a price rule's sale has come to nothing: its exit has filled between the two pages. Where the exit still waits at
 * the broker, the sale follows its fill on this page as well.
 */
const isUnsold = async (cache: QueryClient, { follows = '', ...sale }: OrderLeft): Promise<boolean> => {
  const since = performance.now();
  const exit = { accountId: sale.accountId, tradingSymbol: follows, side: 'BUY' } as const;
  const exits = exitsOf(cache, exit);
  while (!stories.read(cache, sale.accountId) || exits.inFlight() > 0) await pause(LOOK_AGAIN_MS);
  await pause(SALE_PATIENCE_MS);
  const isSold = exitsOf(cache, sale).day.enteredSince(since) > 0;
  return !isSold && exits.resting() === 0 && figuresOf(cache, exit).held <= 0;
};

type Judge = (cache: QueryClient, order: OrderLeft) => Promise<boolean>;

/** Tells of all that are meant at once, but one account whose positions cannot be read holds back no others for long. */
const tellThoseThat = async (
  isMeant: Judge,
  cache: QueryClient,
  orders: readonly OrderLeft[],
  tell: (meant: readonly OrderLeft[]) => void,
): Promise<void> => {
  const meant: OrderLeft[] = [];
  const judging = orders.map(async (order) => {
    if (await isMeant(cache, order)) meant.push(order);
  });
  const judged = Promise.all(judging);
  await within(TOGETHER_MS, judged).catch(() => {});
  tell(meant.splice(0));
  await judged;
  tell(meant.splice(0));
};

const NOT_SENT = 'These orders were not sent before the reload. Please check the positions.';
const NOT_FILLED =
  'These orders were sent before the reload and have not filled. Please check the order book.';

/**
 * Says what has become of the orders that the last page has not seen to their end. The accounts' debts are followed in
 * their own way, and the trader is asked about a safe exit.
 */
export const followOrdersLeft = async (
  cache: QueryClient,
  accounts: readonly BrokerAccount[],
): Promise<void> => {
  nameStillOpen(cache, accounts, keptOpen);
  goOnNaming(cache);
  goOnWithOrphans(cache, accounts);
  const ids = accounts.map(({ id }) => id);
  const isOwed = ({ isExit, accountId, tradingSymbol }: OrderLeft) =>
    isExit && isOwedAt(cache, accountId, tradingSymbol);
  const all = ordersOfLastPage(cache, ids);
  const keyOf = ({ accountId, tradingSymbol, side }: OrderLeft) => `${accountId} ${tradingSymbol} ${side}`;
  const exits = new Map(all.filter(({ isExit }) => isExit).map((order) => [keyOf(order), order]));
  for (const order of exits.values())
    void followExitLeft(cache, accounts.find(({ id }) => id === order.accountId)!, order);
  const left = all.filter((order) => !order.isSafeExit && !isOwed(order));
  const sent = left.filter(isSent);
  const unsent = left.filter((order) => !isSent(order));
  const sales = unsent.filter(({ follows }) => follows);
  const others = unsent.filter(({ follows }) => !follows);
  name(NOT_SENT, others, accounts);
  void tellThoseThat(isUnsold, cache, sales, (unsold) => name(NOT_SENT, unsold, accounts));
  const primary = accounts.find(({ role }) => role === 'primary');
  const copied = sent.filter(({ isExit, accountId }) => isExit && accountId === primary?.id);
  if (copiesItsFills(primary))
    name('The family may not have copied these exits. Please check the positions.', copied, accounts);
  await tellThoseThat(isMissing, cache, sent, (missing) => name(NOT_FILLED, missing, accounts));
};
