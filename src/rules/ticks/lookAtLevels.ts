import { readQuoteOfToday } from '../../marketdata';
import { isMarketOpen, priceMoves } from '../../marketdata/page';
import { now } from '../../model';
import { storyOf } from '../engines/heldPositions';
import { followRow } from './followPrices';
import type { TickPage } from './tickPage';

/** For longer than that the last prices need not be those of the market. */
const FRESH_MS = 15_000;

let last = { moves: 0, at: Number.NEGATIVE_INFINITY };

/** Whether this page has had new prices lately; it may have slept meanwhile. */
const arePricesFresh = (): boolean => {
  const moves = priceMoves();
  if (moves !== last.moves) last = { moves, at: now() };
  return now() - last.at < FRESH_MS;
};

/**
 * A level can be passed without a new price of its option: the positions come later than the prices, an exit has failed,
 * or the option does not trade. Nothing acts where there is no price.
 */
export const lookAtLevels = (page: TickPage): void => {
  if (!arePricesFresh() || !isMarketOpen()) return;
  for (const row of storyOf(page.cache, page.primary.id) ?? []) {
    const price = readQuoteOfToday(page.cache, row.instrumentId);
    if (price && row.netQuantity !== 0) followRow(row, price, page);
  }
};
