import type { QueryClient } from '@tanstack/react-query';
import { type OrderLeg, shiftedSymbol } from '../../../execution';
import { quantityOnItsWay } from '../../../execution/underway';
import {
  netQuantityIn,
  positionsStoryKey,
  primaryBrokerKey,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../../model';
import { familyAccounts, isTradingOnPaper } from '../../reconcile/family';
import { opposite } from '../orderLegs';

type Closing = Pick<OrderLeg, 'tradingSymbol' | 'action'>;

/** Whether the primary takes orders. */
export const takesOrders = (cache: QueryClient): boolean =>
  isTradingOnPaper(cache) || !setting(cache.getQueryData(userSettingsKey), 'disable_primary');

/** The units that an order may close, also of an entry that the positions do not show yet; nothing while unknown. */
const heldFor = (
  cache: QueryClient,
  accountId: number,
  { tradingSymbol, action }: Closing,
): number | undefined => {
  const story = cache.getQueryData(positionsStoryKey(accountId));
  if (!story) return undefined;
  const net = netQuantityIn(story.data, tradingSymbol);
  const entering = quantityOnItsWay(cache, accountId, tradingSymbol, opposite(action));
  return entering + (action === 'SELL' ? net : -net);
};

const isClosedAt = (cache: QueryClient, accountId: number, leg: Closing): boolean => {
  const held = heldFor(cache, accountId, leg);
  return held !== undefined && held <= quantityOnItsWay(cache, accountId, leg.tradingSymbol, leg.action);
};

/**
 * Whether something else has closed all that a leg had to close, or is about to: at the primary, or at the whole family
 * where the primary takes no orders.
 */
export const isClosedAlready = (cache: QueryClient, leg: Closing): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary) return false;
  if (takesOrders(cache)) return isClosedAt(cache, primary.id, leg);
  const family = familyAccounts(cache, primary.id);
  const copyFor = (account: (typeof family)[number]) => ({
    ...leg,
    tradingSymbol: shiftedSymbol(account, leg.tradingSymbol),
  });
  return family.length > 0 && family.every((account) => isClosedAt(cache, account.id, copyFor(account)));
};

/** The options of which the primary holds less than the closing orders ask for. */
export const legsNotHeld = (cache: QueryClient, closing: readonly OrderLeg[]): TradingSymbol[] => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || !takesOrders(cache)) return [];
  const sizes = new Map<TradingSymbol, number>();
  for (const { tradingSymbol, action, netQuantity } of closing) {
    const size = action === 'SELL' ? netQuantity : -netQuantity;
    sizes.set(tradingSymbol, (sizes.get(tradingSymbol) ?? 0) + size);
  }
  return [...sizes].flatMap(([tradingSymbol, size]) => {
    const held = heldFor(cache, primary.id, { tradingSymbol, action: size > 0 ? 'SELL' : 'BUY' });
    return size && held !== undefined && held < Math.abs(size) ? tradingSymbol : [];
  });
};
