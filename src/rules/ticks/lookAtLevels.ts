import { readQuoteOfToday } from '../../marketdata';
import { isMarketOpen, priceMoves } from '../../marketdata/page';
import { now } from '../../model';
import { storyOf } from '../engines/heldPositions';
import { followRow } from './followPrices';
import type { TickPage } from './tickPage';

/** Prices that have not moved for longer than this may no longer be those of the market. */
const FRESH_MS = 15_000;

let last = { moves: 0, at: Number.NEGATIVE_INFINITY };

/** Whether this page has had new prices lately; it may have slept meanwhile. */
const arePricesFresh = (): boolean => {
  const moves = priceMoves();
  if (moves !== last.moves) last = { moves, at: now() };
  return now() - last.at < FRESH_MS;
};

/**
 * Looks at the levels of all open positions without waiting for a new price: the positions may come later than the
 * prices, an exit may have failed, or the option may not trade. Where there is no price, nothing acts.
 */
export const lookAtLevels = (page: TickPage): void => {
  if (!arePricesFresh() || !isMarketOpen()) return;
  for (const row of storyOf(page.cache, page.primary.id) ?? []) {
    const price = readQuoteOfToday(page.cache, row.instrumentId);
    if (price && row.netQuantity !== 0) followRow(row, price, page);
  }
};
