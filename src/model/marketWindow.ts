import { now } from './clock';

const FIRST_MINUTE = 9 * 60 + 14;
const LAST_MINUTE = 15 * 60 + 42;

/** Whether accounts are reconciled by themselves: from 09:14 to 15:42, local time. */
export const isWithinBlockedTime = (): boolean => {
  const time = new Date(now());
  const minute = time.getHours() * 60 + time.getMinutes();
  return minute >= FIRST_MINUTE && minute <= LAST_MINUTE;
};
