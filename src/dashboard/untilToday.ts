import { now } from '../model';

/** Milliseconds from now to a time of today; below 0 when it is over. */
export const untilToday = (hours: number, minutes: number): number =>
  new Date(now()).setHours(hours, minutes, 0, 0) - now();
