import { now } from './clock';

/** Times of the day as the screens show and the rules keep them: "09:20:00 AM", local time. */

export const twoDigits = (value: number): string => String(value).padStart(2, '0');

const textOf = (hour: number, minute: number, second: number): string =>
  `${[hour % 12 || 12, minute, second].map(twoDigits).join(':')} ${hour < 12 ? 'AM' : 'PM'}`;

/** Hour of 24, minute and second; nothing for a text that is no time. */
const readTime = (text: string): [hour: number, minute: number, second: number] | undefined => {
  const [, hour, minute, second, half] = text.match(/^(0?\d|1[0-2]):([0-5]\d):([0-5]\d) ?([AP])M$/i) ?? [];
  if (!half) return undefined;
  return [(Number(hour) % 12) + (half.toUpperCase() === 'P' ? 12 : 0), Number(minute), Number(second)];
};

export const clockText = (time: number): string => {
  const date = new Date(time);
  return textOf(date.getHours(), date.getMinutes(), date.getSeconds());
};

/** Today at the given time, in milliseconds since 1970; not a number for a text that is no time. */
export const timeToday = (text: string): number => {
  const time = readTime(text);
  return time ? new Date(now()).setHours(...time, 0) : Number.NaN;
};

/** Moves an hour before 9 or after 19 to the other half of the day: nobody trades at night. Nothing for no time. */
export const intoTradingHours = (text: string): string | undefined => {
  const time = readTime(text);
  if (!time) return undefined;
  const [hour, minute, second] = time;
  return textOf(hour < 9 ? hour + 12 : hour > 19 ? hour - 12 : hour, minute, second);
};
