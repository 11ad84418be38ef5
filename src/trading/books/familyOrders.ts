import type { QueryClient } from '@tanstack/react-query';
import { type OrderLeg, orderBookKey, shiftedSymbol } from '../../execution';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  ORDER_TAG,
  positionsStoryKey,
  takesPart,
} from '../../model';
import { isOpen, ordersIn, type ReportedOrder, rowsOf } from '../../orderupdates/page';

/** Not every broker sends the tag back. */
const mayBeOurs = ({ tag }: ReportedOrder): boolean => tag === '' || tag.startsWith(ORDER_TAG);

/** The family accounts at which a copy of the primary's order still waits, and may fill. */
export const accountsWithCopy = (
  cache: QueryClient,
  primary: BrokerAccount,
  placed: ReportedOrder,
): string[] => {
  const { side, tradingSymbol } = placed;
  // What was placed outside the program is copied only once it has filled.
  if (!mayBeOurs(placed) || !tradingSymbol) return [];
  const family = (cache.getQueryData(brokerAccountsKey)?.data ?? []).filter(
    (account) => takesPart(account) && account.id !== primary.id,
  );
  const hasCopy = (account: BrokerAccount): boolean => {
    const { id, brokerName } = account;
    const orders = ordersIn(rowsOf(cache.getQueryData(orderBookKey(id))?.data, brokerName), brokerName);
    const symbol = shiftedSymbol(account, tradingSymbol);
    const isCopy = (order: ReportedOrder) =>
      order.tradingSymbol === symbol && order.side === side && mayBeOurs(order);
    return orders.some((order) => isOpen(order) && isCopy(order));
  };
  return family.filter(hasCopy).map(accountLabel);
};

/**
 * Where a failed order is placed again: at its own account, for the others have theirs. Only an exit of all that the
 * primary holds goes to every account, and closes what each still has.
 */
export const retriedLeg = (
  cache: QueryClient,
  { account, isPrimary }: { account: BrokerAccount; isPrimary: boolean },
  leg: OrderLeg,
): OrderLeg => {
  const story = cache.getQueryData(positionsStoryKey(account.id))?.data;
  const held = story?.find(({ tradingSymbol }) => tradingSymbol === leg.tradingSymbol)?.netQuantity ?? 0;
  const isExit = leg.action === 'BUY' ? held < 0 : held > 0;
  return isPrimary && isExit && leg.netQuantity >= Math.abs(held)
    ? { ...leg, isExit, isWhole: true }
    : { ...leg, isExit, positionBroker: account };
};
