import { nextRetryTag, readOrderTag, setting, type UserSettings } from '../../model';
import type { ReportedOrder, StreamDuties, Telling } from './format';

const REJECTION_PAUSE_MS = 1000;

/** What follows when a broker ends an order that nobody took back. */
interface Aftermath {
  /** Place what is left of the order again. */
  retry?: { tag: string; afterMs: number };
  notice?: { text: string; telling: Telling };
}

type Settings = UserSettings | null | undefined;

export const rejectionText = ({ shownSymbol, tradingSymbol, reason }: ReportedOrder): string =>
  shownSymbol
    ? `Order rejected for ${shownSymbol}, reason: ${reason}`
    : `Order rejected, reason: ${reason}${tradingSymbol && ` (${tradingSymbol})`}`;

export const decideAftermath = (
  order: ReportedOrder & { ownPrice?: number },
  duties: StreamDuties,
  settings: Settings,
): Aftermath => {
  const { tag, state, reason, shownSymbol, stopPrice } = order;
  const retryWithin = (bound: 'retryOrder' | 'retrySelfTradeOrder', afterMs: number) => {
    const isRetried = duties.retries === 'all' || (duties.retries === 'tagged' && tag !== '');
    const isWithin = readOrderTag(tag).retries < setting(settings, bound);
    return isRetried && isWithin ? { tag: nextRetryTag(tag), afterMs } : undefined;
  };

  if (state === 'rejected') {
    // A stop order is not placed again: it would go out at once, without waiting for its stop price.
    const retry = stopPrice > 0 ? undefined : retryWithin('retryOrder', REJECTION_PAUSE_MS);
    const telling = duties.tellsEveryRejection ?? (retry ? undefined : 'throttled');
    return { retry, notice: telling && { text: rejectionText(order), telling } };
  }
  if (state !== 'cancelled' || !reason) return {};
  // The exchange cancels an order that would have met one of the same client.
  const isSelfTrade = duties.selfTradeWords?.some((words) => reason.toLowerCase().includes(words));
  const retry = isSelfTrade ? retryWithin('retrySelfTradeOrder', 0) : undefined;
  // Told also if nothing is placed again at the moment, or if the trader believes that his own price still waits.
  const isTold = isSelfTrade && !retry && (!duties.retries || order.ownPrice);
  const telling = duties.tellsCancellations ?? (isTold ? 'throttled' : undefined);
  return {
    retry,
    notice: telling && { text: `Order canceled for ${shownSymbol}, reason: ${reason}`, telling },
  };
};
