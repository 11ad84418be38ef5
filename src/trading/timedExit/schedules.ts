import { clockText, now, timeToday, utcDay } from '../../model';

export const PERCENTAGES = [25, 50, 75, 100] as const;
export type Percentage = (typeof PERCENTAGES)[number];

/** When each button is to exit, in milliseconds since 1970. */
export type Schedules = Partial<Record<Percentage, number>>;

export const isDue = (moment = Number.NaN): boolean => moment <= now();

const INDIA_AHEAD_MS = 5.5 * 3_600_000;
const dayInIndia = (moment: number) => utcDay(moment + INDIA_AHEAD_MS);

/** Whether a scheduled exit was meant for a day that has passed: the page was left open, or the machine has slept. */
export const isOfAnotherDay = (moment: number): boolean =>
  isDue(moment) && dayInIndia(moment) !== dayInIndia(now());

const MINUTE = 60_000;

/** The buttons offer times an hour ahead, a minute apart. */
export const firstTimes = () =>
  Object.fromEntries(
    PERCENTAGES.map((percentage, place) => [percentage, clockText(now() + (60 + place) * MINUTE)]),
  ) as Record<Percentage, string>;

/** Why a button cannot be scheduled for that time of today; nothing when it can. */
export const refusalOf = (percentage: Percentage, time: string, schedules: Schedules): string | undefined => {
  const minuteOf = (moment = Number.NaN) => Math.floor(moment / MINUTE);
  const due = timeToday(time);
  if (PERCENTAGES.some((other) => other !== percentage && minuteOf(schedules[other]) === minuteOf(due))) {
    return 'Error: This time is already scheduled for another exit button.';
  }
  return due > now() ? undefined : 'Error: Time cannot be in the past.';
};

/** "50% at 02:01:00 PM"; empty when nothing is scheduled. */
export const scheduledText = (schedules: Schedules): string =>
  PERCENTAGES.flatMap((percentage) => {
    const due = schedules[percentage];
    return due ? `${percentage}% at ${clockText(due)}` : [];
  }).join(', ');
