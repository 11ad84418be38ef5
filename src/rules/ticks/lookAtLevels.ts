import { readQuoteOfToday } from '../../marketdata';
import { isMarketOpen, sinceLastMove } from '../../marketdata/page';
import { storyOf } from '../engines/heldPositions';
import { followRow } from './followPrices';
import type { TickPage } from './tickPage';

/** Prices that have not moved for longer than this may no longer be those of the market. */
const FRESH_MS = 15_000;

/**
 * Looks at the levels of all open positions without waiting for a new price: the positions may come later than the
 * prices, an exit may have failed, or the option may not trade. Where there is no price, nothing acts.
 */
export const lookAtLevels = (page: TickPage): void => {
  if (sinceLastMove() > FRESH_MS || !isMarketOpen()) return;
  for (const row of storyOf(page.cache, page.primary.id) ?? []) {
    const price = readQuoteOfToday(page.cache, row.instrumentId);
    if (price && row.netQuantity !== 0) followRow(row, price, page);
  }
};
