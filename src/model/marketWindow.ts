import { now } from './clock';

const FIRST_MINUTE = 9 * 60 + 14;
const LAST_MINUTE = 15 * 60 + 42;
const OPENING = 9 * 60 + 15;
const CLOSE = 15 * 60 + 30;

const minuteOf = (time: Date): number => time.getHours() * 60 + time.getMinutes();

/** Whether accounts are reconciled by themselves: from 09:14 to 15:42, local time. */
export const isWithinBlockedTime = (): boolean => {
  const minute = minuteOf(new Date(now()));
  return minute >= FIRST_MINUTE && minute <= LAST_MINUTE;
};

/** Where a moment lies to the exchanges' usual hours: weekdays from 09:15 to 15:30, local time. */
export const tradingHours = (at = now()): 'before' | 'within' | 'outside' => {
  const time = new Date(at);
  const minute = minuteOf(time);
  if (time.getDay() % 6 === 0 || minute >= CLOSE) return 'outside';
  return minute < OPENING ? 'before' : 'within';
};
