import type { QueryClient } from '@tanstack/react-query';
import { multiplierOf, type OrderLeg, symbolAtPrimary } from '../../execution';
import {
  type ListedOrder,
  orderBookOf,
  quantityOwed,
  quantityResting,
  sideOrdersOf,
} from '../../execution/underway';
import { type BrokerAccount, primaryBrokerKey, readSymbol, type TradingSymbol } from '../../model';

/** The program's orders that wait at an account's broker. */
export interface RestingOrders {
  own: ListedOrder[];
  /** Whether the page's order book is the broker's own answer of this moment. */
  isRead: boolean;
}

export const readRestingOrders = async (cache: QueryClient, accountId: number): Promise<RestingOrders> => {
  const book = orderBookOf(cache, accountId);
  const answer = await book?.readOpen();
  // Not every broker's book tells who has placed an order.
  const isPlacedHere = ({ id, side, tradingSymbol }: ListedOrder) =>
    sideOrdersOf(cache, accountId, tradingSymbol, side).day.hasPlaced(id);
  const own = (answer ?? book?.open() ?? []).filter((order) => order.isOwn || isPlacedHere(order));
  return { own, isRead: answer !== undefined };
};

const unitsOf = (orders: readonly ListedOrder[], side: OrderLeg['action'], tradingSymbol: TradingSymbol) =>
  orders
    .filter((order) => order.side === side && order.tradingSymbol === tradingSymbol)
    .reduce((sum, { unfilled }) => sum + unfilled, 0);

/** Whether an order may still fill at the account, or at the primary, from where its fill would be copied. */
export const hasOpenOrders = (cache: QueryClient, accountId: number): boolean =>
  [accountId, cache.getQueryData(primaryBrokerKey)?.id].some(
    (id) => id !== undefined && orderBookOf(cache, id)?.open().length,
  );

/** The account's orders that still wait and, once they fill, do the same as these corrections. */
export const waitingCopies = (
  cache: QueryClient,
  accountId: number,
  corrections: readonly OrderLeg[],
): string[] => {
  const isCopy = ({ side, tradingSymbol }: ListedOrder) =>
    corrections.some((leg) => leg.action === side && leg.tradingSymbol === tradingSymbol);
  const copies = orderBookOf(cache, accountId)?.open().filter(isCopy) ?? [];
  return copies.map(({ side, unfilled, tradingSymbol }) => `${side} ${unfilled} ${tradingSymbol}`);
};

const opposite = { BUY: 'SELL', SELL: 'BUY' } as const;

/**
 * Whether an exit that rests at the account or at the primary is closing what the correction would open. The page may
 * count an exit whose end it has not heard of, so the broker's order book decides where it has been read.
 */
export const isBeingClosed = (
  cache: QueryClient,
  { action, tradingSymbol }: OrderLeg,
  { account, primaryId }: { account: BrokerAccount; primaryId: number },
  resting: ReadonlyMap<number, RestingOrders>,
): boolean => {
  const side = opposite[action];
  const isClosing = (accountId: number, option: TradingSymbol) => {
    const { own = [], isRead } = resting.get(accountId) ?? {};
    const mayBeOpen = !isRead || unitsOf(own, side, option) > 0;
    return mayBeOpen && quantityResting(cache, accountId, option, side) > 0;
  };
  return (
    isClosing(account.id, tradingSymbol) || isClosing(primaryId, symbolAtPrimary(account, tradingSymbol))
  );
};

/**
 * How much of a correction the primary itself still has to close, in the account's units. The account has closed these
 * units already, and the correction would open them again. An exit that is not sent for now does not count: that of a
 * target whose price has gone back, for example, may be kept all day.
 */
export const owedByPrimary = (
  cache: QueryClient,
  { action, tradingSymbol }: OrderLeg,
  { account, primaryId }: { account: BrokerAccount; primaryId: number },
): number => {
  const isMeant = ({ side, waitsFor }: { side: OrderLeg['action']; waitsFor?: string }) =>
    side === opposite[action] && !waitsFor;
  const owed = quantityOwed(cache, primaryId, symbolAtPrimary(account, tradingSymbol), isMeant);
  return owed * multiplierOf(account, readSymbol(tradingSymbol).underlying);
};

/**
 * How many units of a correction may still be filled by orders that rest at the account. Orders that rest at the
 * primary as well do not count, since the two are copies of each other.
 */
export const restingBeside = (
  { action, tradingSymbol }: OrderLeg,
  account: BrokerAccount,
  atAccount: readonly ListedOrder[],
  atPrimary: readonly ListedOrder[],
): number => {
  const ofPrimary = unitsOf(atPrimary, action, symbolAtPrimary(account, tradingSymbol));
  const { underlying } = readSymbol(tradingSymbol);
  return Math.max(
    0,
    unitsOf(atAccount, action, tradingSymbol) - ofPrimary * multiplierOf(account, underlying),
  );
};
