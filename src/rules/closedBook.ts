import type { QueryClient } from '@tanstack/react-query';
import { closingSide, isLeaving, isPaperBookShown, quantityResting } from '../execution/underway';
import { PAPER_ACCOUNT_ID, type PositionsStoryRow, pause, primaryBrokerKey } from '../model';
import { storyOf } from './engines/heldPositions';
import { ordersCounted } from './ordersCounted';

const LOOK_AGAIN_MS = 200;

/** Whether the positions show what has become of all orders: on paper an exit counts as executed until refused. */
export const areExitsAnswered = (cache: QueryClient, accountId: number): boolean =>
  accountId !== PAPER_ACCOUNT_ID ||
  (storyOf(cache, accountId) ?? []).every(({ tradingSymbol }) =>
    (['BUY', 'SELL'] as const).every((side) => isPaperBookShown(cache, { accountId, tradingSymbol, side })),
  );

/** Waits until an exit of everything is over at the primary, and answers whether it has left nothing there. */
export const hasClosedBook = async (cache: QueryClient, exit: Promise<unknown>): Promise<boolean> => {
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const isClosing = (row: PositionsStoryRow) =>
    isLeaving(cache, primaryId, row) ||
    quantityResting(cache, primaryId, row.tradingSymbol, closingSide(row)) > 0;
  const heldNow = () => storyOf(cache, primaryId)?.filter(({ netQuantity }) => netQuantity !== 0);
  // Where nothing is held yet, the exit waits for positions that are only about to be opened.
  await (heldNow()?.length ? ordersCounted(cache, exit) : exit.catch(() => {}));
  for (;;) {
    const held = heldNow();
    if (areExitsAnswered(cache, primaryId) && !held?.some(isClosing)) return held?.length === 0;
    await pause(LOOK_AGAIN_MS);
  }
};
