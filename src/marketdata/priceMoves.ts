import { tradingHours, utcDay } from '../model';

/** The prices of a session have no such gaps. */
const GAP_MS = 10_000;
/** A new line sends the last prices at once, but not for so long. */
const SESSION_MS = 20_000;
/** How long prices must have moved after a gap to count as flowing. */
const FLOW_MS = 2000;
/** How long an option may take for its first trade of the day. */
export const FIRST_TRADES_MS = 15_000;

/** When prices last moved, and since when without a gap: by the computer's clock, which also counts a sleep. */
let moving = { since: 0, last: Number.NEGATIVE_INFINITY, isOwnSession: false };
/** When the first new price of the newest day has come, on the page's clock. */
let opening = { day: '', at: 0 };

export const notePriceMove = (): void => {
  const last = Date.now();
  const hours = tradingHours();
  const isFirst = sinceLastMove() > GAP_MS;
  // Prices that go on moving after the close are no session of their own.
  const isOwnSession = hours === 'outside' && (isFirst || moving.isOwnSession);
  if (hours !== 'before' && opening.day !== utcDay()) opening = { day: utcDay(), at: performance.now() };
  moving = { since: isFirst ? last : moving.since, last, isOwnSession };
};

/** As long as this time grows, the feed is silent. The clock may have been set back. */
export const sinceLastMove = (): number => Math.abs(Date.now() - moving.last);

const haveMovedFor = (time: number): boolean =>
  sinceLastMove() <= GAP_MS && moving.last - moving.since >= time;

/**
 * Whether the prices on the page, and with them the ATM strike, are the present ones. The first prices after a gap do
 * not show it: the index may come before its options, and a new line also sends old prices.
 */
export const arePricesFlowing = (): boolean => haveMovedFor(FLOW_MS);

/** Special sessions outside the usual hours are known by their moving prices, because stops have to act in them. */
export const isMarketOpen = (): boolean => {
  const hours = tradingHours();
  return hours === 'within' || (hours === 'outside' && moving.isOwnSession && haveMovedFor(SESSION_MS));
};

/** How long the page has had new prices of the day, in milliseconds; 0 as long as it has none. */
export const sinceFirstPrice = (): number => (opening.day === utcDay() ? performance.now() - opening.at : 0);

/** Whether options have had time for their first trades: a price from before the opening is then the present one. */
export const areFirstTradesOver = (): boolean => sinceFirstPrice() >= FIRST_TRADES_MS;

/** Whether the same holds since prices have last come anew, also after a sleep or a silence. */
export const haveFirstTradesPassed = (): boolean => areFirstTradesOver() && haveMovedFor(FIRST_TRADES_MS);
