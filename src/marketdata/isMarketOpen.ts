import { tradingHours, utcDay } from '../model';

/** The last prices, which a new line sends at once, do not go on so long, nor have the prices of a session such gaps. */
const SESSION_MS = 20_000;
const GAP_MS = 10_000;

/** On the page's clock: since when prices have moved without a gap, and when they last did. */
let movingSince = 0;
let movedAt = Number.NEGATIVE_INFINITY;

/** So long an option may take for its first trade of the day. */
export const FIRST_TRADES_MS = 15_000;
/** When the first new price of the newest day has come, on the page's clock. */
let opening = { day: '', at: 0 };

export const notePriceMove = (): void => {
  const present = performance.now();
  const hours = tradingHours();
  if (hours !== 'before' && opening.day !== utcDay()) opening = { day: utcDay(), at: present };
  // What goes on after the close has begun before it, and is no session of its own.
  if (hours === 'within') movingSince = Number.POSITIVE_INFINITY;
  else if (present - movedAt > GAP_MS) movingSince = present;
  movedAt = present;
};

/** Special sessions lie outside the usual hours. They are known by their prices: no stop may be dead in them. */
export const isMarketOpen = (): boolean => {
  const hours = tradingHours();
  const isMoving = performance.now() - movedAt <= GAP_MS && movedAt - movingSince >= SESSION_MS;
  return hours === 'within' || (hours === 'outside' && isMoving);
};

/** Whether a price that has stood since before the opening is the present one, and not that of an option still to trade. */
export const areFirstTradesOver = (): boolean =>
  opening.day === utcDay() && performance.now() - opening.at >= FIRST_TRADES_MS;
