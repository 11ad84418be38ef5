import type { QueryClient } from '@tanstack/react-query';
import type { OrderLeg } from '../../../execution';
import { quantityOnItsWay } from '../../../execution/page';
import {
  positionsStoryKey,
  primaryBrokerKey,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../../model';
import { opposite } from '../orderLegs';

type Closing = Pick<OrderLeg, 'tradingSymbol' | 'action'>;

/** The primary's id and positions; nothing while these are not loaded, or while it takes no orders. */
const primaryBook = (cache: QueryClient) => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const story = primary && cache.getQueryData(positionsStoryKey(primary.id));
  const takesOrders = !setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  return story && takesOrders ? { id: primary.id, rows: story.data } : undefined;
};

/** The units that an order may close, also of an entry that the positions do not show yet; nothing while unknown. */
const heldFor = (cache: QueryClient, { tradingSymbol, action }: Closing): number | undefined => {
  const book = primaryBook(cache);
  if (!book) return undefined;
  const net = book.rows.find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;
  const entering = quantityOnItsWay(cache, book.id, tradingSymbol, opposite(action));
  return entering + (action === 'SELL' ? net : -net);
};

/** Whether something else has closed all that a leg was to close, or is about to. */
export const isClosedAlready = (cache: QueryClient, leg: Closing): boolean => {
  const held = heldFor(cache, leg);
  const id = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  return held !== undefined && held <= quantityOnItsWay(cache, id, leg.tradingSymbol, leg.action);
};

/** The options of which less is held than the closing orders ask for. */
export const legsNotHeld = (cache: QueryClient, closing: readonly OrderLeg[]): TradingSymbol[] => {
  const sizes = new Map<TradingSymbol, number>();
  for (const { tradingSymbol, action, netQuantity } of closing) {
    const size = action === 'SELL' ? netQuantity : -netQuantity;
    sizes.set(tradingSymbol, (sizes.get(tradingSymbol) ?? 0) + size);
  }
  return [...sizes].flatMap(([tradingSymbol, size]) => {
    const held = heldFor(cache, { tradingSymbol, action: size > 0 ? 'SELL' : 'BUY' });
    return size && held !== undefined && held < Math.abs(size) ? tradingSymbol : [];
  });
};
