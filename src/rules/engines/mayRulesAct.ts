import { isMarketOpen } from '../../marketdata/page';
import { now, tradingHours } from '../../model';

/** The first prices of the day need a moment: until then strikes and premiums are those of the day before. */
const FIRST_PRICES_MS = 3000;

/**
 * The indices move before the opening and after the close, too, and every order is refused then: a rule that acted would be over.
 * It waits for the next prices of a session.
 */
export const mayRulesAct = (): boolean =>
  isMarketOpen() && tradingHours(now() - FIRST_PRICES_MS) !== 'before';
