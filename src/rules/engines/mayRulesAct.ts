import { isMarketOpen } from '../../marketdata/page';
import { now, tradingHours } from '../../model';

/** The first prices of the day need a moment: until then strikes and premiums are those of the day before. */
const FIRST_PRICES_MS = 3000;

/**
 * Whether rules may act. The indices also move before the opening and after the close, when every order is refused. A
 * rule that acted then would be spent, so it waits for the next prices of a session.
 */
export const mayRulesAct = (): boolean =>
  isMarketOpen() && tradingHours(now() - FIRST_PRICES_MS) !== 'before';
