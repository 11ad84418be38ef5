import { now } from '../model';

/** From 15:15 to 15:35 local time, both minutes included: then equilibrium prices are shown. */
export const isBetween315And335 = (): boolean => {
  const time = new Date(now());
  const minute = time.getHours() * 60 + time.getMinutes();
  return minute >= 915 && minute <= 935;
};
