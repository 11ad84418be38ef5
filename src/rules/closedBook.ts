import type { QueryClient } from '@tanstack/react-query';
import { isLeaving, quantityResting } from '../execution/page';
import { type PositionsStoryRow, pause, primaryBrokerKey } from '../model';
import { storyOf } from './engines/heldPositions';

const LOOK_AGAIN_MS = 200;

/** Answers when an exit of everything is over: whether it has left the primary nothing. */
export const hasClosedBook = async (cache: QueryClient, exit: Promise<unknown>): Promise<boolean> => {
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const isClosing = (row: PositionsStoryRow) =>
    isLeaving(cache, primaryId, row) ||
    quantityResting(cache, primaryId, row.tradingSymbol, row.netQuantity < 0 ? 'BUY' : 'SELL') > 0;
  await exit.catch(() => {});
  for (;;) {
    const held = storyOf(cache, primaryId)?.filter(({ netQuantity }) => netQuantity !== 0);
    if (!held?.some(isClosing)) return held?.length === 0;
    await pause(LOOK_AGAIN_MS);
  }
};
