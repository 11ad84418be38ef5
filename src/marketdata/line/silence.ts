import { now, tradingHours } from '../../model';
import { isMarketOpen } from '../priceMoves';
import { hasSleptSince, SILENCE_MS } from './sleep';

/** After so long it has slept, and the first prices may have been on their way before. */
const SLEEP_MS = 60_000;
const FIRST_PRICES_MS = 1000;

/**
 * When the feed last brought prices, by a clock that also counts a sleep. Unchanged ones count, too: in a market that
 * stands still, the line works. Whether the market moves, `priceMoves.ts` knows.
 */
let heardAt = Number.POSITIVE_INFINITY;
/** Whether the market was open then. */
let wasOpen = false;
let wokenAt = Number.NEGATIVE_INFINITY;

/**
 * Before the opening no price is missing, and the first ones must not wait. After the close prices come now and then, but
 * a special session misses them, too, and a sleep may end in one.
 */
const isSilent = (): boolean => {
  if (Date.now() - heardAt <= SILENCE_MS) return false;
  const hours = tradingHours(now() - SILENCE_MS);
  return hours === 'within' || (hours === 'outside' && (wasOpen || hasSleptSince(heardAt)));
};
const hasJustWoken = (): boolean => Math.abs(heardAt - wokenAt) < FIRST_PRICES_MS;

/** When the last price came, if no new one has come since a silence. */
export const silentSince = (): number | undefined => (isSilent() || hasJustWoken() ? heardAt : undefined);

/** Notes that the feed has brought prices. Answers whether they are the first after a silence. */
export const notePrices = (): boolean => {
  const areFirst = isSilent();
  const present = Date.now();
  if (areFirst && present - heardAt > SLEEP_MS) wokenAt = present;
  heardAt = present;
  wasOpen = isMarketOpen();
  return areFirst;
};
