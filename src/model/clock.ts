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
let reading = systemClock;

/** The present time in milliseconds since 1970. */
export const now = (): number => reading.time + (Date.now() - reading.at) * reading.rate;

/** Lets the clock follow another one, or the system's again when nothing is given. */
export const followClock = (other?: ClockReading): void => {
  reading = other ?? systemClock;
};
