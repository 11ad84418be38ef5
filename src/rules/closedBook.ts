import type { QueryClient } from '@tanstack/react-query';
import { isLeaving, isPaperBookShown, quantityResting } from '../execution/page';
import { PAPER_ACCOUNT_ID, type PositionsStoryRow, pause, primaryBrokerKey } from '../model';
import { storyOf } from './engines/heldPositions';
import { ordersCounted } from './ordersCounted';

const LOOK_AGAIN_MS = 200;

/** Answers when an exit of everything is over at the primary: whether it has left nothing there. */
export const hasClosedBook = async (cache: QueryClient, exit: Promise<unknown>): Promise<boolean> => {
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const isClosing = (row: PositionsStoryRow) =>
    isLeaving(cache, primaryId, row) ||
    quantityResting(cache, primaryId, row.tradingSymbol, row.netQuantity < 0 ? 'BUY' : 'SELL') > 0;
  // On paper an exit passes for executed until it is refused.
  const isSettled = ({ tradingSymbol }: PositionsStoryRow) =>
    primaryId !== PAPER_ACCOUNT_ID ||
    (['BUY', 'SELL'] as const).every((side) =>
      isPaperBookShown(cache, { accountId: primaryId, tradingSymbol, side }),
    );
  const look = () => {
    const rows = storyOf(cache, primaryId);
    return {
      held: rows?.filter(({ netQuantity }) => netQuantity !== 0),
      isShown: rows?.every(isSettled) ?? true,
    };
  };
  // What is only about to be opened is exited later.
  await (look().held?.length ? ordersCounted(cache, exit) : exit.catch(() => {}));
  for (;;) {
    const { held, isShown } = look();
    if (isShown && !held?.some(isClosing)) return held?.length === 0;
    await pause(LOOK_AGAIN_MS);
  }
};
