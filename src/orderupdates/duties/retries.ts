import { nextRetryTag, readOrderTag, setting, type UserSettings } from '../../model';
import type { ReportedOrder } from './format';

const REJECTION_PAUSE_MS = 1000;

export type Retry =
  /** Place what is left of the order again. */
  | { tag: string; afterMs: number }
  /** Tell the user instead: the order has been tried often enough. */
  | { notice: string };

/** What follows when a broker ends an order that nobody took back. */
export const decideRetry = (
  order: ReportedOrder,
  settings: UserSettings | null | undefined,
): Retry | undefined => {
  const { retries } = readOrderTag(order.tag);
  const tag = nextRetryTag(order.tag);
  if (order.state === 'rejected') {
    // An order that was to wait for its stop price would go out at once.
    const isWaiting = order.stopPrice > 0;
    return !isWaiting && retries < setting(settings, 'retryOrder')
      ? { tag, afterMs: REJECTION_PAUSE_MS }
      : { notice: `Order rejected for ${order.tradingSymbol}, reason: ${order.reason}` };
  }
  // It would have met an order of the same client.
  const isSelfTrade = order.state === 'cancelled' && order.reason.toLowerCase().includes('self trade');
  return isSelfTrade && retries < setting(settings, 'retrySelfTradeOrder') ? { tag, afterMs: 0 } : undefined;
};
