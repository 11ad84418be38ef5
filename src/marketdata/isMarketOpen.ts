import { tradingHours, utcDay } from '../model';

/** A new line sends the last prices at once, but not for so long, and the prices of a session have no such gaps. */
const SESSION_MS = 20_000;
const GAP_MS = 10_000;

/** On the page's clock: since when prices have moved without a gap, and when they last moved. */
let movingSince = 0;
let movedAt = Number.NEGATIVE_INFINITY;

/** How long an option may take for its first trade of the day. */
export const FIRST_TRADES_MS = 15_000;
/** When the first new price of the newest day has come, on the page's clock. */
let opening = { day: '', at: 0 };

export const notePriceMove = (): void => {
  const present = performance.now();
  const hours = tradingHours();
  if (hours !== 'before' && opening.day !== utcDay()) opening = { day: utcDay(), at: present };
  // Prices that go on moving after the close are no session of their own.
  if (hours === 'within') movingSince = Number.POSITIVE_INFINITY;
  else if (present - movedAt > GAP_MS) movingSince = present;
  movedAt = present;
};

/** Special sessions outside the usual hours are known by their moving prices, because stops have to act in them. */
export const isMarketOpen = (): boolean => {
  const hours = tradingHours();
  const isMoving = performance.now() - movedAt <= GAP_MS && movedAt - movingSince >= SESSION_MS;
  return hours === 'within' || (hours === 'outside' && isMoving);
};

/** Whether options have had time for their first trades: a price from before the opening is then the present one. */
export const areFirstTradesOver = (): boolean =>
  opening.day === utcDay() && performance.now() - opening.at >= FIRST_TRADES_MS;
