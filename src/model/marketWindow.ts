import { now } from './clock';

const OPENING = 9 * 60 + 15;
const CLOSE = 15 * 60 + 30;

/** Whether a moment lies before, within or outside the exchanges' hours: weekdays from 09:15 to 15:30, local time. */
export const tradingHours = (at = now()): 'before' | 'within' | 'outside' => {
  const time = new Date(at);
  const minute = time.getHours() * 60 + time.getMinutes();
  if (time.getDay() % 6 === 0 || minute >= CLOSE) return 'outside';
  return minute < OPENING ? 'before' : 'within';
};
