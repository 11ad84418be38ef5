/**
 * The program's clock. Everything that asks for the time of day asks here, so that main process, pages
 * and a test market agree on it.
 */
export interface ClockReading {
  /** Time shown by the clock, in milliseconds since 1970. */
  time: number;
  /** System time at which the clock showed it. */
  at: number;
  /** Clock seconds per system second; 0 while the clock stands. */
  rate: number;
}

const systemClock: ClockReading = { time: 0, at: 0, rate: 1 };

/** Pages and workers get the reading in their global scope, before their first script. */
const scope = globalThis as { pavonaClock?: ClockReading };

/** The present time in milliseconds since 1970. */
export const now = (): number => {
  const { time, at, rate } = scope.pavonaClock ?? systemClock;
  return time + (Date.now() - at) * rate;
};

/** Lets the clock follow another one, or the system's again when nothing is given. */
export const followClock = (other?: ClockReading): void => {
  scope.pavonaClock = other;
};

const INDIA = -330;

/** Whether this computer's time of day is not India's. A test market does not mind: it opens by the computer's own. */
export const isAtForeignTime = (): boolean => !scope.pavonaClock && new Date().getTimezoneOffset() !== INDIA;

const DAY_MS = 86_400_000;
/** The day that was asked for last. Each broker message asks for it several times, and formatting a date is slow. */
let last = { day: Number.NaN, name: '' };

/** The UTC day, YYYY-MM-DD, under which histories are kept. */
export const utcDay = (time = now()): string => {
  const day = Math.floor(time / DAY_MS);
  if (day !== last.day) last = { day, name: new Date(time).toISOString().slice(0, 10) };
  return last.name;
};
